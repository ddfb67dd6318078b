/*
 * Offers to take over data left on this computer, and shows nothing until a check says there is
 * some. A try ends as done, failed or unknown, and the button's next action depends on which:
 * after an unknown outcome it first finds out what happened instead of adopting again. Once a try
 * has begun the section stays, whatever the availability says.
 */
import { lookup, type TextKey } from '@corvel/i18n';
import { useRuntime } from '@corvel/page-runtime/react';
import { useState } from 'react';
import type { AdoptLocalDataResult } from '#shared/activation';
import { Alert, Button } from '../../kit';
import { useAnswer } from '../../lib/use-answer';
import { cardStatusOf } from '../../space/use-card-status';
import { cardStatusView, useCardStatusView } from '../card-status-view';
import { Actions, Note, SettingsSection } from '../parts/layout';

type AdoptSectionState = 'idle' | 'done' | 'failed' | 'unknown';

/**
 * 'done' is left out because the success message replaces the button.
 */
const ACTION_KEYS: Readonly<Record<Exclude<AdoptSectionState, 'done'>, TextKey>> = {
  idle: 'datarecovery.adopt.accept',
  failed: 'datarecovery.adopt.retry',
  unknown: 'datarecovery.adopt.check',
};

/**
 * Null stands for a question that got no answer, and has to stay distinct from false, which says
 * that nothing is left.
 */
const isAvailable = (): Promise<boolean | null> =>
  cvlClient.activation.adoptStatus().then(
    ({ available }) => available,
    () => null,
  );

/**
 * A rejected call doesn't tell whether the work was carried out, so it counts as 'unknown' and not
 * as 'failed'.
 */
async function adopt(): Promise<AdoptSectionState> {
  const answer = await cvlClient.activation
    .adoptLocalData()
    .catch((): AdoptLocalDataResult => ({ ok: false, reason: 'unknown' }));
  return answer.ok ? 'done' : answer.reason;
}

/** Shown only where a card that this one replaced has left data on this computer. */
export function AdoptLocalDataSection() {
  const { atoms } = useRuntime();
  const { verified } = useCardStatusView();
  const [state, setState] = useState<AdoptSectionState>('idle');
  const [running, setRunning] = useState(false);
  const untried = state === 'idle' && !running;
  // The key turns null as soon as a try starts. Before that it follows `verified`, so a change of
  // the card's state gives a different key.
  const available = useAnswer(untried ? String(verified) : null, isAvailable);

  /** Without a verified card there is never anything to adopt, which says nothing of the try in question. */
  async function check(): Promise<AdoptSectionState> {
    const left = await isAvailable();
    if (left) return 'failed';
    // Read from the atoms after the wait, because the values of the render that started the check
    // may be out of date by now.
    const now = cardStatusOf(atoms.get('space.status').get(), atoms.get('vault.status').get());
    // Data still there means the try failed. False with a verified card means it worked; false
    // without one, or null, leaves the outcome unknown.
    return left === false && cardStatusView(now).verified ? 'done' : 'unknown';
  }

  async function act() {
    setRunning(true);
    setState(await (state === 'unknown' ? check() : adopt()));
    setRunning(false);
  }

  // `available` may also be null, 'failed' or false here, and each of them keeps the section
  // hidden.
  if (untried && available !== true) return null;
  return (
    <SettingsSection titleKey="datarecovery.adopt.title" data-testid="loss-adopt">
      {state === 'done' ? (
        <Alert severity="success">{lookup('datarecovery.adopt.done')}</Alert>
      ) : (
        <>
          <Note>{lookup('datarecovery.adopt.desc')}</Note>
          {!running && state === 'failed' && (
            <Alert severity="error">{lookup('datarecovery.adopt.failed')}</Alert>
          )}
          {!running && state === 'unknown' && (
            <Alert severity="warning">{lookup('datarecovery.adopt.unknown')}</Alert>
          )}
          <Actions>
            <Button
              size="sm"
              variant="filled"
              loading={running}
              onClick={act}
              data-testid="loss-adopt-action"
            >
              {lookup(ACTION_KEYS[state])}
            </Button>
          </Actions>
        </>
      )}
    </SettingsSection>
  );
}
