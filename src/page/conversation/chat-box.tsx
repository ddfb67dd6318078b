/*
 * Lays out the conversation page from parts that the caller supplies and holds no state itself.
 * The list side is drawn in either case; beside it stands the open conversation or, without one,
 * an idle panel with a single button. What is open, and whether the start dialog or the info pane
 * shows, comes in as props, and clicks go back out through callbacks.
 */
import { lookup } from '@corvel/i18n';
import type { ReactNode } from 'react';
import {
  Button,
  IconButton,
  InfoPaneHideIcon,
  InfoPaneShowIcon,
  MessagingModuleIcon,
  MoreVerticalIcon,
  PlusIcon,
} from '../kit';
import './chat-box.css';
import { Person } from './person';

export interface ChatBoxProps {
  headerBadge: ReactNode;
  search: ReactNode;
  list: ReactNode;
  /**
   * Gets the button that was clicked, either the plus or the idle one, so that what opens can be
   * placed next to it.
   */
  onStartConversation: (anchor: HTMLElement) => void;
  /**
   * Only sets `aria-expanded` on the plus button; opening the dialog is the caller's part.
   */
  startOpen?: boolean;
  /** Given when there is nobody to start a conversation with. */
  onOpenContacts?: () => void;
  /** The open conversation, as a `ChatColumns`. */
  children?: ReactNode;
}

/** The conversations on the left, the open one beside them. */
export function ChatBox({
  headerBadge,
  search,
  list,
  onStartConversation,
  startOpen = false,
  onOpenContacts,
  children,
}: ChatBoxProps) {
  // `data-open` and the choice between conversation and idle panel both depend on whether
  // `children` is truthy, so the styles and the content agree. The idle button prefers
  // `onOpenContacts`, and then drops `aria-haspopup`, since it no longer announces a dialog.
  return (
    <div className="cvl-page-card cvl-chat-box" data-open={Boolean(children)} data-testid="conv-workspace">
      <div className="cvl-chat-box__nav">
        <div className="cvl-chat-box__nav-head">
          {headerBadge}
          <IconButton
            className="cvl-chat-box__start"
            label={lookup('conv.start')}
            aria-haspopup="dialog"
            aria-expanded={startOpen}
            onClick={({ currentTarget }) => onStartConversation(currentTarget)}
            data-testid="conv-start"
          >
            <PlusIcon width={20} height={20} />
          </IconButton>
        </div>
        <div className="cvl-chat-box__search">{search}</div>
        <div className="cvl-chat-box__list">{list}</div>
      </div>
      {children || (
        <div className="cvl-chat-box__idle">
          <MessagingModuleIcon size={96} />
          <Button
            variant="soft"
            aria-haspopup={onOpenContacts ? undefined : 'dialog'}
            onClick={onOpenContacts ?? (({ currentTarget }) => onStartConversation(currentTarget))}
            data-testid="conv-idle-start"
          >
            {lookup('conv.start')}
          </Button>
        </div>
      )}
    </div>
  );
}

export interface ChatColumnsProps {
  mainHeader: ReactNode;
  content: ReactNode;
  compose: ReactNode;
  info?: ReactNode;
}

/**
 * Without `info` its wrapper is left out as well, so no empty column remains.
 */
export function ChatColumns({ mainHeader, content, compose, info }: ChatColumnsProps) {
  return (
    <div className="cvl-chat-box__main">
      {mainHeader}
      <div className="cvl-chat-box__chat">
        {content}
        {compose}
      </div>
      {info && <div className="cvl-chat-box__info">{info}</div>}
    </div>
  );
}

export interface ConversationHeaderProps {
  name: string;
  avatarSrc?: string;
  secondary?: string;
  infoOpen?: boolean;
  onToggleInfo?: () => void;
  onMore?: () => void;
}

/**
 * The two callbacks differ when absent: without `onToggleInfo` its button is gone, without
 * `onMore` the button stays but is disabled.
 */
export function ConversationHeader({
  infoOpen = false,
  onToggleInfo,
  onMore,
  ...person
}: ConversationHeaderProps) {
  // The icon shows what a click will do, not the present state, and goes with the label chosen
  // below.
  const PaneIcon = infoOpen ? InfoPaneHideIcon : InfoPaneShowIcon;
  return (
    <div className="cvl-chat-box__header" data-testid="conv-header">
      <h2>
        <Person {...person} size={40} />
      </h2>
      {onToggleInfo && (
        <IconButton
          label={lookup(infoOpen ? 'conv.info.hide' : 'conv.info.show')}
          aria-expanded={infoOpen}
          onClick={onToggleInfo}
          data-testid="conv-header-info"
        >
          <PaneIcon width={20} height={20} />
        </IconButton>
      )}
      <IconButton label={lookup('conv.header.more')} disabled={!onMore} onClick={onMore}>
        <MoreVerticalIcon width={20} height={20} />
      </IconButton>
    </div>
  );
}
