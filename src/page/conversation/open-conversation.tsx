/*
 * Draws one conversation: header, timeline, compose field, info pane and whichever dialog is open.
 * Text goes through the outbox, which belongs to the page and keeps drafts and unanswered sends
 * when this component unmounts; files go through the transfers handed in by the workspace. The
 * timeline hook merges what has been read with the open sends, and the rows are built from both.
 * Actions that change a send wait for its answer and then reload the timeline, while a saved
 * remark is passed up so that the list is read again.
 */
import { lookup } from '@corvel/i18n';
import { useAtomSelector, useRuntime } from '@corvel/page-runtime/react';
import { useMemo, useState } from 'react';
import type { Contact } from '#shared/conversation';
import { RemarkDialog } from '../contacts/remark-dialog';
import { useTell } from '../kit';
import { useStore } from '../lib/store';
import { useAnswer } from '../lib/use-answer';
import { useNavigate } from '../navigation/nav-intent';
import { AddFileDialog } from './add-file-dialog';
import { ChatColumns, ConversationHeader } from './chat-box';
import { ChatTimeline, LoadOlder } from './chat-timeline';
import { ComposeBox, type ComposeBoxProps } from './compose-box';
import type { ConversationIndexEntry } from './conversation-index';
import { ConversationInfo } from './conversation-info';
import { type FileTransfers, savesOf } from './file-transfers';
import { type OpenSend, type Outbox, outboxOf } from './outbox';
import { peerAvatarSrc, peerOrgLine, readPeerProfile } from './peer-profiles';
import { SaveToVaultDialog } from './save-to-vault-dialog';
import { type FileActions, messageRowsFor, pendingRow } from './timeline-rows';
import { startOfDay } from './times';
import { useReadMark, useTimeline } from './use-timeline';

export interface OpenConversationProps {
  entry: ConversationIndexEntry;
  contact: Contact | null;
  loadRevision: number;
  transfers: FileTransfers;
  /** Something covers it: nothing counts as read. */
  suspended: boolean;
  infoOpen: boolean;
  onToggleInfo: () => void;
  onRemarkDone: () => void;
}

type OpenDialog =
  | { kind: 'add-file' }
  | { kind: 'remark' }
  | { kind: 'vault'; seq: number; fileName: string };

