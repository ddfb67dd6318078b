// The line to the test that started the client: one JSON text a line, both ways.
import { connect } from 'node:net';
import { createInterface } from 'node:readline';

/** Says who calls; gives a way to speak and the messages that come back. */
export function callTest(program, more = {}) {
  const socket = connect(process.env.TEST_LINE);
  let ended = false;
  socket.on('error', () => undefined);
  socket.on('close', () => {
    // The test broke off without stopping its client: all of the client's processes are in this group.
    if (!ended) process.kill(0, 'SIGKILL');
  });
  const say = (message) => socket.write(`${JSON.stringify(message)}\n`);
  say({ program, ...more });
  const end = () => {
    ended = true;
    socket.end();
  };
  return { say, end, heard: createInterface({ input: socket }).on('error', () => undefined) };
}
