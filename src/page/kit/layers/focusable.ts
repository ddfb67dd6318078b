const CANDIDATES =
  'a[href], button:not(:disabled), input:not(:disabled), select:not(:disabled), textarea:not(:disabled), [tabindex]';

/** What Tab reaches inside the element, in order. */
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

/** Tab enters a group of radio buttons at the checked one only. */
function isUncheckedRadio(element: HTMLElement): boolean {
  if (!(element instanceof HTMLInputElement) || element.type !== 'radio' || element.checked) return false;
  const group = element.form ?? element.ownerDocument;
  return group.querySelector(`input[type="radio"][name="${CSS.escape(element.name)}"]:checked`) !== null;
}
