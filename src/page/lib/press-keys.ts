/** The keys that press a button. */
export const isPressKey = (key: string): boolean => key === 'Enter' || key === ' ';

/**
 * Whether a button's key is only held down. The browser would press again and again, and then whatever has the focus by
 * then: the first entry of the menu that the key has just opened, the button of the dialog that nobody has read yet.
 */
export const isHeldPress = (event: { key: string; repeat: boolean }): boolean =>
  event.repeat && isPressKey(event.key);
