/** The browser named in the setting, else the first one this computer has. */
export function findBrowser(env?: NodeJS.ProcessEnv): string | undefined;
