// Moves the simulated card of `npm start`; without arguments it says how.
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { build } from '../../scripts/build.mjs';
import { root, setUp } from '../../scripts/setup.mjs';

const command = join(root, 'dist/main/card-levers.js');
// A running client uses what was built: leave that alone.
if (!existsSync(command)) {
  setUp();
  await build();
}
await import(pathToFileURL(command).href);
