import { type KeyboardEvent, type RefObject, useLayoutEffect, useRef } from 'react';
import styles from './InlineName.module.css';
import { useRenaming } from './renaming.ts';

export interface InlineNameProps {
  name: string;
  label: string;
  maxLength?: number;
  /** Gets the focus afterwards. By default, this is the link or the row of the renamed item. */
  returnTo?: RefObject<HTMLElement | null>;
  /**
   * Receives null if the user canceled or left the field empty. `isEntered` is false if the user left the field without
   * pressing Enter.
   */
  onDone: (name: string | null, isEntered: boolean) => void;
}

/** Renames an item in place. Enter and leaving the field accept the new name, Escape cancels. */
export function InlineName({ name, label, maxLength = 120, returnTo, onDone }: InlineNameProps) {
  const field = useRef<HTMLInputElement>(null);
  const isDone = useRef(false);
  const hasTyped = useRef(false);
  const finish = (value: string | null, isEntered = false) => {
    if (isDone.current) return;
    isDone.current = true;
    onDone(value?.trim() || null, isEntered);
  };
  useRenaming();
  const latestFinish = useRef(finish);
  latestFinish.current = finish;
  // Long lists remove the field when it is scrolled out of sight. React sends no blur event then.
  useLayoutEffect(() => {
    const { current } = field;
    return () => {
      const isTyped = current && current.value !== current.defaultValue;
      latestFinish.current(isTyped ? current.value : null);
    };
  }, []);
  const onKeyDown = (event: KeyboardEvent<HTMLInputElement>) => {
    event.stopPropagation();
    const { currentTarget } = event;
    const isUnchanged = currentTarget.value === currentTarget.defaultValue;
    // The browser has one undo history for all fields. It would revert or repeat the last typing in another one and move
    // the focus there, and the new name would go into that field.
    const isHistory = ['KeyZ', 'KeyY'].includes(event.code) && (event.ctrlKey || event.metaKey);
    const isUndo = event.code === 'KeyZ' && !event.shiftKey;
    if (isHistory && (isUndo ? isUnchanged : !hasTyped.current)) event.preventDefault();
    if (event.nativeEvent.isComposing || !['Enter', 'Escape'].includes(event.key)) return;
    // Otherwise the same key press would also activate the element that gets the focus next.
    event.preventDefault();
    const isEntered = event.key === 'Enter';
    finish(isEntered ? currentTarget.value : null, isEntered);
    if (returnTo) returnTo.current?.focus();
    else focusRenamedItem(currentTarget);
  };
  return (
    <input
      ref={field}
      className={styles.name}
      defaultValue={name}
      aria-label={label}
      maxLength={maxLength}
      data-own-escape
      data-inline-name
      // biome-ignore lint/a11y/noAutofocus: the user has just chosen to rename
      autoFocus
      onFocus={(event) => event.currentTarget.select()}
      onInput={() => {
        hasTyped.current = true;
      }}
      onBlur={(event) => finish(event.currentTarget.value)}
      onKeyDown={onKeyDown}
    />
  );
}

/** Waits until the link or the row has replaced the field. */
function focusRenamedItem(field: HTMLElement): void {
  const entry = field.closest('li');
  const list = entry?.parentElement;
  if (!list) return;
  const position = [...list.children].indexOf(entry);
  setTimeout(() => {
    // In a sorted list, another item can now be at this position. The next key must not rename or delete it.
    const renamed = entry.isConnected ? entry : list.children[position];
    const target = renamed?.querySelector<HTMLElement>('a, [data-entry]');
    // Long lists number their entries and render only the visible ones, so the renamed item has moved out of sight.
    const isOther = !entry.isConnected && /^\d+$/.test(target?.dataset.entry ?? '');
    if (!isOther) target?.focus();
  });
}
