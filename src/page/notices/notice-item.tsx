/*
 * Draws one notice as a focusable row that acts as a button, with buttons of its own inside when
 * it is a contact request. It keeps no state: what is unread or being answered comes in as props,
 * and the user's choices go out through `onActivate` and `onAnswer`. Pressing an inner button must
 * not also activate the row, which clicks and keys ensure in different ways: the click is stopped
 * on its way up, the key is recognised by its target.
 */
import { lookup } from '@corvel/i18n';
import type { KeyboardEvent } from 'react';
import { Avatar, Button, PersonAvatar } from '../kit';
import { DownloadIcon, PlugIcon, TasksModuleIcon } from '../kit/icons';
import { type Notice, noticeAge } from './notices';
import './notice-item.css';

export interface NoticeItemProps {
  notice: Notice;
  unread: boolean;
  /** Of the other person. */
  picture: string | undefined;
  /**
   * While true, accept shows as loading and decline is disabled, so a second answer isn't offered.
   */
  answering: boolean;
  onActivate: () => void;
  onAnswer: (action: 'accept' | 'decline') => void;
}

/**
 * `data-unread` gets undefined in place of false because React would write the attribute out as
 * "false", and a style that asks only for its presence would still match.
 */
export function NoticeItem({ notice, unread, picture, answering, onActivate, onAnswer }: NoticeItemProps) {
  const { kind, name, text, at, module } = notice;
  // Worked out at each render, so the text stands still until the next one. It is empty for a
  // notice without a time, and then the module's name stands alone, without the separator.
  const age = noticeAge(at);
  // These texts begin with a colon that follows the name.
  const joint = kind === 'send-unknown' || kind === 'request-unknown' ? '' : ' ';

  function keyDown(event: KeyboardEvent<HTMLElement>) {
    // Key events from the accept and decline buttons bubble up to here with the button as target.
    // Without this check, Enter on accept would also open the notice.
    const isOwn = event.target === event.currentTarget;
    if (!isOwn || (event.key !== 'Enter' && event.key !== ' ')) return;
    // Space would otherwise scroll the page.
    event.preventDefault();
    onActivate();
  }

  return (
    // biome-ignore lint/a11y/useSemanticElements: it holds buttons of its own, which a button element may not
    <div
      role="button"
      tabIndex={0}
      className="cvl-notice"
      data-testid="notice-item"
      data-kind={kind}
      data-unread={unread || undefined}
      onClick={onActivate}
      onKeyDown={keyDown}
    >
      <NoticePicture kind={kind} picture={picture} />
      <div className="cvl-notice__body">
        <p className="cvl-notice__subject">
          {name && (
            <>
              <strong className="cvl-verbatim">{name}</strong>
              {joint}
            </>
          )}
          {text}
        </p>
        <p className="cvl-notice__meta">{age === '' ? module : `${age} · ${module}`}</p>
        {kind === 'request' && (
          // biome-ignore lint/a11y/noStaticElementInteractions: only keeps the buttons' presses from the item
          // biome-ignore lint/a11y/useKeyWithClickEvents: keys on the buttons don't reach the item's own keys
          <div className="cvl-notice__actions" onClick={(event) => event.stopPropagation()}>
            <Button
              size="sm"
              variant="filled"
              data-testid="notice-accept"
              loading={answering}
              onClick={() => onAnswer('accept')}
            >
              {lookup('conv.contacts.accept')}
            </Button>
            <Button
              size="sm"
              variant="outline"
              data-testid="notice-decline"
              disabled={answering}
              onClick={() => onAnswer('decline')}
            >
              {lookup('conv.contacts.decline')}
            </Button>
          </div>
        )}
      </div>
      {unread && <span className="cvl-notice__dot" role="img" aria-label={lookup('notice.v12.unseen')} />}
    </div>
  );
}

/**
 * In pixels, shared by all kinds so that the texts beside the pictures line up.
 */
const PICTURE_SIZE = 40;

function NoticePicture({ kind, picture }: { kind: Notice['kind']; picture: string | undefined }) {
  switch (kind) {
    case 'card':
      return (
        <Avatar size={PICTURE_SIZE} color="primary">
          <PlugIcon size={20} />
        </Avatar>
      );
    case 'update':
      return (
        <Avatar size={PICTURE_SIZE} color="info">
          <DownloadIcon width={20} height={20} />
        </Avatar>
      );
    case 'tasks-attention':
      return (
        <Avatar size={PICTURE_SIZE} color="warning">
          <TasksModuleIcon size={20} />
        </Avatar>
      );
    // The four kinds that concern a person. `picture` may be undefined here, as when the notice
    // has no relationship id.
    default:
      return <PersonAvatar size={PICTURE_SIZE} src={picture} />;
  }
}
