/*
 * Covers how an installed build fills open variables from its defaults and an optional
 * config.json, and how the server address is tidied. The fake folder knows a single path, so
 * looking in the wrong place shows up as a missing file. The environment object is changed in
 * place, and the table compares it as a whole.
 */
import { describe, expect, it } from 'vitest';
import type { Variables } from './environment';
import { applyReleaseConfig, RELEASE_SERVER_URL, releaseEnv } from './release-config';

const app = { installed: true, programDir: 'C:\\Corvel', resourcesDir: 'C:\\Corvel\\resources' };

const DEFAULTS = {
  CVL_REAL_BACKEND: '1',
  CVL_NATIVE_HOST: '1',
  CVL_SERVER_URL: RELEASE_SERVER_URL,
  CVL_QORUSER_DLL: 'C:\\Corvel\\resources\\native\\QorUser.dll',
  CVL_WORKSPACE_INSTALL_DIR: 'C:\\Corvel',
};

/**
 * Null stands for a folder without the file.
 */
function folderWith(config: string | null, folder = 'C:\\Corvel') {
  return {
    exists: async (path: string) => config !== null && path === `${folder}\\config.json`,
    readText: async () => config ?? '',
  };
}

describe('an installed build', () => {
  // Only a real `false` switches something off: the string "false" leaves the native host at '1'.
  // An empty variable counts as open and is filled, whereas '0' is a set value and stays, and a
  // set '1' outweighs the file's `false`.
  it.each<[string, string | null, Variables, Variables]>([
    ['runs without a file', null, {}, DEFAULTS],
    ['runs with a broken file', '{', {}, DEFAULTS],
    ['runs with a list', '[false]', {}, DEFAULTS],
    [
      'turns off what the file turns off',
      '{"realBackend": false, "nativeHost": "false", "serverUrl": " https://own.example/x// "}',
      {},
      { ...DEFAULTS, CVL_REAL_BACKEND: '0', CVL_SERVER_URL: 'https://own.example/x' },
    ],
    [
      'keeps what is set, fills what is empty',
      '{"realBackend": false}',
      { CVL_REAL_BACKEND: '1', CVL_SERVER_URL: '', CVL_NATIVE_HOST: '0' },
      { ...DEFAULTS, CVL_NATIVE_HOST: '0' },
    ],
  ])('%s', async (_case, config, env, expected) => {
    await applyReleaseConfig(app, folderWith(config), env, () => {});
    expect(env).toEqual(expected);
  });

  it.skipIf(process.platform === 'win32')(
    'reads the file in a folder named as this machine does',
    async () => {
      // The file exists only under the Windows form of this path, so the '0' shows that the path
      // was translated before the search.
      const env: Variables = { CVL_WORKSPACE_INSTALL_DIR: '/data/corvel' };
      await applyReleaseConfig(app, folderWith('{"nativeHost": false}', 'C:\\data\\corvel'), env, () => {});
      expect(env.CVL_NATIVE_HOST).toBe('0');
    },
  );

  it('says in the log what it read, and warns of a broken file', async () => {
    const lines: string[] = [];
    await applyReleaseConfig(app, folderWith('{'), { CVL_NATIVE_HOST: '1' }, (line) => void lines.push(line));
    // The warning comes first, since the file is parsed before the summary line is told.
    expect(lines[0]).toBe('[release-config] config.json 无法解析，按缺省值运行');
    expect(lines[1]).toMatch(/^\[release-config\] config\.json/);
  });
});

it('leaves a development build alone', async () => {
  const env = {};
  await applyReleaseConfig({ ...app, installed: false }, folderWith('{"realBackend": true}'), env);
  expect(env).toEqual({});
});

// The comparison with the official address ignores case and one trailing slash, so the first row
// is upgraded. The second has two slashes, fails to match and merely loses them.
it.each([
  ['HTTP://API.corvel.example/API/', RELEASE_SERVER_URL],
  ['http://api.corvel.example/api//', 'http://api.corvel.example/api'],
  ['http://elsewhere.example/api/', 'http://elsewhere.example/api'],
])('takes %s for %s', (serverUrl, expected) => {
  expect(releaseEnv({ serverUrl }, 'C:\\', 'C:\\', {}).CVL_SERVER_URL).toBe(expected);
});
