// On the test's Windows computer, in place of a program that runs on the Linux side: passes its handles on to there.
import { connect, Socket } from 'node:net';

const [program, ...args] = process.argv.slice(2);
const [input, output] =
  program === 'browser' ? [new Socket({ fd: 3 }), new Socket({ fd: 4 })] : [process.stdin, process.stdout];
const line = connect({ host: '127.0.0.1', port: Number(process.env.TEST_RELAY), allowHalfOpen: true });
for (const end of [input, output]) end.on('error', () => process.exit(1));
// The test was killed: its client, which started this program, ends too.
line.on('error', () => process.kill(process.ppid));
line.write(`${JSON.stringify([program, ...args])}\n`);
// Its first word says that the program is there.
line.once('data', () => input.pipe(line).pipe(output));
// The client keeps its side of a browser's pipes open.
line.on('end', () => program === 'browser' && process.exit());
