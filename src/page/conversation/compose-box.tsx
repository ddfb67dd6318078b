/*
 * Lets the user write a message, insert emoji and send, or shows a notice in place of all that
 * once the relationship has ended. The text belongs to the caller: each edit goes out through
 * `onChange` and comes back as `value`, and sending doesn't clear the field. The button and
 * Ctrl+Enter meet in one `send`, which puts the focus back into the field. Emoji are written
 * straight into the textarea at the caret and then reported like typing.
 */
import { lookup } from '@corvel/i18n';
import { type KeyboardEvent, useId, useLayoutEffect, useRef, useState } from 'react';
import { checkText, TEXT_MAX_CHARS } from '#shared/conversation';
import { AttachFileIcon, Button, CircularProgress, EmojiIcon, IconButton, Popover, SendIcon } from '../kit';
import { isComposing } from '../lib/composition';
import { walkGrid } from '../lib/walk-grid';
import './compose-box.css';

/**
 * The counter appears above this number: at 4500 characters there is none yet, at 4501 there is.
 */
const COMPOSE_COUNTER_FROM = 4500;
/**
 * Has to match the number of emoji in each line below, or the arrow keys would move to the wrong
 * row.
 */
const EMOJI_COLUMNS = 8;
const COMPOSE_EMOJI = [
  '😀 😄 😁 😂 🤣 😊 🙂 😉',
  '😍 😘 😎 🤔 😐 😅 😢 😭',
  '😡 😮 😴 🤝 👍 👎 👏 🙏',
  '💪 👌 ✌\uFE0F 🙌 ❤\uFE0F 💔 🎉 🔥',
  '⭐ ✅ ❌ ❓ 💡 📎 📄 ⏰',
].flatMap((line) => line.split(' '));

export interface ComposeBoxProps {
  value: string;
  onChange: (text: string) => void;
  /** With the text as typed. */
  onSend: (text: string) => void;
  /** The button shows it and takes no click meanwhile. Ctrl+Enter still sends: whoever types on doesn't look. */
  sending?: boolean;
  /** The relationship has ended. */
  ended?: boolean;
  onAddFile?: () => void;
}

/**
 * The split keeps the hooks in `Composer`. If `ended` is lifted, a new `Composer` mounts and takes
 * the focus again.
 */
export function ComposeBox({ ended = false, ...rest }: ComposeBoxProps) {
  if (!ended) return <Composer {...rest} />;
  return (
    <p className="cvl-compose cvl-compose--ended" data-testid="conv-compose-ended">
      {lookup('conv.compose.ended')}
    </p>
  );
}

