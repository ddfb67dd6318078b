/**
 * Makes a key that is held down press once. The browser would press again and again, and then whatever has the focus by
 * then: the first entry of the menu that the key has just opened, the button of a dialog that nobody has read yet.
 */
export function pressOnce(): void {
  document.addEventListener('keydown', (event) => {
    const on = event.target as Element;
    const presses =
      (event.key === 'Enter' && on.matches('button, input, a')) ||
      (event.key === ' ' && on.matches('button'));
    if (event.repeat && presses) event.preventDefault();
  });
}
