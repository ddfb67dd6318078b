/*
 * Runs the self-check when its button is pressed and shows one line for each category. The hook
 * gathers the facts from the runtime's atoms and hands them to `runSelfCheck`; the card keeps the
 * last outcome with its time, and the list draws whatever outcome it is given. An outcome is a
 * snapshot: later changes of the atoms don't alter it until the button is pressed again.
 */
import { lookup } from '@corvel/i18n';
import { useRuntime } from '@corvel/page-runtime/react';
import { useState } from 'react';
import { CAT_KEY, CHECK_CATEGORIES, type CheckResult, RES_KEY } from '#shared/support';
import { Button, type StatusTone } from '../../kit';
import { formatLocalTime } from '../../lib/format-date';
import { Actions, Note, SettingsCard, StatusLine } from '../parts/layout';
import './info.css';
import { runSelfCheck, type SelfCheckOutcome } from './self-check';
import { type AppVersion, useAppVersion } from './use-app-version';

/**
 * Results that aren't listed, such as `not-run` or `unknown`, fall back to the `neutral` tone in
 * `SelfCheckResults`.
 */
const RESULT_TONES: Partial<Record<CheckResult, StatusTone>> = { ok: 'success', action: 'warning' };

/** Gives the check of the moment at which it is called. */
export function useSelfCheck(version: AppVersion): () => SelfCheckOutcome {
  const { atoms } = useRuntime();
  // The atoms are read when this function runs, not when the hook renders. `version` is the
  // exception: it comes from the render that made the function.
  return () =>
    runSelfCheck({
      versionKnown: version.kind === 'known',
      authState: atoms.get('account.state').get().authState,
      space: atoms.get('space.status').get(),
      vault: atoms.get('vault.status').get(),
      conversation: atoms.get('conversation.status').get(),
    });
}

export function SelfCheckSettings() {
  const check = useSelfCheck(useAppVersion());
  // Null until the first press. Time and outcome are set as one value, so the time shown belongs
  // to the results under it.
  const [last, setLast] = useState<{ at: number; outcome: SelfCheckOutcome } | null>(null);
  return (
    <SettingsCard data-testid="settings-check">
      <p>{lookup('settings.info.check.scope')}</p>
      {last && (
        <>
          <Note role="status">
            {lookup('settings.info.check.checked-at', { time: formatLocalTime(last.at) })}
          </Note>
          <SelfCheckResults outcome={last.outcome} />
        </>
      )}
      <Actions>
        <Button
          variant={last ? 'outline' : 'filled'}
          onClick={() => setLast({ at: Date.now(), outcome: check() })}
          data-testid="check-start"
        >
          {lookup(last ? 'settings.info.check.again' : 'settings.info.check.start')}
        </Button>
      </Actions>
    </SettingsCard>
  );
}

export function SelfCheckResults({ outcome }: { outcome: SelfCheckOutcome }) {
  return (
    <ul className="cvl-settings-lines cvl-settings-well cvl-check-results">
      {CHECK_CATEGORIES.map((category) => (
        <li
          key={category}
          className="cvl-settings-pair"
          data-category={category}
          data-result={outcome[category]}
        >
          <span>{lookup(CAT_KEY[category])}</span>
          <StatusLine tone={RESULT_TONES[outcome[category]] ?? 'neutral'}>
            {lookup(RES_KEY[outcome[category]])}
          </StatusLine>
        </li>
      ))}
    </ul>
  );
}
