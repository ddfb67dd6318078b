/** The power fails in the middle of what the client and the service have to keep together. */
import { randomBytes } from 'node:crypto';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect } from 'vitest';
import type { TaskView } from '#shared/tasks';
import { eventually } from '../client/eventually';
import { ask, signUp, startInService, verifyPin } from '../client/in-service';
import type { Client } from '../client/start-client';
import {
  conversationsAreReady,
  LI_PHONE,
  makeContacts,
  timelineOf,
  WU_PHONE,
} from '../conversation/contacts';
import { userFolder, vaultIsReady } from '../vault/client-vault';
import { life, reachDrive } from './life';

const TOGETHER = { hasService: true };

life('a card that is put into service', TOGETHER, async (computer) => {
  const client = await computer.startClient();
  await signUp(client);
  const cuts = await computer.cutsDuring<string>(async (confirmed) => confirmed(await reachDrive(client)));
  // What was confirmed plays no part: wherever the cut fell, the drive has to be within reach
  // again.
  return computer.lossesAfter(cuts, ([client]) => reachDrive(client!));
});

/** Once it has come to rest; null when the list is empty. */
function onlyJob(client: Client): Promise<TaskView | null> {
  return eventually(async () => {
    const snapshot = await ask(client, 'tasks.snapshot');
    // Two kinds of nothing are kept apart. A snapshot that is not ready gives undefined, which
    // throws and so leads to another try; an empty list gives null, whose status counts as '' and
    // which is returned.
    const job = snapshot.kind === 'ready' ? (snapshot.tasks[0] ?? null) : undefined;
    if (job === undefined || /queued|running|waiting|pausing/.test(job?.status ?? ''))
      throw new Error(`the job is ${job?.status}`);
    return job;
  }, 120_000);
}

/** Presses what the task center offers for it. */
async function bringToEnd(client: Client): Promise<TaskView | null> {
  // Gives up after four presses and returns the job as it is then, so the caller has to look at
  // the status. A job that rests at 'unknown', then at another unfinished status, then at
  // 'completed' takes two presses: 'check-result' and 'resume'. Without a job nothing is pressed.
  let job = await onlyJob(client);
  for (let presses = 0; job && job.status !== 'completed' && presses < 4; presses++) {
    const action = job.status === 'unknown' ? 'check-result' : 'resume';
    await ask(client, 'tasks.control', { id: job.id, action });
    // Waits for rest again, so that the next action fits the status this press has led to.
    job = await onlyJob(client);
  }
  return job;
}

