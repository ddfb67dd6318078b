// @vitest-environment jsdom
import { act, cleanup, renderHook } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import type { SpacePinResult } from '#shared/space';
import { usePinDialog } from './use-pin-dialog';

afterEach(cleanup);

/** A dialog over a card whose answer arrives when the test gives it. */
function openDialog() {
  // Set when `verify` is called, so `give` and `fail` work only after a PIN has got as far as the
  // card.
  let answer: { give: (result: SpacePinResult) => void; fail: (error: Error) => void };
  const verify = vi.fn(
    (_pin: string) =>
      new Promise<SpacePinResult>((give, fail) => {
        answer = { give, fail };
      }),
  );
  // Reports that the card isn't verified, which should lead back to the field.
  const recheck = vi.fn(async () => ({ verified: false }));
  const onSettled = vi.fn();
  const { result } = renderHook(() => usePinDialog({ verify, recheck, onSettled }));
  const submit = () =>
    act(() => {
      result.current.dialog.onSubmit();
    });
  // Typing and submitting are separate `act` calls, so the submission uses the callbacks rendered
  // after the change.
  const enter = (pin: string) => {
    act(() => result.current.dialog.onChange(pin));
    submit();
  };
  act(() => result.current.show());
  return {
    // A function, because `result.current` is replaced on each render and a stored copy would go
    // stale.
    dialog: () => result.current,
    enter,
    submit,
    // The async `act` lets the code that waits for the promise run before the test goes on.
    give: (outcome: SpacePinResult) => act(async () => answer.give(outcome)),
    fail: () => act(async () => answer.fail(new Error('[E_HANDLER] no answer'))),
    verify,
    recheck,
    onSettled,
  };
}

it('refuses by itself what no card would take', () => {
  const { dialog, enter, verify } = openDialog();
  enter('');
  expect(dialog().dialog.view).toEqual({ kind: 'input', error: 'required' });
  // Too short, a letter too many, and full-width digits: `OutlineInput` converts those, the hook
  // itself doesn't.
  for (const pin of ['1234567', '1234567a', '１２３４５６７８']) {
    enter(pin);
    expect(dialog().dialog.view).toEqual({ kind: 'input', error: 'format' });
  }
  expect(verify).not.toHaveBeenCalled();
});

it('uses up one try for two submissions and forgets the PIN with the answer', async () => {
  const { dialog, enter, submit, give, verify } = openDialog();
  enter('12345678');
  // Arrives while the first verification still waits for its answer.
  submit();
  expect(verify).toHaveBeenCalledOnce();
  await give({ ok: false, reason: 'wrong', remaining: 2 });
  expect(dialog().dialog).toMatchObject({
    value: '',
    view: { kind: 'input', error: 'wrong', remaining: 2 },
  });
});

it('offers a look instead of another try when the outcome is unknown', async () => {
  const { dialog, enter, fail, recheck } = openDialog();
  enter('12345678');
  // A rejected call gives the same view as the reason `unknown`.
  await fail();
  expect(dialog().dialog.view).toEqual({ kind: 'unknown', canRecheck: true });
  await act(async () => dialog().dialog.onRecheck?.());
  expect(recheck).toHaveBeenCalledOnce();
  expect(dialog().dialog).toMatchObject({ open: true, value: '', view: { kind: 'input' } });
});

it('goes on after a right PIN although the new state has closed the dialog already', async () => {
  const { dialog, enter, give, onSettled } = openDialog();
  enter('12345678');
  // Closed before the answer; a success must still reach `onSettled`.
  act(() => dialog().hide());
  await give({ ok: true });
  expect(onSettled).toHaveBeenCalledExactlyOnceWith({ ok: true });
});

it('stays closed when a wrong answer arrives after the dialog was', async () => {
  const { dialog, enter, give, onSettled } = openDialog();
  enter('12345678');
  act(() => dialog().hide());
  // Would show the field with an error if the dialog were still open.
  await give({ ok: false, reason: 'wrong' });
  expect(dialog().open).toBe(false);
  expect(onSettled).not.toHaveBeenCalled();
});

it('lets a late answer about the last card not close the dialog for the next one', async () => {
  const { dialog, enter, give, onSettled } = openDialog();
  enter('12345678');
  act(() => dialog().hide());
  act(() => dialog().show());
  // `card-changed` maps to null in `pinResultToView`, which closes a dialog. The answer belongs to
  // the opening before `hide`, so the dialog shown since then must ignore it.
  await give({ ok: false, reason: 'card-changed' });
  expect(dialog().open).toBe(true);
  expect(onSettled).not.toHaveBeenCalled();
});
