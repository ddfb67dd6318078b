const CANDIDATES =
  'a[href], button:not(:disabled), input:not(:disabled), select:not(:disabled), textarea:not(:disabled), [tabindex]';

/** What can take the focus inside the element and be used there, in order. */
export function focusableIn(root: HTMLElement): HTMLElement[] {
  return [...root.querySelectorAll<HTMLElement>(CANDIDATES)].filter(
    (element) =>
      element.tabIndex >= 0 &&
      element.closest('[inert]') === null &&
      // Test environments without layout don't know the method.
      (element.checkVisibility?.({ visibilityProperty: true }) ?? true) &&
      !isUncheckedRadio(element),
  );
}

/**
 * What Tab stops at inside the element, in order: also a text too long for its box that holds nothing else to focus.
 * The browser lets the keyboard scroll it there.
 */
export function tabStopsIn(root: HTMLElement): HTMLElement[] {
  const focusable = new Set(focusableIn(root));
  return [...root.querySelectorAll<HTMLElement>('*')].filter(
    (element) => focusable.has(element) || (scrolls(element) && focusableIn(element).length === 0),
  );
}

function scrolls(element: HTMLElement): boolean {
  return (
    element.scrollHeight > element.clientHeight && /auto|scroll/.test(getComputedStyle(element).overflowY)
  );
}

/** Tab enters a group of radio buttons at the checked one only. */
function isUncheckedRadio(element: HTMLElement): boolean {
  if (!(element instanceof HTMLInputElement) || element.type !== 'radio' || element.checked) return false;
  const group = element.form ?? element.ownerDocument;
  return group.querySelector(`input[type="radio"][name="${CSS.escape(element.name)}"]:checked`) !== null;
}
