import type { KeyboardEvent } from 'react';

/** For the element around a grid of buttons: the arrows go to the neighbour they point at. */
export function walkGrid(event: KeyboardEvent<HTMLElement>, columns: number): void {
  const step = { ArrowLeft: -1, ArrowRight: 1, ArrowUp: -columns, ArrowDown: columns }[event.key];
  if (step === undefined) return;
  event.preventDefault();
  event.stopPropagation();
  const cells = [...event.currentTarget.querySelectorAll('button')];
  cells[cells.indexOf(event.target as HTMLButtonElement) + step]?.focus();
}
