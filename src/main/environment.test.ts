/*
 * Pins how variables become the application name and settings, above all which values are refused
 * in favour of a default. Variables and app facts are passed in as plain objects, so process.env
 * plays no part.
 */
import { expect, it } from 'vitest';
import { applicationName, readEnvironment } from './environment';

/**
 * The two folders differ, so the installDir cases show which one was chosen.
 */
const app = { installed: false, programDir: 'C:\\Corvel', userDataDir: 'C:\\Users\\Li\\CvlClient' };

// An underscore or a ninth character voids the instance name.
it.each([
  ['dev2', false, 'CvlClient-dev2'],
  ['dev_2', false, 'CvlClient'],
  ['ninechars', false, 'CvlClient'],
  ['', false, 'CvlClient'],
  ['dev2', true, 'CvlClient'],
])('names instance "%s", installed %s, "%s"', (instance, installed, name) => {
  expect(applicationName({ installed }, { CVL_INSTANCE: instance })).toBe(name);
});

// Number('') is 0 and Number(undefined) is NaN, so both fall back like the rest.
it.each(['0', '-5', 'abc', '', 'Infinity', undefined])('polls every 200 ms when told %s', (value) => {
  const { presence } = readEnvironment({ CVL_PRESENCE_SENSITIVE_MS: value }, app);
  expect(presence.tiers.sensitiveMs).toBe(200);
});

it.each([
  ['a Windows path', 'M:\\data', false, 'M:\\data'],
  ['nothing, in development', '', false, app.userDataDir],
  ['nothing, installed', '', true, app.programDir],
])('keeps cards’ data where it is told: %s', (_case, value, installed, expected) => {
  const env = readEnvironment({ CVL_WORKSPACE_INSTALL_DIR: value }, { ...app, installed });
  expect(env.installDir).toBe(expected);
});

it.each([
  ['http://localhost:5173', true, true],
  ['http://127.0.0.1:5173/', true, true],
  ['https://pages.example', true, false],
  ['http://localhost@pages.example', true, false],
  ['http://127.0.0.1.pages.example', true, false],
  ['no address', true, false],
  ['https://pages.example', false, true],
])('takes the page from %s when installed is %s: %s', (url, installed, taken) => {
  const env = readEnvironment({ CVL_DEV_SERVER_URL: url }, { ...app, installed });
  expect(env.devServerUrl).toBe(taken ? url : undefined);
});
