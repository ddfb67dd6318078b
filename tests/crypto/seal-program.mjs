// Starts seal-program.ts in a process of its own, which a test can end at any moment.
import { join } from 'node:path';
import { openTypeScript } from '../../scripts/typescript.mjs';

const { load } = await openTypeScript();
const { sealAll } = await load(join(import.meta.dirname, 'seal-program.ts'));
const [folder, stopAfter, ...objects] = process.argv.slice(2);
process.send(await sealAll(folder, objects, Number(stopAfter)));
