/*
 * Measures what a typed letter and an arriving message cost the page's thread with 5,000 messages
 * loaded and with 50, and prints the long conversation's figure over the short one's. Each run
 * opens its own desktop and answers its requests from an array in this process. The page loads the
 * whole conversation before anything is timed, so loading isn't in the figures.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { IPC } from '@corvel/shell-contract';
import { EventBridge } from '@corvel/shell-host';
import type { TimelineItem } from '#shared/conversation';
import type { Events } from '#shared/events';
import { ALL_MODULE_IDS } from '#shared/modules';
// @ts-expect-error Plain scripts, without types.
import { root } from '../../scripts/setup.mjs';
import { serveRequests } from '../../src/main/serve-requests';
import { messageOf, pageOf, SAMPLE_CONVERSATIONS } from '../../src/page/conversation/sample-conversations';
import { INITIAL_ATOM_VALUES } from '../../src/page/runtime/atoms';
import { openDesktop } from '../desktop/open-desktop';

const LETTERS = 120;
const ARRIVALS = 20;

/** What the page works for a typed letter and for a message that comes, in a long conversation and a short one. */
export default async function bench(): Promise<void> {
  const few = await measure(50);
  const many = await measure(5000);
  for (const [what, figure] of [
    ['a letter typed', 'letterMs'],
    ['a message that comes', 'arrivalMs'],
  ] as const) {
    const times = `${many[figure].toFixed(1)} and ${few[figure].toFixed(1)} ms`;
    console.log(
      `${what}, 5,000 messages loaded against 50: ${(many[figure] / few[figure]).toFixed(2)} (at most 2; ${times})`,
    );
  }
}

/** Every other message is the user's own, every twentieth a file. */
const nth = (seq: number): TimelineItem =>
  messageOf(seq, {
    ...(seq % 2 === 0 && { fromMe: true, delivered: true }),
    ...(seq % 20 === 5 && { file: { name: `资料 ${seq}.pdf`, ext: 'pdf', size: 1e6 } }),
  });

async function measure(count: number) {
  // Arrivals are pushed onto this same array, so later timeline requests are answered from the
  // longer list.
  const messages = Array.from({ length: count }, (_, at) => nth(at + 1));
  const { desktop, page, stop } = await openDesktop({
    bridge: readFileSync(join(root, 'dist/bridge/bridge.js'), 'utf8'),
    page: join(root, 'dist/renderer'),
    // The handlers below the spread replace samples of the same name, so their order matters.
    prepare: ({ channels }) =>
      serveRequests(channels, {
        ...(SAMPLE_CONVERSATIONS as object),
        'account.state': () => ({ authState: 'mock', maskedPhone: null }),
        'reachability.snapshot': () => ({
          ...INITIAL_ATOM_VALUES['policy.verdicts'],
          verdicts: ALL_MODULE_IDS.map((moduleId) => ({ moduleId, kind: 'ungoverned' })),
        }),
        'nav.request': () => ({ ok: true, kind: 'ungoverned', moduleId: 'messaging', snapshotRevision: 0 }),
        'conversation.timeline': (params: unknown) =>
          pageOf(messages, (params as { beforeSeq?: number }).beforeSeq),
      }),
  });
  try {
    const events = new EventBridge<Events>((event) => desktop.channels.broadcast(IPC.event, event));
    await page.getByTestId('nav-messaging').click();
    await page.getByTestId('conv-list-item').first().click();
    await page.evaluate(untilShown, count);

    const tools = await page.context().newCDPSession(page);
    await tools.send('Performance.enable', { timeDomain: 'threadTicks' });
    const workedMs = async () => {
      const { metrics } = await tools.send('Performance.getMetrics');
      // A running total in seconds: only the difference of two readings says what a round cost.
      return metrics.find(({ name }) => name === 'TaskDuration')!.value * 1000;
    };
    /** Script, layout and painting of the page's thread, in the middle one of the rounds. */
    async function median(rounds: number, work: (round: number) => Promise<unknown>): Promise<number> {
      const times: number[] = [];
      for (let round = 1; round <= rounds; round++) {
        const before = await workedMs();
        await work(round);
        await page.evaluate(() => new Promise((done) => requestAnimationFrame(() => setTimeout(done))));
        times.push((await workedMs()) - before);
      }
      // Takes an even number of rounds, as half of an odd one is no index. Of 20 sorted times it
      // gives the one at index 10, the upper of the two in the middle.
      return times.sort((a, b) => a - b)[rounds / 2]!;
    }

    await page.getByTestId('conv-compose-field').focus();
    const letterMs = await median(LETTERS, () => page.keyboard.press('a'));
    const arrivalMs = await median(ARRIVALS, (revision) => {
      // With 50 messages loaded the first arrival is number 51, and the page is watched until its
      // last item ends in that number. The array grows before the event goes out, or a page that
      // asks at once would get the old list.
      messages.push(messageOf(messages.length + 1));
      events.publish('host.conversation.status', { kind: 'ready', revision });
      return page.evaluate(untilLast, `消息 ${messages.length}`);
    });
    return { letterMs, arrivalMs };
  } finally {
    await stop();
  }
}

/** Runs in the page: loads older messages until that many are there. */
async function untilShown(count: number): Promise<void> {
  // Ends only when the count is reached, so that many messages have to be served.
  while (document.getElementsByClassName('cvl-chat-item').length < count) {
    document.querySelector<HTMLElement>('[data-testid="conv-timeline-older"]')?.click();
    await new Promise((done) => setTimeout(done, 10));
  }
}

/** Runs in the page: waits without polling, which would count as its work. */
function untilLast(text: string): Promise<void> {
  const content = document.querySelector('.cvl-chat-timeline__content')!;
  return new Promise((done) => {
    const look = () => {
      if (!content.lastElementChild?.lastElementChild?.textContent.endsWith(text)) return;
      changes.disconnect();
      done();
    };
    const changes = new MutationObserver(look);
    changes.observe(content, { childList: true, subtree: true });
    // Finds a message that is already shown, after which no change might come. It runs last
    // because look() reads changes, and its disconnect() only helps once the observer is
    // connected.
    look();
  });
}
