/*
 * A select field made of a read-only text input and a popover menu. The open state lives here,
 * while the chosen value belongs to the caller: a choice goes out through `onChange` and shows
 * once the new `value` comes back. The input keeps the combobox role and opens the menu by key;
 * the frame around it toggles the menu by click and serves as the popover's anchor.
 */
import { type KeyboardEvent, type MouseEvent, type ReactNode, useId, useState } from 'react';
import { classNames } from '../../lib/class-names';
import { useKeptFocus } from '../button/use-kept-focus';
import { CheckIcon, ChevronRightIcon } from '../icons';
import { OutlineInput } from '../input/outline-input';
import { Popover } from '../popover/popover';
import { PopoverMenuItem } from '../popover/popover-menu-item';
import './select-field.css';

export interface SelectOption<Value extends string = string> {
  /**
   * Must be unique within the list: it is the React key of the entry and decides which one is
   * marked as selected.
   */
  value: Value;
  label: string;
  /** Steps of indentation, for the folders of a tree. */
  depth?: number;
  icon?: ReactNode;
  disabled?: boolean;
}

export interface SelectFieldProps<Value extends string = string> {
  label: string;
  value: Value;
  options: readonly SelectOption<Value>[];
  /**
   * Also called when the entry already selected is picked again.
   */
  onChange: (value: Value) => void;
  disabled?: boolean;
  error?: boolean;
  helperText?: ReactNode;
  className?: string;
  size?: 'md' | 'sm';
  labelHidden?: boolean;
  containerTestId?: string;
}

export function SelectField<Value extends string>({
  label,
  value,
  options,
  onChange,
  disabled = false,
  error = false,
  helperText,
  className,
  size = 'md',
  labelHidden = false,
  containerTestId,
}: SelectFieldProps<Value>) {
  const [open, setOpen] = useState(false);
  // State rather than a ref, so that the popover is rendered again with its anchor once the
  // element exists.
  const [root, setRoot] = useState<HTMLDivElement | null>(null);
  const input = useKeptFocus<HTMLInputElement>(disabled, undefined);
  const menuId = useId();
  // Undefined when no option has this value; the field is then shown empty.
  const chosen = options.find((option) => option.value === value);
  // For good: what closes the menu must not let it open by itself later on.
  if (disabled && open) setOpen(false);

  /** The whole frame is pressed, not only the text in it. */
  function toggle(event: MouseEvent) {
    // The menu is rendered into the body, but React still bubbles its clicks up to this handler.
    // They have no field frame above them in the DOM, so a click on an entry doesn't toggle the
    // menu again. Clicks on a helper text outside the frame are ignored the same way.
    const inFrame = (event.target as Element).closest('.cvl-input-outline__field') !== null;
    // Closing by a second press works because the popover leaves presses on its anchor alone; if
    // it closed on pointer down, this click would open it again.
    if (inFrame && !disabled) setOpen(!open);
  }

  function openByKey(event: KeyboardEvent) {
    if (event.key !== 'Enter' && event.key !== ' ' && event.key !== 'ArrowDown') return;
    // Keeps Enter from submitting a form around the field, and the other two from scrolling the
    // page.
    event.preventDefault();
    if (!disabled) setOpen(true);
  }

  // Moves the focus to the input right away, since the entry that has it disappears with the menu.
  function choose(option: SelectOption<Value>) {
    setOpen(false);
    onChange(option.value);
    input.current?.focus({ preventScroll: true });
  }

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the keys open the menu from the input
    // biome-ignore lint/a11y/useKeyWithClickEvents: as above
    <div ref={setRoot} className={classNames('cvl-select', className)} data-open={open} onClick={toggle}>
      <OutlineInput
        ref={input}
        className="cvl-select__field"
        label={label}
        size={size}
        labelHidden={labelHidden}
        disabled={disabled}
        error={error}
        helperText={helperText || undefined}
        containerTestId={containerTestId}
        readOnly
        value={chosen?.label ?? ''}
        role="combobox"
        aria-haspopup="menu"
        aria-expanded={open}
        aria-controls={open ? menuId : undefined}
        onKeyDown={openByKey}
        rightIcon={<ChevronRightIcon className="cvl-select__chevron" />}
      />
      <Popover
        open={open}
        anchorEl={root}
        onClose={() => setOpen(false)}
        placement="bottom-start"
        aria-label={label}
        id={menuId}
        className="cvl-select__menu"
      >
        {options.map((option) => {
          // Compared by value, so the mark moves when the caller passes a new `value`, not at the
          // click itself.
          const selected = option.value === value;
          // Each step of depth adds 16 px to a base of 8, so depth 2 gets 40 px. Depth 0 sets no
          // inline padding and leaves it to the stylesheet.
          return (
            <PopoverMenuItem
              key={option.value}
              className="cvl-select__option"
              icon={option.icon}
              disabled={option.disabled}
              aria-disabled={option.disabled || undefined}
              aria-current={selected || undefined}
              data-selected={selected}
              style={option.depth ? { paddingLeft: 8 + 16 * option.depth } : undefined}
              onClick={() => choose(option)}
            >
              <span className="cvl-select__option-label cvl-verbatim">{option.label}</span>
              {selected && <CheckIcon className="cvl-select__check" />}
            </PopoverMenuItem>
          );
        })}
      </Popover>
    </div>
  );
}
