import { lookup, type TextKey } from '@corvel/i18n';

/** A button by its text, anything by a selector, or something to do in between. */
export type Step = TextKey | `[${string}]` | (() => unknown);

export const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

/** Presses each as soon as it is there, the last of its kind, to bring a scene to a page that lies deeper. */
export async function walk(steps: readonly Step[]): Promise<void> {
  const find = (step: string) =>
    step.startsWith('[')
      ? [...document.querySelectorAll<HTMLElement>(`${step}:not(:disabled)`)].at(-1)
      : [...document.querySelectorAll<HTMLElement>('button:enabled')].findLast(
          (button) => button.textContent === lookup(step as TextKey),
        );
  for (const step of steps) {
    if (typeof step === 'function') {
      await pause(20);
      await step();
      continue;
    }
    do await pause(20);
    while (!find(step));
    find(step)?.click();
  }
}

/** A step that writes into the field that has the focus. */
export const typed = (text: string) => () => document.execCommand('insertText', false, text);

/** An answer that doesn't come. */
export const never = () => new Promise<never>(() => undefined);

/** For a handler that a scene doesn't need. */
export const nothing = () => undefined;
