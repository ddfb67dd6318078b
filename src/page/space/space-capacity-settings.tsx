/*
 * Shows the drive's size, the growth job being followed and the form that starts one. Facts and
 * job feed each other: the job's id, status and stage are part of the key under which the capacity
 * is read, and the facts that come back, or a submission from the form, name the job to follow.
 * The form and an unfinished job exclude each other, while a finished job keeps its alert beside
 * the form.
 */
import { lookup, type TextKey } from '@corvel/i18n';
import { useEffect, useRef, useState } from 'react';
import type { SpaceCapacityInfo } from '#shared/space';
import { isFinished } from '#shared/tasks';
import { PageCard, PageSection } from '../kit';
import { formatGiB } from '../lib/format-bytes';
import { type Answer, useAnswer } from '../lib/use-answer';
import { isFocusLost } from '../lib/use-arrival';
import { useNavigate } from '../navigation/nav-intent';
import { CapacityFacts, type CapacityReady } from './capacity-facts';
import { GrowForm } from './grow-form';
import { capacityTaskView, useFollowedGrowth } from './growth';
import { GrowthAlert } from './growth-alert';
import { useCardStatus } from './use-card-status';
import './space-capacity-settings.css';

const STATE_KEYS: Readonly<Record<CapacityReady['spaceState'], TextKey>> = {
  open: 'settings.cap.state.open',
  closed: 'settings.cap.state.closed',
  uncertain: 'settings.cap.state.uncertain',
};

/** How large the drive is, and making it larger. Stands in the frame of the settings. */
export function SpaceCapacitySettings() {
  const { kind: cardKind } = useCardStatus();
  const navigate = useNavigate();
  // The job decides when the facts are read again, and the facts or a submission name the job.
  const [taskId, setTaskId] = useState<string | null>(null);
  const growth = useFollowedGrowth(taskId);
  // A new card state, or another id, status or stage of the job, makes another key and so another
  // read. Progress within a stage isn't in the key and costs no request.
  const info = useAnswer([cardKind, growth?.id, growth?.status, growth?.stage].join(), () =>
    cvlClient.space.capacity(),
  );
  const ready = info !== 'failed' && info?.state === 'ready' ? info : null;
  const [namedBy, setNamedBy] = useState(ready);
  // Setting state during render makes React start again before the children are drawn, so no alert
  // appears for the job named earlier. The comparison is by identity, and storing `ready` is what
  // ends the repetition. Facts that are absent or name no job put the id back to null, and the
  // newest job is followed.
  if (ready !== namedBy) {
    setNamedBy(ready);
    setTaskId(ready?.taskId ?? null);
  }

  // The form gives way to its job, and takes the focused button with it.
  const root = useRef<HTMLDivElement>(null);
  // Wider than a job at work: one that needs action isn't finished either, and keeps the form
  // away.
  const isGrowing = ready !== null && growth !== null && !isFinished(growth.status);
  useEffect(() => {
    // With the form gone, the first button found is the alert's way to the job. Focus that still
    // rests on something is left where it is.
    if (isGrowing && isFocusLost()) root.current?.querySelector('button')?.focus();
  }, [isGrowing]);

  return (
    <div ref={root} className="cvl-capacity" data-testid="settings-space-capacity">
      <PageSection title={lookup('settings.v12.item.space-capacity')}>
        <PageCard className="cvl-capacity__card">
          {ready ? (
            <Facts info={ready} />
          ) : (
            <p
              className="cvl-capacity__note"
              role="status"
              data-testid={info ? 'cap-not-ready' : 'cap-loading'}
            >
              {lookup(noteOf(info))}
            </p>
          )}
        </PageCard>
        {ready && growth && (
          <GrowthAlert
            alert={capacityTaskView(growth, ready.fsTotalBytes)}
            onViewTask={() => navigate('tasks')}
          />
        )}
      </PageSection>
      {ready && !isGrowing && (
        <PageSection title={lookup('settings.cap.section.adjust')}>
          <PageCard className="cvl-capacity__card">
            <GrowForm info={ready} onSubmitted={setTaskId} />
          </PageCard>
        </PageSection>
      )}
    </div>
  );
}

/**
 * Null means the answer is still on its way. A failed request and every reason but the two named
 * here share the text for unreadable capacity.
 */
function noteOf(info: Answer<SpaceCapacityInfo>): TextKey {
  if (info === null) return 'settings.cap.loading';
  const reason = info !== 'failed' && info.state === 'not-ready' ? info.reason : undefined;
  if (reason === 'no-card') return 'settings.cap.no-card';
  return reason === 'pin-required' ? 'settings.cap.pin-required' : 'space.capacity.unreadable';
}

function Facts({
  info: { configuredBytes, spaceState, fsTotalBytes, hostFreeBytes },
}: {
  info: CapacityReady;
}) {
  return (
    <>
      <p className="cvl-capacity__note">{lookup('settings.cap.desc')}</p>
      <CapacityFacts
        rows={[
          {
            label: 'settings.cap.field.current',
            value:
              configuredBytes === null ? lookup('space.capacity.unreadable') : formatGiB(configuredBytes),
            testId: 'cap-current',
          },
          { label: 'settings.cap.field.state', value: lookup(STATE_KEYS[spaceState]) },
          fsTotalBytes !== null && { label: 'settings.cap.field.fs-total', value: formatGiB(fsTotalBytes) },
          {
            label: 'settings.cap.field.host-free',
            value: hostFreeBytes === null ? lookup('assets.storage.host-failed') : formatGiB(hostFreeBytes),
          },
        ]}
      />
    </>
  );
}
