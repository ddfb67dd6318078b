/*
 * Draws the inner state of the page's runtime for a developer, one section for each part of it.
 * Some sections follow their data through hooks, while others simply read the runtime when they
 * are drawn. A count that goes up each second draws the panel again and so refreshes the plain
 * reads. The same count makes the signal source section ask the bridge for new numbers.
 */
import { useAtomValue, useLifecyclePhase, useRuntime } from '@corvel/page-runtime/react';
import { useEffect, useState } from 'react';
import type { RealSourceStats } from '#shared/card';
import type { ProjectionSpine } from '../runtime/use-projection-spine';
import { useEventLog } from './event-log';
import './observability-panel.css';
import { OverlaySection } from './overlay-section';
import { PanelTable } from './panel-table';
import { PolicySection } from './policy-section';
import { SignalInjector } from './signal-injector';
import { buildStateSlots } from './state-slots';

const REFRESH_MS = 1000;
/**
 * Limits both the items kept of a long array and the length of the final text.
 */
const MAX_VALUE_CHARS = 160;

/** The page's runtime from the inside, for development. At most a second old. */
export function ObservabilityPanel({ spine }: { spine: ProjectionSpine }) {
  const { runtimeId, destroyed } = useRuntime();
  // AtomSection and DiagnosticsSection read the runtime without subscribing and take no props, so
  // this count is what brings them up to date. Wrapped in memo they would stand still.
  const tick = useTick();
  return (
    <section className="cvl-dev-panel" data-testid="observability-panel" data-tick={tick}>
      <h2>runtime 观测面板 v1（dev-only）</h2>
      <p>{`runtimeId=${runtimeId} · destroyed=${destroyed}`}</p>
      <SignalInjector spine={spine} />
      <ProjectionSection />
      <SignalSourceSection tick={tick} />
      <PolicySection />
      <OverlaySection />
      <AtomSection />
      <SlotSection />
      <LifecycleSection />
      <EventSection />
      <DiagnosticsSection />
    </section>
  );
}

function useTick(): number {
  const [tick, setTick] = useState(0);
  useEffect(() => {
    // The updater form needs no count from outside, so one timer serves until unmount. A count
    // captured by this effect would stay 0, and the tick would stop at 1.
    const timer = setInterval(() => setTick((count) => count + 1), REFRESH_MS);
    return () => clearInterval(timer);
  }, []);
  return tick;
}

function ProjectionSection() {
  const stats = useAtomValue(useRuntime().atoms.get('projection.stats'));
  // The name is also the row's key, so no two rows may share one. Without a testId React leaves
  // the attribute out.
  const row = (name: string, value: string | number, testId?: string) => ({
    key: name,
    cells: [
      name,
      <span key="value" data-testid={testId}>
        {value}
      </span>,
    ],
  });
  return (
    <>
      <h3>投影统计</h3>
      <PanelTable
        testId="panel-stats"
        rows={[
          row('accepted', stats.accepted, 'stat-accepted'),
          row('stale-dropped', stats.staleDropped, 'stat-stale'),
          row('snapshot-pulled', stats.snapshotPulled, 'stat-snapshot'),
          row('refetched', stats.refetched, 'stat-refetched'),
          row('refetch 合并', stats.refetchCoalesced),
          row('coalesce 路由', stats.coalesceRouted),
          row('引擎报合并批次', stats.coalescedBatches, 'stat-batches'),
          row('maxBatchCount', stats.maxBatchCount, 'stat-maxbatch'),
          row('最近', stats.lastEvent ?? '(none)'),
        ]}
      />
      <p className="cvl-dev-panel__note">两个批次数字来自 atom 的合并更新，不是投影层自己的计数。</p>
    </>
  );
}

/**
 * Until the first answer stats is null, and stats?.enabled is then undefined. That is why the
 * cases below compare with true and false: neither may show while loading, though data-enabled
 * already says false.
 */
function SignalSourceSection({ tick }: { tick: number }) {
  const stats = useSourceStats(tick);
  return (
    <>
      <h3>信号源</h3>
      <div data-testid="panel-real-source" data-enabled={stats?.enabled ?? false}>
        {stats === null && '（读取中…）'}
        {stats?.enabled === false && <p>可控信号源，由注入器驱动；真实卡源需要 CVL_NATIVE_HOST="1"。</p>}
        {stats?.enabled === true && <RealSource stats={stats} />}
      </div>
    </>
  );
}

function RealSource({ stats }: { stats: Extract<RealSourceStats, { enabled: true }> }) {
  // Counts of 2 and 1 for types a and b become "a=2" and "b=1". Without any types the joined text
  // is empty, and the fallback shows.
  const byType = Object.entries(stats.byType).map(([type, count]) => `${type}=${count}`);
  return (
    <>
      <p>
        {`tier=${stats.tier} · host=${stats.hostState} · resyncs=${stats.resyncs} · events=`}
        <span data-testid="real-events">{stats.cardEvents}</span>
      </p>
      <p>{byType.join(' · ') || '（无）'}</p>
      <p className="cvl-dev-panel__note">
        detecting 是插入时的占位，随后必有 inserted 或 removed；真实卡源运行时拒绝注入卡态。
      </p>
    </>
  );
}

