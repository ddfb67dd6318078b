const WIDE_DIGITS = /[０-９]/g;

/**
 * Turns the full-width digits of a Chinese keyboard into plain ones, as if the user had typed those: the caret stays
 * and the input reports a change.
 */
export function makeDigitsPlain(input: HTMLInputElement): void {
  const { value, selectionStart, selectionEnd } = input;
  const plain = value.replace(WIDE_DIGITS, (digit) => digit.normalize('NFKC'));
  if (plain === value) return;
  // Not through `value`: React reports no change that was made that way.
  input.setRangeText(plain, 0, value.length);
  input.setSelectionRange(selectionStart, selectionEnd);
  input.dispatchEvent(new Event('input', { bubbles: true }));
}

export function hasWideDigits(text: string): boolean {
  return text.search(WIDE_DIGITS) >= 0;
}
