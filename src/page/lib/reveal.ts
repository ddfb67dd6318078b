/** As an element's `ref`: scrolls it into view when it appears. In a low window a form's failure may lie above it. */
export function reveal(element: HTMLElement | null): void {
  element?.scrollIntoView?.({ block: 'nearest' });
}