/** An answer that comes after the next tick is dropped. */
function useSourceStats(tick: number): RealSourceStats | null {
  const [stats, setStats] = useState<RealSourceStats | null>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each tick asks again
  useEffect(() => {
    // Each run of the effect has a flag of its own, so an older answer can't replace a newer one.
    let isLatest = true;
    // A failed call changes nothing: the last numbers stay in view, and the next tick asks again.
    cvlClient.card.realSourceStats().then(
      (answer) => isLatest && setStats(answer),
      () => undefined,
    );
    // React runs this before the effect of the next tick and at unmount.
    return () => {
      isLatest = false;
    };
  }, [tick]);
  return stats;
}

function AtomSection() {
  // Taken anew at each drawing. An atSequence of 0 is shown as 0, because ?? replaces only null
  // and undefined.
  const snapshots = useRuntime().atoms.snapshotAll();
  return (
    <>
      <h3>atoms</h3>
      <PanelTable
        testId="panel-atoms"
        columns={['atomId', 'atSequence', 'value']}
        rows={snapshots.map(({ atomId, atSequence, value }) => ({
          key: atomId,
          cells: [atomId, atSequence ?? '(never set)', shortJson(value)],
        }))}
      />
    </>
  );
}

/** The beginning of the value's JSON, without writing out the whole of a long list. */
function shortJson(value: unknown): string {
  // The replacer sees an array before its items are written, so a list of 10,000 costs no more
  // than 160 items, also when it lies deeper in the value. Long strings and objects with many keys
  // are written out first and cut below.
  const short = JSON.stringify(value, (_key, part) =>
    Array.isArray(part) && part.length > MAX_VALUE_CHARS ? part.slice(0, MAX_VALUE_CHARS) : part,
  );
  // For undefined or a function JSON.stringify returns undefined and not a text, so the word takes
  // its place. The cut may fall anywhere, so the result is for reading, not for parsing.
  return (short ?? 'undefined').slice(0, MAX_VALUE_CHARS);
}

function SlotSection() {
  // The slots are worked out from the presence atom at each drawing and kept nowhere, so they
  // can't lag behind the value that the hook gives.
  const slots = buildStateSlots(useAtomValue(useRuntime().atoms.get('card.presence')));
  return (
    <>
      <h3>状态槽</h3>
      <PanelTable
        testId="panel-slots"
        columns={['slot', 'textKey', 'tone', 'owner']}
        rows={slots.map(({ slot, textKey, params, tone, owner }) => ({
          key: slot,
          cells: [slot, params ? `${textKey} ${JSON.stringify(params)}` : textKey, tone, owner],
        }))}
      />
    </>
  );
}

function LifecycleSection() {
  // The hook draws this section when the phase changes. The status and the history below are plain
  // reads, and a change in them without a new phase shows at the next tick.
  const phase = useLifecyclePhase();
  const { lifecycle } = useRuntime();
  const { inFlight, inert } = lifecycle.status();
  return (
    <>
      <h3>{`lifecycle · current=${phase} · inFlight=${inFlight} · inert=${inert}`}</h3>
      <PanelTable
        testId="panel-lifecycle"
        columns={['prev→next', 'status', 'seqEnter/Exit', 'errors']}
        rows={lifecycle.history().map((record) => ({
          key: `${record.sequenceEnter}:${record.timestamp}`,
          cells: [
            `${record.prev} → ${record.next}`,
            record.status,
            `${record.sequenceEnter}/${record.sequenceExit ?? '-'}`,
            record.errorCount,
          ],
        }))}
      />
    </>
  );
}

function EventSection() {
  // The log lives in this section's state, so it begins when the section mounts and is gone when
  // it unmounts.
  const { entries, size } = useEventLog();
  return (
    <>
      <h3>{`事件流（最近 ${size} 条）`}</h3>
      <PanelTable
        testId="panel-events"
        columns={['#', 'name', 'seq', 'snapshot', 'replayable', 'at']}
        rows={entries.map(({ n, name, sequence, snapshot, replayable, at }) => ({
          key: n,
          cells: [n, name, sequence, snapshot, String(replayable), at],
        }))}
      />
    </>
  );
}

function DiagnosticsSection() {
  const { bus, atoms, lifecycle } = useRuntime();
  // Grouped by source and not by time: the bus first, then the atoms, then the lifecycle. A
  // lifecycle entry may lack a phase or an error, and "-" or an empty text fills the place.
  const lines = [
    ...bus.getInternalDiagnostics().map(({ source, error }) => `bus · ${source} · ${error.message}`),
    ...atoms.getDiagnostics().map(({ atomId, source }) => `atom · ${atomId} · ${source}`),
    ...lifecycle
      .getDiagnostics()
      .map(({ source, phase, error }) => `lifecycle · ${source} · ${phase ?? '-'} · ${error?.message ?? ''}`),
  ];
  return (
    <>
      <h3>{`诊断（${lines.length}）`}</h3>
      {lines.length === 0 ? (
        <p>（无 · 期望态）</p>
      ) : (
        <ul data-testid="panel-diags">
          {lines.map((line, at) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: lines are only ever added and may repeat
            <li key={at}>{line}</li>
          ))}
        </ul>
      )}
    </>
  );
}
