// The line to the test that started the client: one JSON text a line, both ways.
import { connect } from 'node:net';
import { createInterface } from 'node:readline';

/** Says who calls; gives a way to speak and the messages that come back. */
export function callTest(program, more = {}) {
  const socket = connect(process.env.TEST_LINE);
  // The test is over: nobody is left to talk to.
  socket.on('error', () => process.exit(1));
  const say = (message) => socket.write(`${JSON.stringify(message)}\n`);
  say({ program, ...more });
  return { say, end: () => socket.end(), heard: createInterface({ input: socket }) };
}
