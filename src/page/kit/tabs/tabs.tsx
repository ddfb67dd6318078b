/*
 * Draws a strip of tabs whose selection belongs to the caller: a click or a key only calls
 * `onChange`, and the strip shows the change when the new `value` comes back. The buttons register
 * themselves in a map by value, which measuring, scrolling and focusing all read. The selected
 * button's offset and width go into state and place the indicator. They are read before the
 * browser paints when the value or the items change, and again when a watched element changes
 * size.
 */
import {
  type KeyboardEvent,
  type ReactNode,
  useCallback,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { classNames } from '../../lib/class-names';
import { listKeyTarget } from '../layers/list-keys';
import './tabs.css';

export interface TabItem<Value extends string = string> {
  value: Value;
  label: ReactNode;
  /** Shown in a chip, 0 as well. */
  count?: number;
  color?: 'default' | 'primary' | 'secondary' | 'info' | 'success' | 'warning' | 'error';
  /** A solid chip even while the tab isn't selected. */
  filled?: boolean;
}

export interface TabsProps<Value extends string = string> {
  items: readonly TabItem<Value>[];
  value: Value;
  onChange: (value: Value) => void;
  className?: string;
  'aria-label'?: string;
}

export function Tabs<Value extends string>({
  items,
  value,
  onChange,
  className,
  'aria-label': label,
}: TabsProps<Value>) {
  const strip = useRef<HTMLDivElement>(null);
  // Values have to be unique within a strip: they are the keys here and in the drawn list, so of
  // two equal ones only one button could be found.
  const tabs = useRef(new Map<string, HTMLButtonElement>());
  const [line, setLine] = useState<{ left: number; width: number } | null>(null);
  // False when `value` names no item. Then nothing is scrolled to, and the first tab is the one
  // that Tab reaches.
  const present = items.some((item) => item.value === value);

  const measure = useCallback(() => {
    const tab = tabs.current.get(value);
    // Without a button for the value the indicator keeps its last place.
    if (!tab) return;
    const { offsetLeft: left, offsetWidth: width } = tab;
    // Handing back the old object lets React skip a drawing when a new measurement finds the same
    // numbers.
    setLine((last) => (last?.left === left && last.width === width ? last : { left, width }));
  }, [value]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: other items mean other widths
  useLayoutEffect(measure, [measure, items]);

  // For a new selection only: a count that changes must not take back what the user has scrolled meanwhile.
  useLayoutEffect(() => {
    // "nearest" moves nothing for a tab that is already in full view. The second `?.` is for
    // environments without this function, such as jsdom.
    if (present) tabs.current.get(value)?.scrollIntoView?.({ block: 'nearest', inline: 'nearest' });
  }, [value, present]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: other items are other elements to watch
  useEffect(() => {
    if (typeof ResizeObserver === 'undefined' || strip.current === null) return;
    const observer = new ResizeObserver(measure);
    observer.observe(strip.current);
    // A tab can change its width while the strip keeps its own, so watching the strip alone would
    // miss it.
    for (const tab of tabs.current.values()) observer.observe(tab);
    return () => observer.disconnect();
  }, [measure, items]);

  function walk(event: KeyboardEvent) {
    // This is -1 when nothing is selected.
    const current = items.findIndex((item) => item.value === value);
    const target = listKeyTarget(event.key, 'horizontal', current, items.length);
    const item = target === null ? undefined : items[target];
    // A key that leads to no item keeps its usual effect in the browser.
    if (!item) return;
    event.preventDefault();
    onChange(item.value);
    // The focus moves at once, while the button may still have tabIndex -1, which script can focus
    // all the same. Scrolling is left to the effect for a new selection.
    tabs.current.get(item.value)?.focus({ preventScroll: true });
  }

  return (
    <div ref={strip} className={classNames('cvl-tabs', className)}>
      <div className="cvl-tabs__list" role="tablist" aria-label={label} onKeyDown={walk}>
        {items.map((item, index) => {
          const selected = item.value === value;
          return (
            <button
              key={item.value}
              ref={(element) => {
                if (element) tabs.current.set(item.value, element);
                // React calls this in place of the ref with null. The ref is a new function at
                // each drawing, so the entry is taken out and set again each time.
                return () => void tabs.current.delete(item.value);
              }}
              type="button"
              role="tab"
              aria-selected={selected}
              // With nothing selected, the strip is still reached by Tab, at its first tab.
              tabIndex={selected || (!present && index === 0) ? 0 : -1}
              className="cvl-tabs__tab"
              data-selected={selected}
              data-testid={`tab-${item.value}`}
              onClick={() => onChange(item.value)}
            >
              <span className="cvl-tabs__label">{item.label}</span>
              {item.count !== undefined && (
                <span
                  className="cvl-tabs__count"
                  data-color={item.color ?? 'default'}
                  data-variant={selected || item.filled ? 'filled' : 'soft'}
                >
                  {item.count}
                </span>
              )}
            </button>
          );
        })}
      </div>
      {/* Its first place is no move: a new element has nowhere to slide from. */}
      <span
        key={line ? 'placed' : 'unplaced'}
        className="cvl-tabs__indicator"
        aria-hidden="true"
        style={line ? { left: line.left, width: line.width } : { width: 0 }}
      />
    </div>
  );
}
