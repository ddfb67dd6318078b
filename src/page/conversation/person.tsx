/*
 * Draws people for the conversation pages: a picture with one or two lines of text, the user's own
 * picture under an online badge, and the search field for contacts. The output follows from the
 * props alone, with no state and no requests.
 */
import { lookup } from '@corvel/i18n';
import { Badge, OutlineInput, type OutlineInputProps, PersonAvatar, SearchIcon, Verbatim } from '../kit';
import './person.css';

interface PersonProps {
  name: string;
  secondary?: string;
  avatarSrc?: string;
  /** Of the picture. */
  size: number;
}

/** Somebody's picture beside their name. */
export function Person({ name, secondary, avatarSrc, size }: PersonProps) {
  return (
    <span className="cvl-person">
      <PersonAvatar size={size} src={avatarSrc} />
      <span className="cvl-person__texts">
        <Verbatim className="cvl-person__name">{name}</Verbatim>
        {secondary && <Verbatim className="cvl-person__secondary">{secondary}</Verbatim>}
      </span>
    </span>
  );
}

/** The user's own picture; with `onClick` the way to their profile. */
export function SelfBadge({ src, onClick }: { src?: string; onClick?: () => void }) {
  const badge = (
    <Badge variant="status" status="online">
      <PersonAvatar size={48} src={src} />
    </Badge>
  );
  // Without a handler the bare badge is returned, so no button appears that would do nothing when
  // pressed.
  if (!onClick) return badge;
  const label = lookup('conv.profile.entry');
  return (
    <button
      type="button"
      className="cvl-self-badge"
      aria-label={label}
      title={label}
      onClick={onClick}
      data-testid="conv-self"
    >
      {badge}
    </button>
  );
}

/**
 * The caller's props are spread last, so they replace the defaults given here, the label and icon
 * included.
 */
export function ContactSearchField(props: Partial<OutlineInputProps>) {
  return (
    <OutlineInput
      type="search"
      size="sm"
      autoComplete="off"
      label={lookup('conv.contact.search')}
      labelHidden
      placeholder={lookup('conv.contact.search.placeholder')}
      leftIcon={<SearchIcon />}
      {...props}
    />
  );
}
