/*
 * Shows who the other person is, with sections of facts and a list of attachments that can lead to
 * a detail view. The caller decides what is open: a click on an attachment only reports its id,
 * and the caller answers by passing `detail`, which then replaces the whole content.
 * `ChatAttachmentDetail` is made to be that detail, and its `onBack` asks the caller to take it
 * away again. The pane's own work is to keep the keyboard focus inside through these swaps, and
 * each section remembers whether it is folded.
 */
import { lookup } from '@corvel/i18n';
import { memo, type ReactNode, useId, useLayoutEffect, useRef, useState } from 'react';
import {
  ArrowLeftIcon,
  Button,
  ChevronDownIcon,
  ChevronRightIcon,
  FileKindIcon,
  fileIconKind,
  PersonAvatar,
  Verbatim,
} from '../kit';
import { formatBytes } from '../lib/format-bytes';
import { isFocusLost } from '../lib/use-arrival';
import './chat-info-pane.css';
import { SAVE_TOOLS } from './chat-item';
import type { AttachmentEntry, InfoSection, PaneContact } from './contact-info';
import type { ChatTool } from './timeline-rows';

export interface ChatInfoPaneProps {
  contact: PaneContact;
  sections: readonly InfoSection[];
  attachments: readonly AttachmentEntry[];
  /** They are all that the conversation has, and can be counted. */
  attachmentsComplete?: boolean;
  attachmentsNote?: string;
  /**
   * Without it the attachments are plain rows and not buttons.
   */
  onOpenAttachment?: (id: string) => void;
  /** Shown in place of everything else. */
  detail?: ReactNode;
}

export function ChatInfoPane(props: ChatInfoPaneProps) {
  const { contact, sections, attachments, attachmentsComplete, attachmentsNote, onOpenAttachment, detail } =
    props;
  const pane = useRef<HTMLElement>(null);
  // Reduced to a boolean because `detail` may be a new element on each render; the effect below
  // should run only when it comes or goes.
  const hasDetail = Boolean(detail);
  // Starts equal to `hasDetail`, so the first run of the effect finds no change and a pane that
  // has just opened takes no focus.
  const hadDetail = useRef(hasDetail);
  // The button that led into the detail, or out of it, has gone.
  useLayoutEffect(() => {
    // Focus moves only if it was really lost, so someone typing elsewhere isn't interrupted. The
    // first button in document order gets it: the back button of a `ChatAttachmentDetail`, or the
    // toggle of the first section after the return.
    if (hadDetail.current !== hasDetail && isFocusLost()) pane.current?.querySelector('button')?.focus();
    hadDetail.current = hasDetail;
  }, [hasDetail]);

  // The number goes into the title only with `attachmentsComplete`. Otherwise, with 20 entries
  // loaded so far, the title would present 20 as the total.
  const count = attachments.length;
  return (
    <aside
      ref={pane}
      className="cvl-chat-info"
      aria-label={lookup('conv.info.contact')}
      data-testid="conv-info"
    >
      {detail || (
        <>
          <div className="cvl-chat-info__head">
            <PersonAvatar size={96} src={contact.avatarSrc} />
            <Verbatim className="cvl-chat-info__name">{contact.name}</Verbatim>
            {contact.secondary && <Verbatim className="cvl-chat-info__hint">{contact.secondary}</Verbatim>}
          </div>
          {sections.map(({ key, title, rows }) => (
            <ChatInfoSection key={key} title={title}>
              <ul>
                {rows.map(({ key, icon, text, hint, trailing, muted }) => (
                  <li key={key} className="cvl-chat-info__row" data-muted={muted}>
                    {icon}
                    <span className="cvl-chat-info__texts">
                      <Verbatim>{text}</Verbatim>
                      {hint && <span className="cvl-chat-info__hint">{hint}</span>}
                    </span>
                    {trailing}
                  </li>
                ))}
              </ul>
            </ChatInfoSection>
          ))}
          <ChatInfoSection
            title={
              attachmentsComplete
                ? lookup('conv.info.attachments.count', { count })
                : lookup('conv.info.attachments')
            }
          >
            {count === 0 ? (
              <p className="cvl-chat-info__note">{lookup('conv.info.attachments.empty')}</p>
            ) : (
              <Attachments entries={attachments} onOpen={onOpenAttachment} />
            )}
            {attachmentsNote && <p className="cvl-chat-info__note cvl-chat-info__hint">{attachmentsNote}</p>}
          </ChatInfoSection>
        </>
      )}
    </aside>
  );
}

