import { type KeyboardEvent, useRef } from 'react';
import styles from './InlineName.module.css';

export interface InlineNameProps {
  name: string;
  label: string;
  maxLength?: number;
  /** Null when it stays as it was. */
  onDone: (name: string | null) => void;
}

/** A name that is being written in its own place: Enter or leaving it takes it over, Escape does not. */
export function InlineName({ name, label, maxLength = 120, onDone }: InlineNameProps) {
  const isDone = useRef(false);
  const finish = (value: string | null) => {
    if (isDone.current) return;
    isDone.current = true;
    onDone(value?.trim() || null);
  };
  const onKeyDown = (event: KeyboardEvent<HTMLInputElement>) => {
    event.stopPropagation();
    if (event.nativeEvent.isComposing) return;
    if (event.key === 'Enter') finish(event.currentTarget.value);
    if (event.key === 'Escape') finish(null);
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
