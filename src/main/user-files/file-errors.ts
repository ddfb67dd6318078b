/** The system's code of a failure, such as "ENOSPC". */
export function errorCode(error: unknown): string | undefined {
  const code = (error as { code?: unknown } | null)?.code;
  return typeof code === 'string' ? code : undefined;
}

/** Whether that file, or without `path` any, is kept from this client: another program has locked it, say. */
export function isHeldBack(error: unknown, path?: string): boolean {
  const isOther = path !== undefined && ((error as { path?: string } | null)?.path ?? path) !== path;
  return !isOther && ['EACCES', 'EPERM', 'EBUSY'].includes(errorCode(error) ?? '');
}

/** `absent` where there is no such file. */
export async function ifExists<T, Absent>(work: Promise<T>, absent: Absent): Promise<T | Absent> {
  try {
    return await work;
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return absent;
    throw error;
  }
}
