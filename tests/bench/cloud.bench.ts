/*
 * Counts the driver calls and the time it takes to list a folder of 500 names, first with a host
 * that has not listed it before and then again with the same host. One host creates the folders
 * and another reads them, both through one client and one card, whose log length gives the count.
 */
import { CloudClient } from '../../src/main/cloud/cloud-client';
import { CloudHost } from '../../src/main/cloud/cloud-host';
import { CloudScope } from '../../src/main/cloud/cloud-scope';
import { NO_CARD_SIGNATURE } from '../../src/main/server-api/server-api-client';
import { startEncryption } from '../crypto/encryption';

const NAMES = 500;
/** The digest's start, its context, its text and its end; the name's unit and the tail. */
const FORMAT_CALLS_PER_NAME = 6;

/** What a large folder costs the card, the first time and again. */
export default async function bench(): Promise<void> {
  const { server, session, keyrings, program, stop } = await startEncryption();
  const client = new CloudClient({
    baseUrl: server.url,
    session: () => session,
    signCard: NO_CARD_SIGNATURE,
  });
  // Each host gets a scope and a keyring from a `create` call of its own, so the reader does not
  // share the writer's objects.
  const newHost = () => {
    const scope = new CloudScope(keyrings.create(), client, program.card.identity().serial);
    return new CloudHost({ client, scope: () => scope });
  };
  const writer = newHost();
  await writer.status();
  for (let at = 0; at < NAMES; at++) await writer.createFolder(null, `项目资料 ${at}`);

  const reader = newHost();
  async function listing(): Promise<{ calls: number; ms: string }> {
    const [before, begun] = [program.card.log().length, performance.now()];
    const listed = await reader.list(null);
    const ms = (performance.now() - begun).toFixed(0);
    // Entries without a name are left out of the count, so a listing that failed to read some
    // cannot pass as a cheap one.
    if (!listed.ok || listed.items.filter(({ name }) => name).length !== NAMES)
      throw new Error('names are missing');
    return { calls: program.card.log().length - before, ms };
  }
  // The second listing starts only when the first has ended, so their calls do not mix in the log.
  const [first, again] = [await listing(), await listing()];
  // The format needs 500 × 6 = 3,000 calls, so the limit of 1.06 allows 3,180.
  const ratio = first.calls / (NAMES * FORMAT_CALLS_PER_NAME);
  console.log(
    `Driver calls for a folder of 500 names against what the format needs: ${ratio.toFixed(3)}, at most 1.06 (${first.ms} ms)`,
  );
  console.log(
    `Driver calls when it is shown again, presence reads included: ${again.calls} (${again.ms} ms)`,
  );
  await stop();
}
