/** An event's topic must begin with one of these; both processes refuse any other. */
export const EVENT_TOPIC_PREFIXES = [
  'card.',
  'workflow.',
  'transfer.',
  'host.',
  'encryption.',
  'account.',
  'vault.',
  'contacts.',
  'update.',
  'notifications.',
  'reachability.',
  'overlay.',
] as const;

export function isWhitelistedTopic(topic: string): boolean {
  return EVENT_TOPIC_PREFIXES.some((prefix) => topic.startsWith(prefix));
}
