// @vitest-environment jsdom
import { RuntimeProvider } from '@corvel/page-runtime/react';
import { cleanup, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import type { CvlClientDev } from '#shared/cvl-client';
import type { OverlayControlPayload, OverlaySurfaceWire } from '#shared/overlay';
import { INITIAL_ATOM_VALUES } from '../runtime/atoms';
import { createClientRuntime } from '../runtime/create-client-runtime';
import { OverlayHost } from './overlay-host';
import { overlayStaleness } from './overlay-staleness';

/**
 * Tests spread their changes over these values and so name only what they are about.
 */
const initial = INITIAL_ATOM_VALUES['overlay.coordination'];

/**
 * The ordinal decides the place, 0 being the top. The focus owner is fixed to `top`, so only a
 * surface with that id can count as owning the focus.
 */
function surface(id: string, ordinal: number, templateId: string): OverlaySurfaceWire {
  return {
    id,
    perResourceOrdinal: [{ resource: 'ui.focus', ordinal }],
    presentationPolicy: {
      overlayKind: templateId,
      presentationSeverity: 'fatal',
      contentRef: { contentKey: 'k', contentVersion: 1 },
    },
    barrierHolder: { incidentId: id, incidentRevision: 3 },
    surfaceTemplateRef: { templateId },
    contentRef: { contentKey: 'k', contentVersion: 1 },
    focusOwner: { overlayId: 'top' },
    inputPolicy: { focusTrap: true, nonTopInert: true, escToSafeExit: true },
    overlayDecisionRevision: 1,
    controlRevision: 1,
  };
}

describe('OverlayHost', () => {
  // The host reads this global while rendering, so it has to exist before `show`. With `devPanel`
  // off the line about safe exits stays out.
  beforeEach(() => {
    globalThis.cvlClientDev = { devPanel: false } as CvlClientDev;
  });
  afterEach(cleanup);

  // The atom is set before rendering, so the first drawing already has the layers. The merge is
  // shallow: a test that passes `projection` has to spread the initial one itself.
  function show(control: Partial<OverlayControlPayload>): void {
    const runtime = createClientRuntime();
    runtime.atoms.get('overlay.coordination').set({ ...initial, ...control });
    render(
      <RuntimeProvider runtime={runtime}>
        <OverlayHost />
      </RuntimeProvider>,
    );
  }

  it('draws the layers as they were ordered and marks what was decided', () => {
    // The second template isn't registered, so one stack covers both an accepted and a rejected
    // surface.
    const stack = [surface('top', 0, 'blocking-surface'), surface('below', 1, 'x')];
    show({
      projection: { ...initial.projection, stack },
      normalized: [{ resource: 'ui.focus', effectiveAllowed: ['pointer'], blockingMode: 'visual-only' }],
    });
    const [top, below] = ['top', 'below'].map((id) => screen.getByTestId(`overlay-layer-${id}`));
    // Counted down from 1000 by ordinal: 1000 - 0 and 1000 - 1.
    expect([top!.style.zIndex, below!.style.zIndex]).toEqual(['1000', '999']);
    // Spreading turns the dataset into a plain object to compare. Its values are strings, so a
    // false flag is written out as 'false' and not left off.
    expect({ ...top!.dataset }).toMatchObject({
      ordinal: '0',
      blocking: 'visual-only',
      inert: 'false',
      focusOwner: 'true',
    });
    expect({ ...below!.dataset }).toMatchObject({
      ordinal: '1',
      blocking: 'visual-only',
      inert: 'true',
      focusOwner: 'false',
    });
    // Both surfaces ask for a focus trap, but only the top one may be modal.
    expect(screen.getAllByRole('dialog').map((dialog) => dialog.getAttribute('aria-modal'))).toEqual([
      'true',
      'false',
    ]);
    // `getByRole` fails on more than one match, so this also shows that the top surface wasn't
    // rejected.
    expect(screen.getByRole('alert').dataset.rejectedTemplate).toBe('x');
  });

  it('blocks everything while nothing says what may pass', () => {
    // `normalized` keeps its initial value, which yields no mode for the resource, so the host has
    // to fall back to blocking.
    show({ projection: { ...initial.projection, stack: [surface('top', 0, 'loading-shield')] } });
    expect(screen.getByTestId('overlay-layer-top').dataset.blocking).toBe('background-input-blocked');
  });

  it('shows the safe exits in development', () => {
    globalThis.cvlClientDev = { devPanel: true } as CvlClientDev;
    // Nothing is offered as an exit by the initial values, hence `(none)` in place of an empty
    // list.
    show({});
    expect(screen.getByTestId('safety-exit-plane').textContent).toBe(
      'safe-exit: (none) · shield=(init) · localKill=false',
    );
  });
});

// The first row is the limit itself: 10 - 5 is 5, which isn't above the timeout of 5, while a
// heartbeat at 4 gives 6 and is stale. The later rows break two expectations at a time, so they
// fix which reason wins.
it.each([
  [{}, null],
  [{ lastHeartbeatMonotonic: 4 }, 'heartbeat-timeout'],
  [{ leaseValid: false, lastHeartbeatMonotonic: 4 }, 'lease-expired'],
  [{ expectedAuthorityEpoch: 2, leaseValid: false }, 'main-restart'],
  [{ expectedGeneration: 2, expectedAuthorityEpoch: 2 }, 'channel-generation-bump'],
])('staleness with %j: %s', (change, reason) => {
  // Fresh as it stands; `change` is spread last so that a row can override single values.
  const expectations = {
    expectedGeneration: 1,
    expectedAuthorityEpoch: 1,
    leaseValid: true,
    nowMonotonic: 10,
    lastHeartbeatMonotonic: 5,
    heartbeatTimeout: 5,
    ...change,
  };
  expect(overlayStaleness({ channelGeneration: 1, authorityEpoch: 1 }, expectations)).toEqual(
    reason === null ? { stale: false } : { stale: true, reason },
  );
});
