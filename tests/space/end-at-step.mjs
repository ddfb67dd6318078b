// Loaded into the client before its own code. While the file that END_AT_STEP names holds a number, it ends all of the
// client's processes before that step: a file that is put into place on the cards' disk, or a volume call.
import childProcess from 'node:child_process';
import fs from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { basename } from 'node:path';

const order = process.env.END_AT_STEP;
let steps = 0;

function step(name) {
  if (!fs.existsSync(order) || ++steps < Number(fs.readFileSync(order, 'utf8'))) return;
  fs.rmSync(order);
  fs.writeFileSync(`${order}.ended`, name);
  process.kill(0, 'SIGKILL');
}

function before(owner, name, look) {
  const work = owner[name];
  owner[name] = (...args) => {
    look(...args);
    return work.apply(owner, args);
  };
}

if (basename(process.argv[1]) === 'index.js') {
  const placed = (_from, to) => String(to).includes('/disk/') && step(basename(to));
  before(fs, 'renameSync', placed);
  before(fs.promises, 'rename', placed);
  const { fork } = childProcess;
  childProcess.fork = (...args) => {
    const child = fork(...args);
    before(child, 'send', (message) => /Volume/.test(message.cmd?.fn) && step(message.cmd.fn));
    return child;
  };
  syncBuiltinESMExports();
}
