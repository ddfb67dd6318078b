/*
 * Draws one message of a conversation from a finished `ChatRow`: on whose side it stands, its
 * caption, its bubble and the tools for its file. Nothing is fetched or remembered here; states
 * such as busy, progress and status arrive in the row, and clicks call functions that the row
 * carries. Both sides share the same bubble and tools and differ in the avatar, the caption and
 * the extra action of outgoing messages.
 */
import { lookup } from '@corvel/i18n';
import { memo } from 'react';
import {
  Button,
  CircularProgress,
  DownloadIcon,
  FileKindIcon,
  fileIconKind,
  IconButton,
  LongText,
  PersonAvatar,
  ProgressBar,
  VaultModuleIcon,
  Verbatim,
  WorkspaceModuleIcon,
} from '../kit';
import { formatBytes } from '../lib/format-bytes';
import type { ChatRow } from './timeline-rows';

/** The three places that a file can be saved to. */
export const SAVE_TOOLS = {
  save: { label: 'conv.file.save', icon: <DownloadIcon width={20} height={20} />, testId: 'conv-file-save' },
  space: {
    label: 'conv.file.save-space',
    icon: <WorkspaceModuleIcon size={20} />,
    testId: 'conv-file-space',
  },
  vault: { label: 'conv.file.vault', icon: <VaultModuleIcon size={20} />, testId: 'conv-file-vault' },
} as const;

/**
 * Compares the row by identity. A change must come as a new row object; one that is altered in
 * place stays on screen as it was.
 */
export const ChatItem = memo(({ row }: { row: ChatRow }) =>
  row.mine ? <OutgoingChatItem row={row} /> : <IncomingChatItem row={row} />,
);

function IncomingChatItem({ row }: { row: ChatRow }) {
  return (
    <div className="cvl-chat-item" data-mine="false" data-testid="conv-message">
      <PersonAvatar size={32} src={row.senderAvatar} />
      <div className="cvl-chat-item__body">
        <p className="cvl-chat-item__caption cvl-verbatim">
          {lookup('conv.message.caption', { name: row.senderName ?? '', time: row.time })}
        </p>
        <div className="cvl-chat-item__line">
          <ChatBubble row={row} />
          <ChatTools row={row} />
        </div>
      </div>
    </div>
  );
}

/**
 * The status has its own element so that a warning can be styled without touching the time.
 */
function OutgoingChatItem({ row }: { row: ChatRow }) {
  // The dot appears only between two texts: '10:05' and 'Sent' give '10:05 · Sent', while '10:05'
  // alone stays as it is.
  const { time, status, statusWarning, action } = row;
  return (
    <div className="cvl-chat-item" data-mine="true" data-testid="conv-message">
      <div className="cvl-chat-item__body">
        <p className="cvl-chat-item__caption">
          {time && status ? `${time} · ` : time}
          <span data-warning={statusWarning} data-testid="conv-message-status">
            {status}
          </span>
        </p>
        <div className="cvl-chat-item__line">
          <ChatBubble row={row} />
          <ChatTools row={row} />
        </div>
        {action && (
          <Button size="sm" loading={action.busy} onClick={action.onClick} data-testid="conv-message-action">
            {action.label}
          </Button>
        )}
      </div>
    </div>
  );
}

/**
 * A row with a `file` shows the file alone, and its `text` is ignored. For text, `dir="auto"` lets
 * the browser take the writing direction from the message itself.
 */
function ChatBubble({ row: { text, muted, file } }: { row: ChatRow }) {
  if (!file) {
    return (
      <p
        className="cvl-chat-bubble cvl-verbatim"
        dir="auto"
        data-muted={muted}
        data-testid="conv-message-text"
      >
        <LongText>{text}</LongText>
      </p>
    );
  }
  // `size` and `progress` are tested against null and undefined, not for truth, because 0 is a
  // real value for both: an empty file shows its size, and an upload at 0 percent shows its bar.
  const { name, ext, size, progress, onOpen } = file;
  // The file is a button only if it can be opened. Its inner wrapper is a `span` because a button
  // may not contain block elements such as `div`.
  const Frame = onOpen ? 'button' : 'div';
  return (
    <Frame
      className="cvl-chat-bubble cvl-chat-bubble--file"
      data-testid="conv-message-file"
      {...(onOpen && { type: 'button', onClick: onOpen })}
    >
      <FileKindIcon kind={fileIconKind(ext)} width={36} height={36} />
      <span className="cvl-chat-bubble__facts">
        <Verbatim className="cvl-chat-bubble__name">{name}</Verbatim>
        {size !== null && <span className="cvl-chat-bubble__size">{formatBytes(size)}</span>}
        {progress !== undefined && <ProgressBar percent={progress} label={name} />}
      </span>
    </Frame>
  );
}

function ChatTools({ row: { tools } }: { row: ChatRow }) {
  // Rows without tools get no wrapper either.
  if (!tools) return null;
  return (
    <div className="cvl-chat-item__tools">
      {tools.map(({ key, onClick, busy }) => {
        // `key` must be one of the keys of `SAVE_TOOLS`. While busy, the spinner takes the icon's
        // place and the button is disabled, but the label stays for screen readers.
        const { label, icon, testId } = SAVE_TOOLS[key];
        return (
          <IconButton key={key} label={lookup(label)} disabled={busy} onClick={onClick} data-testid={testId}>
            {busy ? <CircularProgress size={16} /> : icon}
          </IconButton>
        );
      })}
    </div>
  );
}