life('an upload', TOGETHER, async (computer) => {
  const client = await computer.startClient(startInService);
  await vaultIsReady(client);
  // 6 * 2 ** 20 is 6,291,456 bytes, well below the 2 ** 30 that the pick allows. The bytes stay in
  // memory for the comparison after the cut.
  const bytes = randomBytes(6 * 2 ** 20);
  const path = join(userFolder(client), 'film.mp4');
  writeFileSync(path, bytes);
  // The answer has to lie ready before the request that opens the dialog.
  client.dialogs.answer({ path });
  const pick = await ask(client, 'cloud.pickSource', { maxFileBytes: 2 ** 30, from: 'local' });
  if (pick.state !== 'picked') throw new Error(pick.state);
  // So that there is time for some cuts between its parts.
  computer.server.fault({ path: '/cloud/uploads/*/parts/*', call: 4, how: 'late' });
  const cuts = await computer.cutsDuring<'uploaded'>(
    async (confirmed) => {
      await ask(client, 'cloud.startUpload', { token: pick.token, parentId: null, name: 'film.mp4' });
      expect(await onlyJob(client)).toMatchObject({ status: 'completed' });
      // Comes after the job is seen as completed. From here on a cut may no longer cost the
      // upload; before, the job may be gone.
      confirmed('uploaded');
    },
    { early: 'service/records.log' },
  );
  return computer.lossesAfter(cuts, async ([client], [isUploaded]) => {
    const drive = await reachDrive(client!);
    await vaultIsReady(client!);
    const job = await bringToEnd(client!);
    // No job and no confirmation: the cut came before the upload was noted, and nothing is owed.
    // No job after a confirmation goes on to the next line and fails there. A job that is still
    // listed must be completed, confirmed or not.
    if (!job && !isUploaded) return;
    expect(job).toMatchObject({ status: 'completed' });
    const listing = await ask(client!, 'cloud.list', { parentId: null });
    // A listing that failed counts as empty and ends in the error below.
    const [file] = listing.ok ? listing.items : [];
    if (!file) throw new Error('the uploaded file is not in the cloud space');
    // Only the encrypted drive takes it.
    const copy = join(drive, 'copy.mp4');
    client!.dialogs.answer({ path: copy });
    const target = await ask(client!, 'cloud.pickTarget', { fileName: 'copy.mp4' });
    if (target.state !== 'picked') throw new Error(`no target: ${JSON.stringify(target)}`);
    const start = await ask(client!, 'cloud.startRetrieve', { id: file.id, token: target.token });
    if ('error' in start) throw new Error(start.error);
    const end = await eventually(async () => {
      const state = await ask(client!, 'cloud.task', { taskId: start.taskId });
      // Throws while the task runs, which makes eventually ask again. A failed task gets through
      // and is judged below.
      expect(state).not.toMatchObject({ state: 'running' });
      return state;
    });
    // The state comes first, so the copy is not read unless the retrieval is done.
    if (end.state !== 'done' || !readFileSync(copy).equals(bytes))
      throw new Error(`the uploaded file can't be fetched: ${JSON.stringify(end)}`);
  });
});

life('messages', TOGETHER, async (computer) => {
  const li = await computer.startClient((options) => startInService({ ...options, phone: LI_PHONE }));
  const wu = await computer.startClient((options) => startInService({ ...options, phone: WU_PHONE }));
  await Promise.all([li, wu].map(conversationsAreReady));
  const conversationId = await makeContacts(li, wu);
  // Returns the number of the message in the conversation, by which timelineOf can look for it on
  // the other side.
  const say = async (client: Client, text: string) => {
    const sent = await ask(client, 'conversation.sendText', { conversationId, text });
    if (sent.state !== 'sent') throw new Error(`"${text}" is ${JSON.stringify(sent)}`);
    return sent.seq;
  };
  // Goes through before the first cut, so 'hello' is owed after every one of them.
  await timelineOf(wu, conversationId, await say(li, 'hello'));
  const cuts = await computer.cutsDuring<string>(async (confirmed) => {
    for (const text of ['one', 'two', 'three']) {
      await timelineOf(wu, conversationId, await say(li, text));
      // Confirmed after the other side's timeline was asked for it, not as soon as it is sent.
      confirmed(text);
    }
  });
  return computer.lossesAfter(cuts, async (clients, confirmed) => {
    await Promise.all(clients.map((client) => verifyPin(client)));
    await Promise.all(clients.map(conversationsAreReady));
    // The clients come in the order in which they were started, the sender first.
    const [li, wu] = clients as [Client, Client];
    // If the cut came after 'one' was confirmed, the list is 'hello', 'one', 'after the power
    // cut'. A 'two' that was under way may show up or not; it is not asked for. The last text is
    // new and proves that the conversation goes on.
    const texts = ['hello', ...confirmed, 'after the power cut'];
    await say(li, texts.at(-1)!);
    for (const [name, client] of Object.entries({ sender: li, other: wu })) {
      await eventually(async () => {
        const page = await ask(client, 'conversation.timeline', { conversationId });
        // A page that could not be read counts as empty, so all texts are lost for now and the
        // next try decides. Order and doubles are not looked at.
        const shown = page.ok ? page.items.map(({ text }) => text) : [];
        const lost = texts.filter((text) => !shown.includes(text));
        if (lost.length > 0) throw new Error(`the ${name} does not see "${lost.join('", "')}"`);
      }, 10_000);
    }
  });
});
