/** As `ref` of a message above the fields: in a low window its place may have been scrolled past. */
export function intoView(message: HTMLElement | null): void {
  message?.scrollIntoView?.({ block: 'nearest' });
}
