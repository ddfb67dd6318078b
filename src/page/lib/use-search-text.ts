import { type ChangeEvent, type CompositionEvent, useState } from 'react';

/**
 * A search field's text and what to search for. The letters that an input method is still turning into a word are in
 * the text already; searched for, they would empty the list at every word.
 */
export function useSearchText() {
  const [text, setText] = useState('');
  const [query, setQuery] = useState('');
  return {
    query,
    clear() {
      setText('');
      setQuery('');
    },
    /** For the input element. */
    field: {
      value: text,
      onChange({ target, nativeEvent }: ChangeEvent<HTMLInputElement>) {
        setText(target.value);
        if (!(nativeEvent as InputEvent).isComposing) setQuery(target.value);
      },
      onCompositionEnd: ({ currentTarget }: CompositionEvent<HTMLInputElement>) =>
        setQuery(currentTarget.value),
    },
  };
}