/** One conversation with its dialogs. Another one is mounted anew, so nothing carries over. */
export function OpenConversation(props: OpenConversationProps) {
  const { entry, contact, loadRevision, transfers, suspended, infoOpen, onToggleInfo } = props;
  const { conversationId, name } = entry;
  // Once the relationship is no longer active, the compose field is marked as ended and the dialog
  // for adding a file isn't drawn.
  const active = entry.relationState === 'active';
  const { atoms } = useRuntime();
  // Looked up by the status atom, so each mount gets the same outbox, with the drafts and waiting
  // texts of earlier visits.
  const outbox = outboxOf(atoms.get('conversation.status'));
  const vaultReady = useAtomSelector(atoms.get('vault.status'), ({ kind }) => kind === 'ready');
  const tell = useTell();
  const navigate = useNavigate();
  // A single state for all three kinds, so two dialogs can't be open together.
  const [dialog, setDialog] = useState<OpenDialog | null>(null);
  const [openSeq, setOpenSeq] = useState<number | null>(null);
  const closeDialog = () => setDialog(null);

  const profile = usePeerProfile(contact, loadRevision);
  const avatarSrc = useMemo(() => peerAvatarSrc(profile), [profile]);
  // Needs a stable identity: the row builder below depends on it, and a fresh object on every
  // drawing would rebuild all the message rows.
  const person = useMemo(() => ({ name, avatarSrc }), [name, avatarSrc]);

  const checking = useStore(outbox, (state) => state.checking);
  // Counts the sends of all conversations, so it can be true here while the file is going to
  // somebody else.
  const sendingFiles = useStore(transfers, ({ sends }) => sends > 0);
  // With nothing ever saved here this is the one shared empty set, not a new one each time, so the
  // selector's result stays the same and the rows aren't rebuilt.
  const saving = useStore(transfers, (state) => savesOf(state, conversationId));
  const { timeline, sends, reload, loadOlder } = useTimeline(
    conversationId,
    outbox,
    loadRevision,
    sendingFiles,
  );
  // Relies on the items being in ascending order of `seq`. An empty timeline gives 0.
  const lastSeq = timeline.items.at(-1)?.seq ?? 0;
  useReadMark(conversationId, lastSeq, !suspended);

  // The saves report their own outcome, so their promises are dropped with `void`. Without a ready
  // vault its handler is undefined, and the memo depends on that readiness so the rows learn of a
  // change.
  const files = useMemo(
    (): FileActions => ({
      onOpenFile: setOpenSeq,
      onSave: (seq) => void transfers.saveFile(conversationId, seq, 'local'),
      onSaveToSpace: (seq) => void transfers.saveFile(conversationId, seq, 'space'),
      onSaveToVault: vaultReady ? (seq, fileName) => setDialog({ kind: 'vault', seq, fileName }) : undefined,
    }),
    [transfers, conversationId, vaultReady],
  );
  // A `Date` made on each drawing would count as new every time. Keyed by midnight, `today` is
  // replaced when the day changes, and with it the rows that depend on it.
  const midnight = startOfDay(new Date());
  const today = useMemo(() => new Date(midnight), [midnight]);
  const rowsOf = useMemo(() => messageRowsFor(person, files, today), [person, files, today]);
  // Kept apart from the builder above, so that a new message or a starting save only repeats this
  // step.
  const messageRows = useMemo(() => rowsOf(timeline.items, saving), [rowsOf, timeline.items, saving]);
  const sendActions = { checking, onCheck: checkSendAction, onOpenTasks: () => void navigate('tasks') };

  // The larger number marks where the new text can begin. With the timeline unread and the list at
  // 42, `lastSeq` is 0 and 42 is passed, so an older message with the same words isn't taken for
  // this one. The answer is null when all went well and also when the text only joined a queue;
  // the call that is working through that queue then reports for all of them.
  async function sendTextAction(text: string) {
    // The list knows how far the conversation goes before the timeline is read.
    const failure = await outbox.send(conversationId, text, Math.max(lastSeq, entry.lastSeq));
    if (failure) tell('error', failure);
  }

  // The reload follows even without a warning, because null can also mean that the send was
  // settled meanwhile and only the timeline shows how.
  async function checkSendAction(send: OpenSend) {
    const warning = await outbox.check(conversationId, send);
    if (warning) tell('warning', warning);
    await reload();
  }

  async function sendPickedAction(token: string) {
    closeDialog();
    // `sendPicked` settles only when the job has stopped, which may take long, so an early reload
    // brings its row into view. A job of five seconds gives reloads at 300 ms and at the end; one
    // that is done after 200 ms clears the timer and reloads once.
    const showSoon = setTimeout(reload, SHOW_FILE_SEND_MS);
    await transfers.sendPicked(conversationId, token);
    clearTimeout(showSoon);
    await reload();
  }

  return (
    <>
      <ChatColumns
        mainHeader={
          <ConversationHeader
            {...person}
            secondary={peerOrgLine(profile)}
            infoOpen={infoOpen}
            onToggleInfo={onToggleInfo}
          />
        }
        content={
          <>
            {!timeline.complete && (
              <p className="cvl-chat-box__partial" role="status" data-testid="conv-timeline-partial">
                {lookup('conv.timeline.partial')}
              </p>
            )}
            <ChatTimeline
              name={name}
              messages={messageRows.concat(sends.map((send) => pendingRow(send, sendActions)))}
              loading={timeline.phase === 'loading'}
              top={timeline.hasMore && <LoadOlder state={timeline.older} onLoad={loadOlder} />}
            />
          </>
        }
        compose={
          <Draft
            outbox={outbox}
            conversationId={conversationId}
            ended={!active}
            onSend={sendTextAction}
            onAddFile={() => setDialog({ kind: 'add-file' })}
          />
        }
        info={
          infoOpen && (
            <ConversationInfo
              {...{ person, contact, profile, timeline, today, openSeq, saving, files }}
              onCloseFile={() => setOpenSeq(null)}
              onEditRemark={() => setDialog({ kind: 'remark' })}
            />
          )
        }
      />
      {dialog?.kind === 'add-file' && active && (
        <AddFileDialog
          recipientName={name}
          recipientAvatar={avatarSrc}
          vaultReady={vaultReady}
          onClose={closeDialog}
          onConfirm={sendPickedAction}
        />
      )}
      {dialog?.kind === 'vault' && vaultReady && (
        <SaveToVaultDialog
          conversationId={conversationId}
          seq={dialog.seq}
          fileName={dialog.fileName}
          onClose={closeDialog}
          onOpenTasks={sendActions.onOpenTasks}
          onSaved={() => {
            closeDialog();
            tell('success', 'conv.file.vault.saved-plain');
          }}
          onFailed={(text) => {
            closeDialog();
            tell('error', text);
          }}
        />
      )}
      {dialog?.kind === 'remark' && contact && (
        <RemarkDialog
          contact={contact}
          onClose={closeDialog}
          onDone={() => {
            closeDialog();
            // Raises the workspace's remark count, which has the list and contacts read again and
            // so brings the new name here.
            props.onRemarkDone();
          }}
        />
      )}
    </>
  );
}

/** By then the job of a file that was just confirmed is listed. */
const SHOW_FILE_SEND_MS = 300;

/** Null while it is being read, and for a relationship that isn't active. */
function usePeerProfile(contact: Contact | null, loadRevision: number) {
  const status = useRuntime().atoms.get('conversation.status');
  const id = contact?.state === 'active' ? contact.relationshipId : null;
  // The key joins relationship and revision, so a new revision asks for the profile again. For a
  // missing or inactive contact it is null, and `id!` holds only as long as the reader isn't run
  // for a null key.
  const read = useAnswer(id && `${id}:${loadRevision}`, () => readPeerProfile(status.get(), id!));
  return read === 'failed' ? null : read;
}

type DraftProps = Pick<ComposeBoxProps, 'ended' | 'onSend' | 'onAddFile'> & {
  outbox: Outbox;
  conversationId: string;
};

/** All that a typed letter draws again. */
function Draft({ outbox, conversationId, ...compose }: DraftProps) {
  // Subscribed here and not in the parent, which would otherwise redraw the timeline with every
  // letter. A conversation without a draft gives an empty field.
  const value = useStore(outbox, ({ drafts }) => drafts.get(conversationId) ?? '');
  // Texts waiting behind another are also kept as `sending`, so this stays true until the queue is
  // through or has failed. Returning a boolean spares a redraw when only the number of texts
  // changes.
  const sending = useStore(outbox, () =>
    outbox.textsOf(conversationId).some(({ state }) => state === 'sending'),
  );
  return (
    <ComposeBox
      {...compose}
      value={value}
      sending={sending}
      onChange={(text) => outbox.write(conversationId, text)}
    />
  );
}
