/**
 * Whether a key press belongs to an input method that is composing text. Such an Enter picks the word, such an Escape
 * drops it: neither may confirm, send or close anything.
 */
export function isComposing(event: { isComposing?: boolean; keyCode: number; nativeEvent?: Event }): boolean {
  const native = (event.nativeEvent ?? event) as KeyboardEvent;
  return native.isComposing || native.keyCode === 229;
}
