/** A card's PIN: exactly eight digits. Both the page and the main process refuse anything else before the card counts a try. */
export const CARD_PIN_RE = /^[0-9]{8}$/;
