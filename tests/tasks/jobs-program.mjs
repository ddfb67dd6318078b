// Starts jobs-program.ts in a process of its own, which a test can end at any moment.
import { join } from 'node:path';
import { openTypeScript } from '../../scripts/typescript.mjs';

// Its test has gone without ending it; the card host is in the same group.
process.once('disconnect', () => process.kill(0, 'SIGKILL'));
const [executors, settings] = process.argv.slice(2);
const { load } = await openTypeScript();
const { runJobs } = await load(join(import.meta.dirname, 'jobs-program.ts'));
await runJobs((await load(executors)).default, JSON.parse(settings));
