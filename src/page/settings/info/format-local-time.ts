const LOCAL_TIME = new Intl.DateTimeFormat('zh-CN', {
  year: 'numeric',
  month: '2-digit',
  day: '2-digit',
  hour: '2-digit',
  minute: '2-digit',
  hourCycle: 'h23',
});

/** "2026/03/08 09:05", from milliseconds since 1970 or an ISO text. */
export const formatLocalTime = (time: number | string): string => LOCAL_TIME.format(new Date(time));
