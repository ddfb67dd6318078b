// On the test's Windows computer, in place of a program that runs on the Linux side: passes its handles on to there.
import { connect, Socket } from 'node:net';

const [program, ...args] = process.argv.slice(2);
const [input, output] =
  program === 'browser' ? [new Socket({ fd: 3 }), new Socket({ fd: 4 })] : [process.stdin, process.stdout];
const line = connect({ host: '127.0.0.1', port: Number(process.env.TEST_RELAY), allowHalfOpen: true });
for (const end of [input, output, line]) end.on('error', () => process.exit(1));
line.write(`${JSON.stringify([program, ...args])}\n`);
// Its first word says that the program is there.
line.once('data', () => input.pipe(line).pipe(output));
line.on('close', () => input.destroy());
