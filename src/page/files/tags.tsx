/*
 * Shows a file's tags as plain chips, and a set of tags as toggle buttons to filter by. Chips and
 * tagFilterItems both take the colour from the tag's id, so renaming a tag doesn't change it.
 * TagFilter keeps no selection: it hands the next one to onChange and shows it once it comes back
 * as value.
 */
import { lookup } from '@corvel/i18n';
import { useId } from 'react';
import type { LabelEntry } from '#shared/vault';
import { Button, CheckIcon, Verbatim } from '../kit';
import { type LabelColor, tagColor } from './list-model';
import './tags.css';

export interface TagFilterItem {
  id: string;
  label: string;
  color: LabelColor;
}

export function tagFilterItems(tags: readonly LabelEntry[]): TagFilterItem[] {
  return tags.map(({ id, name }) => ({ id, label: name, color: tagColor(id) }));
}

export function TagChips({ tagIds, tags }: { tagIds: readonly string[]; tags: readonly LabelEntry[] }) {
  // Ids without a tag drop out, because flatMap flattens the empty array away: ['a', 'x'] with
  // only tag a known leaves one chip. The order is that of tagIds.
  const known = tagIds.flatMap((id) => tags.find((tag) => tag.id === id) ?? []);
  if (known.length === 0) return <p className="cvl-tags__none">{lookup('assets.quick.no-tags')}</p>;
  return (
    <ul className="cvl-tags">
      {known.map(({ id, name }) => (
        <li key={id} className="cvl-tags__chip" data-color={tagColor(id)}>
          <Verbatim>{name}</Verbatim>
        </li>
      ))}
    </ul>
  );
}

export interface TagFilterProps {
  tags: readonly TagFilterItem[];
  value: readonly string[];
  onChange: (tagIds: string[]) => void;
  showLabel?: boolean;
  disabled?: boolean;
}

export function TagFilter({ tags, value, onChange, showLabel = true, disabled = false }: TagFilterProps) {
  const labelId = useId();
  return (
    <fieldset className="cvl-tags" aria-labelledby={labelId}>
      <span id={labelId} className={showLabel ? 'cvl-tags__label' : 'cvl-visually-hidden'}>
        {lookup('assets.tag.label')}
      </span>
      {tags.map(({ id, label, color }) => {
        // A press sends a new array and leaves value as it was: from ['a', 'b'], pressing b gives
        // ['a'] and pressing c gives ['a', 'b', 'c'].
        const pressed = value.includes(id);
        return (
          <Button
            key={id}
            className="cvl-tags__toggle"
            variant="outline"
            size="sm"
            color={color === 'default' ? 'black' : color}
            aria-pressed={pressed}
            disabled={disabled}
            leftIcon={pressed && <CheckIcon />}
            onClick={() => onChange(pressed ? value.filter((other) => other !== id) : [...value, id])}
          >
            <Verbatim>{label}</Verbatim>
          </Button>
        );
      })}
    </fieldset>
  );
}