function Composer({ value, onChange, onSend, sending = false, onAddFile }: ComposeBoxProps) {
  const field = useRef<HTMLTextAreaElement>(null);
  const counterId = useId();
  // The anchor is also the open flag: null means that the picker is closed.
  const [emojiAnchor, setEmojiAnchor] = useState<HTMLElement | null>(null);
  const count = [...value].length;
  const over = count > TEXT_MAX_CHARS;
  // `checkText` alone decides whether the text may go; `over` only drives the invalid mark and the
  // message beside the counter.
  const isFit = checkText(value).ok;
  const canSend = isFit && !sending;

  // Whoever opens a conversation can write at once, and goes on where they had stopped.
  useLayoutEffect(() => {
    // Runs once per mount, so changing `value` to another conversation's draft doesn't move the
    // caret; for that the caller has to remount the box.
    const area = field.current;
    area?.setSelectionRange(area.value.length, area.value.length);
    area?.focus({ preventScroll: true });
  }, []);

  function send() {
    // Tests `isFit` and not `canSend`, which is how Ctrl+Enter gets through while a send is
    // running.
    if (!isFit) return;
    // A click has moved the focus to the send button, which gets disabled once `sending` is set,
    // so the field takes it back first.
    field.current?.focus({ preventScroll: true });
    onSend(value);
  }

  function keyDown(event: KeyboardEvent) {
    // Enter alone is left to the textarea and makes a new line. During input composition Enter
    // belongs to the input method and must not send.
    if (event.key !== 'Enter' || !event.ctrlKey || isComposing(event)) return;
    event.preventDefault();
    send();
  }

  function insert(emoji: string) {
    const area = field.current;
    if (area === null) return;
    // Replaces the selection, or inserts at the caret, and leaves the caret behind the emoji. With
    // 'ab' and the caret at 1, '👍' gives 'a👍b' and the caret at 3, as the DOM counts it as two
    // units.
    area.setRangeText(emoji, area.selectionStart, area.selectionEnd, 'end');
    area.focus({ preventScroll: true });
    // `setRangeText` fires no input event, so React's `onChange` doesn't run and the new text has
    // to be reported by hand.
    onChange(area.value);
  }

  /** The picker stays open while the field has the keyboard again; the next key there closes it. */
  function typed(event: KeyboardEvent) {
    // Modifier keys alone don't close the picker, as they are only the start of a combination such
    // as Ctrl+Enter.
    if (!event.key.match(/^(Control|Shift|Alt|Meta)$/)) setEmojiAnchor(null);
    keyDown(event);
  }

  return (
    <div className="cvl-compose">
      <div className="cvl-compose__frame" data-invalid={over}>
        <div className="cvl-compose__bar">
          <IconButton
            label={lookup('conv.compose.emoji')}
            aria-haspopup="dialog"
            aria-expanded={emojiAnchor !== null}
            onClick={({ currentTarget }) => setEmojiAnchor(emojiAnchor ? null : currentTarget)}
            data-testid="conv-compose-emoji"
          >
            <EmojiIcon width={20} height={20} />
          </IconButton>
          {onAddFile && (
            <Button
              variant="soft"
              size="sm"
              leftIcon={<AttachFileIcon />}
              onClick={onAddFile}
              data-testid="conv-compose-file"
            >
              {lookup('conv.file.add')}
            </Button>
          )}
        </div>
        <textarea
          ref={field}
          className="cvl-compose__field"
          rows={1}
          value={value}
          spellCheck={false}
          aria-label={lookup('conv.compose.field')}
          aria-invalid={over || undefined}
          aria-describedby={counterId}
          placeholder={lookup('conv.compose.placeholder')}
          onChange={({ target }) => onChange(target.value)}
          onKeyDown={typed}
          data-testid="conv-compose-field"
        />
        <IconButton
          className="cvl-compose__send"
          label={lookup('conv.compose.send')}
          disabled={!canSend}
          data-active={canSend}
          onClick={send}
          data-testid="conv-compose-send"
        >
          {sending ? <CircularProgress size={20} /> : <SendIcon width={20} height={20} />}
        </IconButton>
        <p
          id={counterId}
          className="cvl-compose__counter cvl-numbers"
          aria-live="polite"
          data-testid="conv-compose-count"
        >
          {over && `${lookup('conv.compose.too-long')} `}
          {count > COMPOSE_COUNTER_FROM && lookup('conv.compose.count', { count })}
        </p>
      </div>
      <Popover
        open={emojiAnchor !== null}
        anchorEl={emojiAnchor}
        onClose={() => setEmojiAnchor(null)}
        role="dialog"
        placement="bottom-start"
        aria-label={lookup('conv.compose.emoji')}
      >
        {/* biome-ignore lint/a11y/noStaticElementInteractions: hears the arrows for the buttons in it */}
        <div className="cvl-compose__emoji" onKeyDown={(event) => walkGrid(event, EMOJI_COLUMNS)}>
          {COMPOSE_EMOJI.map((emoji) => (
            <button key={emoji} type="button" onClick={() => insert(emoji)}>
              {emoji}
            </button>
          ))}
        </div>
      </Popover>
    </div>
  );
}
