import { type ComponentProps, useRef, useState } from 'react';

interface DayFieldProps extends Omit<ComponentProps<'input'>, 'value' | 'onChange'> {
  /** "2026-03-05" */
  value: string;
  onCommit: (day: string) => void;
}

/** A day, chosen from a calendar or typed. Typed days count when the field is left, not while the year is half written. */
export function DayField({ value, onCommit, ...rest }: DayFieldProps) {
  const [draft, setDraft] = useState<string | null>(null);
  const isTyping = useRef(false);
  const finish = (day: string | null) => {
    setDraft(null);
    isTyping.current = false;
    if (day && day !== value) onCommit(day);
  };
  return (
    <input
      {...rest}
      type="date"
      min="1970-01-01"
      max="2199-12-31"
      value={draft ?? value}
      onChange={({ currentTarget }) => {
        if (isTyping.current) setDraft(currentTarget.value);
        else finish(currentTarget.value);
      }}
      onClick={({ currentTarget }) => {
        if (!currentTarget.readOnly) currentTarget.showPicker();
      }}
      onKeyDown={(event) => {
        event.stopPropagation();
        if (event.key === 'Escape') finish(null);
        else if (event.key === 'Enter') finish(event.currentTarget.value);
        else if (event.key !== 'Tab') isTyping.current = true;
      }}
      onBlur={({ currentTarget }) =>
        isTyping.current && finish(currentTarget.validity.valid ? currentTarget.value : null)
      }
    />
  );
}