type OnOpen = { onOpen?: (id: string) => void };

/**
 * The memo helps only while the caller keeps the same `entries` array and the same `onOpen`; a new
 * function on each render redraws the list.
 */
const Attachments = memo(({ entries, onOpen }: OnOpen & { entries: readonly AttachmentEntry[] }) => (
  <ul>
    {entries.map((entry) => (
      <Attachment key={entry.id} {...entry} onOpen={onOpen} />
    ))}
  </ul>
));

/**
 * The entry is spread into props, so the memo compares its fields one by one. A rebuilt entry with
 * equal plain values isn't drawn again.
 */
const Attachment = memo(({ id, name, extension, time, onOpen }: AttachmentEntry & OnOpen) => {
  // A row that can't be opened is a `div`, so it is no stop for the Tab key. The button's `type`
  // and handler are added under the same condition.
  const Frame = onOpen ? 'button' : 'div';
  return (
    <li className="cvl-chat-info__attachment">
      <Frame
        className="cvl-chat-info__row"
        data-testid="conv-info-attachment"
        {...(onOpen && { type: 'button', onClick: () => onOpen(id) })}
      >
        <FileKindIcon kind={fileIconKind(extension)} width={24} height={24} />
        <span className="cvl-chat-info__texts">
          <Verbatim title={name}>{name}</Verbatim>
          <span className="cvl-chat-info__hint">{time}</span>
        </span>
      </Frame>
    </li>
  );
});

/**
 * Folding hides the content but keeps it mounted, so `aria-controls` always names an element that
 * exists.
 */
function ChatInfoSection({ title, children }: { title: string; children: ReactNode }) {
  // Lives as long as the section is mounted. A detail unmounts the sections, so a folded one is
  // open again after the return.
  const [open, setOpen] = useState(true);
  const id = useId();
  const Chevron = open ? ChevronDownIcon : ChevronRightIcon;
  return (
    <div>
      <h3>
        <button
          type="button"
          className="cvl-chat-info__toggle"
          aria-expanded={open}
          aria-controls={id}
          onClick={() => setOpen(!open)}
        >
          {title}
          <Chevron width={16} height={16} />
        </button>
      </h3>
      <div id={id} className="cvl-chat-info__section" hidden={!open}>
        {children}
      </div>
    </div>
  );
}

export interface ChatAttachmentDetailProps {
  name: string;
  ext: string;
  size: number;
  senderName: string;
  time: string;
  tools: readonly ChatTool[];
  onBack: () => void;
}

/**
 * Each tool's `key` picks its icon and label from `SAVE_TOOLS`, which the message list uses too. A
 * busy tool is disabled, but only 'save' also shows the loading state.
 */
export function ChatAttachmentDetail(props: ChatAttachmentDetailProps) {
  const { name, ext, size, senderName, time, tools, onBack } = props;
  return (
    <div className="cvl-chat-attachment" data-testid="conv-attachment">
      <Button
        size="sm"
        color="black"
        leftIcon={<ArrowLeftIcon />}
        onClick={onBack}
        data-testid="conv-attachment-back"
      >
        {lookup('conv.info.back')}
      </Button>
      <div className="cvl-chat-info__head">
        <FileKindIcon kind={fileIconKind(ext)} width={40} height={40} />
        <Verbatim className="cvl-chat-info__name">{name}</Verbatim>
      </div>
      <dl className="cvl-chat-attachment__facts">
        <dt>{lookup('conv.info.att.size')}</dt>
        <dd>{formatBytes(size)}</dd>
        <dt>{lookup('conv.info.att.sender')}</dt>
        <dd className="cvl-verbatim">{senderName}</dd>
        <dt>{lookup('conv.info.att.time')}</dt>
        <dd>{time}</dd>
      </dl>
      {tools.map(({ key, onClick, busy }) => (
        <Button
          key={key}
          fullWidth
          variant={key === 'save' ? 'filled' : 'soft'}
          leftIcon={SAVE_TOOLS[key].icon}
          loading={busy && key === 'save'}
          disabled={busy}
          onClick={onClick}
        >
          {lookup(SAVE_TOOLS[key].label)}
        </Button>
      ))}
    </div>
  );
}
