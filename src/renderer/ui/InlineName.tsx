import { type KeyboardEvent, type RefObject, useRef } from 'react';
import styles from './InlineName.module.css';

export interface InlineNameProps {
  name: string;
  label: string;
  maxLength?: number;
  /** Where the keys go on afterwards; without it that is the link that has got the name. */
  returnTo?: RefObject<HTMLElement | null>;
  /** Null when it stays as it was. */
  onDone: (name: string | null) => void;
}

/** A name that is being written in its own place: Enter or leaving it takes it over, Escape does not. */
export function InlineName({ name, label, maxLength = 120, returnTo, onDone }: InlineNameProps) {
  const isDone = useRef(false);
  const finish = (value: string | null) => {
    if (isDone.current) return;
    isDone.current = true;
    onDone(value?.trim() || null);
  };
  const onKeyDown = (event: KeyboardEvent<HTMLInputElement>) => {
    event.stopPropagation();
    if (event.nativeEvent.isComposing || !['Enter', 'Escape'].includes(event.key)) return;
    const field = event.currentTarget;
    // What gets the focus next would take the same key for a press.
    event.preventDefault();
    finish(event.key === 'Enter' ? field.value : null);
    if (returnTo) returnTo.current?.focus();
    else focusWhatWasNamed(field);
  };
  return (
    <input
      className={styles.name}
      defaultValue={name}
      aria-label={label}
      maxLength={maxLength}
      // biome-ignore lint/a11y/noAutofocus: somebody has just asked to write here
      autoFocus
      onFocus={(event) => event.currentTarget.select()}
      onBlur={(event) => finish(event.currentTarget.value)}
      onKeyDown={onKeyDown}
    />
  );
}

/** Once its link is back in the place of the field. */
function focusWhatWasNamed(field: HTMLElement): void {
  const entry = field.closest('li');
  const list = entry?.parentElement;
  if (!list) return;
  const position = [...list.children].indexOf(entry);
  setTimeout(() => list.children[position]?.querySelector('a')?.focus());
}
