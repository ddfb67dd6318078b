/*
 * Takes one word from the command line and moves the simulated card accordingly, or prints
 * something about it. Plain moves come from a table and end with a line on what is in the reader;
 * the other words have branches of their own. What no branch accepts gets the usage text and exit
 * code 1. The work happens while the module loads, so importing it is running it.
 */
import { deskFolder, openDesk } from './desk';
import { type CardLevers, cardLevers } from './levers';
import { openDriveIn } from './volume-driver';

const USAGE = `Usage: npm run card -- <what>

  pull, insert         the client's card; the one that was pulled last comes back
  swap                 pull it and insert another one; again to get it back
  add-second           plug a second card in beside it
  pull-second
  put-into-service PHONE PIN
                       without setup: the card gets this PIN and is that number's account's
  lock                 the PIN is locked
  forget-login         the login is gone, as after sleep
  fault FN CALL HOW    make a driver function fail at the given call, 1 being the next; HOW is
                       a status number, late, silent-before, silent-after or crash;
                       for QCRDMountVolume also raw or no-drive
  drive                the folder that holds the open drive's files
  identity             serial and public keys of the card
  log                  the driver calls so far`;

const FAULTS = ['late', 'silent-before', 'silent-after', 'crash', 'raw', 'no-drive'] as const;

function fault(card: CardLevers, [fn, call, how]: string[]): boolean {
  // The listed words come first, then a status number; a missing or unknown HOW becomes NaN and is
  // refused below. With `fault QCRDVerifyPinCode 2 late` the next call passes and the one after it
  // is late.
  const kind = FAULTS.find((name) => name === how) ?? Number(how);
  // Written as `!(… >= 1)` because a missing or non-numeric call gives NaN, which `< 1` would let
  // through.
  if (!fn?.startsWith('QCRD') || !(Number(call) >= 1) || Number.isNaN(kind)) return false;
  card.fault({ fn, call: Number(call), how: kind });
  return true;
}

/** The card is changed last, once nothing can refuse any more. */
async function putIntoService(card: CardLevers, phone: string, pin: string): Promise<void> {
  const { serial, sign, enc } = card.identity();
  if (card.isInService()) {
    // With another PIN and owner its drive would be lost.
    console.error(`${serial} is in service already. For another card: npm run card -- swap`);
    process.exitCode = 1;
    return;
  }
  const [signKey, encKey] = [sign, enc].map((key) => Buffer.from(key).toString('hex'));
  // No connection becomes null, while a refusal by the service stays a response that isn't ok. The
  // choice of message at the end rests on that difference.
  const answer = await fetch(`http://127.0.0.1:${process.env.CVL_SERVER_PORT || 8443}/console/give-card`, {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify({ phone, serial, signKey, encKey }),
  }).catch(() => null);
  if (answer?.ok) {
    card.putIntoService(pin);
    console.log(
      `${serial} is in service for ${phone}. The client's setup now asks for this PIN and builds the drive.`,
    );
    return;
  }
  console.error(
    answer ? `${phone} has no account: register first.` : 'The service is not running: npm start.',
  );
  process.exitCode = 1;
}

function printIdentity(card: CardLevers): void {
  const { serial, sign, enc } = card.identity();
  console.log(`serial ${serial}`);
  console.log(`sign   ${Buffer.from(sign).toString('hex')}`);
  console.log(`enc    ${Buffer.from(enc).toString('hex')}`);
}

function printDrive(): void {
  const drive = openDriveIn(deskFolder());
  if (drive) console.log(drive);
  else {
    console.error('No drive is open.');
    process.exitCode = 1;
  }
}

function printLog(card: CardLevers): void {
  for (const { fn, begin, end } of card.log()) {
    // A call without an end is still under way or will never be answered, as after a silent fault.
    const took = end === undefined ? 'unanswered' : `${(end - begin).toFixed(1)} ms`;
    console.log(`${new Date(begin).toISOString()}  ${fn.padEnd(24)} ${took}`);
  }
}

function printDesk(): void {
  const { cards, inserted } = openDesk(deskFolder()).read();
  const described = inserted.map(({ card: name, login }) => {
    const { serial, tries } = cards[name]!;
    // The tries are looked at first: with none left the card shows as locked, whatever its login
    // says.
    const state = tries === 0 ? 'PIN locked' : login ? 'logged in' : 'logged out';
    return `${serial} (${state})`;
  });
  console.log(`In the reader: ${described.join(' and ') || 'no card'}`);
}

const card = cardLevers(deskFolder());
const [name, ...rest] = process.argv.slice(2);
/**
 * The levers are taken off `card` here and called without it. That works because they are closures
 * over the desk; one that used `this` would break.
 */
const moves: Record<string, () => void> = {
  pull: card.pull,
  insert: card.insert,
  swap: card.swap,
  'add-second': card.addSecond,
  'pull-second': card.pullSecond,
  lock: card.lock,
  'forget-login': card.forgetLogin,
};

// Own names only: a word such as `constructor` would otherwise find an inherited function and call
// it.
if (name && Object.hasOwn(moves, name)) {
  moves[name]!();
  printDesk();
} else if (name === 'put-into-service' && /^\d{8}$/.test(rest[1] ?? '')) {
  // A PIN in second place means that something stands in first place, so both are there. A PIN of
  // other than eight digits falls through to the usage text.
  await putIntoService(card, rest[0]!, rest[1]!);
} else if (name === 'drive') {
  printDrive();
} else if (name === 'identity') {
  printIdentity(card);
} else if (name === 'log') {
  printLog(card);
} else if (name !== 'fault' || !fault(card, rest)) {
  // Reached without a word, with an unknown one, and when `fault` refuses its arguments. The
  // condition itself orders the fault, so a successful order ends here without output.
  console.error(USAGE);
  process.exitCode = 1;
}
