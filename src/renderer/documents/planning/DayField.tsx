import { Calendar } from 'lucide-react';
import { type ComponentProps, type FocusEvent, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { useTranslation } from 'react-i18next';
import { undoOrRedo } from '../../board/keyboard/shortcuts.ts';
import { isPhoneLayout } from '../../ui/useIsPhone.ts';
import { useSaveOnUnmount } from '../../ui/useSaveOnUnmount.ts';
import styles from './DayField.module.css';

interface DayFieldProps extends Omit<ComponentProps<'input'>, 'value' | 'onChange'> {
  /** "2026-03-05" */
  value: string;
  onCommit: (day: string) => void;
}

const KEYS_WITHOUT_TYPING = new Set(['Tab', 'Shift', 'Control', 'Alt', 'Meta']);

/**
 * A date that can be chosen from a calendar or typed. Typed dates are committed on blur, because the year is incomplete
 * before.
 */
export function DayField({ value, onCommit, className, ...rest }: DayFieldProps) {
  const { i18n } = useTranslation();
  const [draft, setDraft] = useState<string | null>(null);
  const finish = (day: string | null) => {
    setDraft(null);
    if (day && day !== value) onCommit(day);
  };
  const field = useRef<HTMLInputElement>(null);
  const finishTyping = () => draft !== null && field.current && finish(validDayOf(field.current));
  useSaveOnUnmount(finishTyping);
  const format = new Intl.DateTimeFormat(i18n.language, { dateStyle: 'medium', timeZone: 'UTC' });
  return (
    <span className={styles.field}>
      <input
        {...rest}
        ref={field}
        className={className}
        type="date"
        min="1970-01-01"
        max="2199-12-31"
        data-typing={draft !== null || undefined}
        // Escape only cancels the typed date. Otherwise, it would also close the dialog around the field.
        data-own-escape={draft !== null || undefined}
        data-unchanged={draft === null || undefined}
        value={draft ?? value}
        onChange={({ currentTarget }) => {
          if (draft === null) finish(currentTarget.value);
          else setDraft(currentTarget.value);
        }}
        // On phones, the icon would be too small.
        onClick={({ currentTarget }) => isPhoneLayout() && currentTarget.showPicker()}
        // Otherwise, only the icon opens the calendar, which would ignore typed digits. Typing begins with the first part of
        // the date, not with the invisible one below the pointer.
        onMouseDown={(event) => {
          if (draft !== null) return;
          event.preventDefault();
          event.currentTarget.blur();
          event.currentTarget.focus();
        }}
        onKeyDown={(event) => {
          event.stopPropagation();
          if (event.key === 'Escape') finish(null);
          else if (undoOrRedo(event)) {
            // The browser has no undo for dates, and would revert the last typing in another field.
            event.preventDefault();
            finish(null);
          } else if (event.key === 'Enter') {
            const day = validDayOf(event.currentTarget);
            // Otherwise, the dialog would close and save the old date.
            if (!day) event.preventDefault();
            finish(day);
          } else if (draft === null && !KEYS_WITHOUT_TYPING.has(event.key)) setDraft(value);
        }}
        onBlur={(event) => commitBeforeFocus(event, finishTyping)}
      />
      {/* The browser formats dates in its own language, so show the text in that of the program instead. */}
      {draft === null && <span aria-hidden>{value && format.format(new Date(value))}</span>}
      {!rest.disabled && (
        // The browser's own icon would be another stop for the Tab key. With the keyboard, Alt+ArrowDown opens the calendar.
        <button
          type="button"
          tabIndex={-1}
          aria-hidden
          onMouseDown={(event) => event.preventDefault()}
          onClick={() => field.current?.showPicker()}
        >
          <Calendar size={12} strokeWidth={1.6} aria-hidden />
        </button>
      )}
    </span>
  );
}

/**
 * A new start date also changes the end date, which is often the next field. The browser can't move the focus to a date
 * field whose value changes at that moment, and the user would type into nothing. So commit first, then focus it here.
 */
function commitBeforeFocus({ relatedTarget: next }: FocusEvent, commit: () => void): void {
  if (!(next instanceof HTMLInputElement) || next.type !== 'date') {
    commit();
    return;
  }
  const { value } = next;
  flushSync(commit);
  if (next.value !== value) next.focus();
}

/** Returns null for a year that is still being typed: "26" is the year 0026. */
function validDayOf({ validity, value }: HTMLInputElement): string | null {
  return validity.valid ? value : null;
}
