import { Calendar } from 'lucide-react';
import { type ComponentProps, useRef, useState } from 'react';
import { addDaysToKey } from '../../../shared/pages/planning/planningDates.ts';
import { dateKeyOf } from '../../../shared/records/dateKeys.ts';
import { textOf } from '../../locales/index.ts';
import { addToast } from '../../ui/index.ts';
import { useIsPhone } from '../../ui/useIsPhone.ts';
import { useSaveOnUnmount } from '../../ui/useSaveOnUnmount.ts';
import { FIRST_DAY, LAST_DAY, readDate, showDate } from '../dateText.ts';
import styles from './DayField.module.css';
import { useSelectedValue } from './useSelectedValue.ts';

/** A task can be moved to a day that is so many days ago without typing the year. */
const DAYS_AGO = 31;

interface DayFieldProps extends Omit<ComponentProps<'input'>, 'value' | 'onChange'> {
  /** "2026-03-05" */
  value: string;
  onCommit: (day: string) => void;
}

/**
 * A date that can be typed or chosen from the browser's calendar. The browser's own date field isn't shown: it ignores the
 * slash of "1/6", and makes a day in December of it.
 */
export function DayField({ value, onCommit, className, ...rest }: DayFieldProps) {
  const isPhone = useIsPhone();
  const [draft, setDraft] = useState<string | null>(null);
  const shown = showDate(value);
  const isTyping = draft !== null;
  const isChanged = isTyping && draft !== shown;
  const field = useSelectedValue(isTyping, shown);
  const calendar = useRef<HTMLInputElement>(null);
  const commit = (day: string | null) => {
    setDraft(null);
    if (day && day !== value) onCommit(day);
  };
  /** Returns false if the typed text is no date. */
  const finishTyping = (): boolean => {
    if (!isTyping) return true;
    const today = dateKeyOf(new Date());
    const [newYear, monthAgo] = [`${today.slice(0, 4)}-01-01`, addDaysToKey(today, -DAYS_AGO)];
    // For a planned day, "12/28" typed in January may be the end of this year.
    const next = readDate(draft, value > today && monthAgo < newYear ? newYear : monthAgo, 0);
    // Without a year, accept only a day that is also near the shown one. Otherwise, the task could move to the wrong year, where
    // nobody sees it.
    const day = next === readDate(draft, value) ? next : null;
    const message = textOf('common:fields.refusedDate', { label: rest['aria-label'] });
    if (!day) addToast({ type: 'warning', message, replaceKey: 'day-field' });
    commit(day);
    return day !== null;
  };
  useSaveOnUnmount(finishTyping);
  return (
    <span className={styles.field}>
      <input
        {...rest}
        ref={field}
        className={className}
        // Escape only cancels the typed date. Otherwise, it would also close the dialog around the field.
        data-own-escape={isChanged || undefined}
        data-unchanged={!isChanged || undefined}
        value={draft ?? shown}
        onFocus={({ currentTarget }) => currentTarget.select()}
        onChange={({ currentTarget }) => setDraft(currentTarget.value)}
        // On phones, the icon would be too small, and the keyboard would cover the calendar.
        inputMode={isPhone ? 'none' : undefined}
        onClick={() => isPhone && calendar.current?.showPicker()}
        onKeyDown={(event) => {
          event.stopPropagation();
          if (event.nativeEvent.isComposing) return;
          if (event.key === 'Escape') setDraft(null);
          else if (event.key === 'ArrowDown') calendar.current?.showPicker();
          // Otherwise, the dialog would close and save the old date.
          else if (event.key === 'Enter' && !finishTyping()) event.preventDefault();
        }}
        onBlur={finishTyping}
      />
      <input
        ref={calendar}
        type="date"
        tabIndex={-1}
        aria-hidden
        min={FIRST_DAY}
        max={LAST_DAY}
        value={value}
        onChange={({ currentTarget }) => commit(currentTarget.value)}
      />
      {!rest.disabled && (
        // With the keyboard, ArrowDown opens the calendar.
        <button
          type="button"
          tabIndex={-1}
          aria-hidden
          onMouseDown={(event) => event.preventDefault()}
          onClick={() => calendar.current?.showPicker()}
        >
          <Calendar size={12} strokeWidth={1.6} aria-hidden />
        </button>
      )}
    </span>
  );
}
