/** An account number in groups that can be read out: 123 456 7890. Anything else is a name and stays as it is. */
export function formatHandle(text: string): string {
  return /^\d{10}$/.test(text) ? `${text.slice(0, 3)} ${text.slice(3, 6)} ${text.slice(6)}` : text;
}
