/*
 * Follows the home page of `wu` while `li` sends a request and messages to it, then makes one send
 * fail and pulls the card. Each step waits for the row that reports it, so the counts are seen to
 * rise and fall in turn.
 */
import { lookup } from '@corvel/i18n';
import { expect, it, onTestFinished } from 'vitest';
import { ask } from '../client/in-service';
import { startStrangers, WU_PHONE } from '../conversation/contacts';
import { saysOf } from './says';

it('counts a request and messages as they arrive, and lists a send whose outcome is not known', async () => {
  const { li, wu, stop } = await startStrangers();
  onTestFinished(stop);
  const says = saysOf(wu);
  await says('ov-continue', lookup('overview.continue.empty'));

  const found = await ask(li, 'conversation.search', { by: 'phone', query: WU_PHONE });
  await ask(li, 'conversation.sendRequest', { userId: found.state === 'done' && found.candidate.userId });
  await says('ov-attention-requests', `1 ${lookup('overview.attention.unit.requests')}`);

  const follow = (row: string) => wu.page.getByTestId(row).getByRole('button').click();
  await follow('ov-attention-requests');
  await wu.page.getByTestId('contacts-row-accept').waitFor();
  await wu.page.getByTestId('nav-overview').click();

  const contact = async (list: 'incoming' | 'contacts') => {
    // Read anew on each call, because the request leaves one list and the contact enters the other
    // only after the answer.
    const read = await ask(wu, 'conversation.contacts');
    return read.ok ? read.book[list][0] : undefined;
  };
  await ask(wu, 'conversation.respond', {
    requestId: (await contact('incoming'))?.requestId,
    action: 'accept',
  });
  await says('ov-attention-requests', `0 ${lookup('overview.attention.unit.requests')}`);
  const conversationId = (await contact('contacts'))?.conversationId;
  // The acceptance reaches `li` in its own time; its book must name the same conversation before
  // it writes there.
  await expect
    .poll(() => ask(li, 'conversation.contacts'))
    .toMatchObject({ book: { contacts: [{ conversationId }] } });
  for (const text of ['一', '二']) await ask(li, 'conversation.sendText', { conversationId, text });
  await says('ov-attention-unread', `2 ${lookup('overview.attention.unit.unread')}`);

  // Set before the send, whose outcome then stays unknown and becomes a task on the home page.
  wu.server.fault({ method: 'POST', path: '/conversations/*/messages', how: 'cut-before' });
  await ask(wu, 'conversation.sendText', { conversationId, text: '三' });
  await says('ov-task', lookup('conv.status.unknown'));
  await follow('ov-task');
  await says('conv-timeline', '三');
  await wu.page.getByTestId('nav-overview').click();

  wu.card.pull();
  await says('ov-attention', lookup('overview.need-card'));
  await says('ov-continue', lookup('overview.need-card'));
});
