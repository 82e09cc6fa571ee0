/** A month with events and milestones, and the selected day beside it. */
import { useElementSize } from '@mantine/hooks';
import { ChevronLeft, ChevronRight } from 'lucide-react';
import { type CSSProperties, useEffect, useMemo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import {
  type CalendarEventForm,
  calendarEventForm,
  normalizeCalendarEvent,
  type PlanningCalendarEvent,
} from '../../../../shared/pages/planning/calendarEvent.ts';
import { isWeekend } from '../../../../shared/pages/planning/planningDates.ts';
import { buildMonthGrid } from '../../../../shared/pages/planning/planningRanges.ts';
import { dateKeyOf } from '../../../../shared/records/dateKeys.ts';
import { Button, IconButton } from '../../../ui/index.ts';
import { showDeleted } from '../deletedToast.ts';
import { checkCanEdit } from '../usePlanning.ts';
import { useToday } from '../useToday.ts';
import type { CalendarPageProps } from './CalendarPage.tsx';
import styles from './CalendarPanel.module.css';
import { DayPanel } from './DayPanel.tsx';
import { EventDialog } from './EventDialog.tsx';
import { deleteEvent, saveEvent } from './eventEdits.ts';
import { calendarEntries, eventDays, type WeekSegment, weekSegments } from './monthEntries.ts';
import { useCalendarDrag } from './useCalendarDrag.ts';

interface CalendarPanelProps extends CalendarPageProps {
  language: string;
  /** Shows the selected day beside the month. */
  dayPanel?: boolean;
}

/**
 * `LANE`, `DAY_HEAD` and `MORE_LINE` are pixels. They set both how many lanes fit into a week and
 * where `Entry` is placed: lane 2 starts at 28 + 2 * 22 = 72.
 */
const LANE = 22;
const DAY_HEAD = 28;
/** The height of the "+2" label below the entries. */
const MORE_LINE = 16;

/**
 * The visible month and the chosen day are separate states, because a day at the edge of the grid
 * can be chosen without turning the page. `opened` is the id of the event that is unfolded in the
 * day panel and highlighted in the month. Changes to the plan go through `onPlanningChange` as
 * functions of the current plan.
 */
export function CalendarPanel({
  boardId,
  planning,
  canEdit,
  onPlanningChange,
  bar,
  openIntent,
  onOpenIntentDone,
  onShowTask,
  language,
  dayPanel = false,
}: CalendarPanelProps) {
  const { t } = useTranslation('canvas');
  const todayKey = useToday();
  // The month is the start of a day key: '2027-01-20' gives '2027-01'.
  const [month, setMonth] = useState(todayKey.slice(0, 7));
  const [day, setDay] = useState(todayKey);
  const [lastToday, setLastToday] = useState(todayKey);
  const [opened, setOpened] = useState<string | null>(null);
  // The form stays as it was when the dialog opened, since the dialog edits its own copy. `save`
  // needs it to find out which fields have changed.
  const [editing, setEditing] = useState<{ form: CalendarEventForm; isNew: boolean } | null>(null);
  const { ref, height } = useElementSize();
  const { ganttTasks: tasks, calendarEvents: events } = planning;

  // If the calendar stays open overnight, "Add event" would otherwise create the next event on the day before.
  if (lastToday !== todayKey) {
    // React renders again at once when state is set during rendering. Without this line, the
    // condition would stay true and the rendering would never end.
    setLastToday(todayKey);
    // A day that the user has chosen stays. Only a selection that was still on the old today
    // follows, for example from 2027-01-31 to 2027-02-01.
    if (day === lastToday) {
      setDay(todayKey);
      // The user may be looking at another month.
      if (month === lastToday.slice(0, 7)) setMonth(todayKey.slice(0, 7));
    }
  }

  // Sets both states, so that the chosen day is always in the visible month afterwards.
  const showDay = (key: string) => {
    setDay(key);
    setMonth(key.slice(0, 7));
  };
  // Goes to the first day of the event by default. Clicking a part in a later week can therefore
  // turn back to the month in which the event starts.
  const showEvent = (event: PlanningCalendarEvent, key = eventDays(event).first) => {
    showDay(key);
    setOpened(event.id);
  };
  // Only opens the dialog; the plan doesn't change until the user saves. `last` is included, so
  // dragging from 3 to 5 February gives a form with exactly these two dates. The title is emptied
  // so that the name field starts blank.
  const addEvent = (first: string, last = first) => {
    const event = normalizeCalendarEvent({ start: first });
    const form = { ...calendarEventForm(event), title: '', startKey: first, endKey: last };
    setEditing({ form, isNew: true });
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: runs once for each new intent
  useEffect(() => {
    // An intent whose event doesn't exist shows nothing, but is still reported as done. If the
    // effect also ran when `events` changes, an intent that is still set would pull the user back
    // to its event after each edit.
    const event = events.find(({ id }) => id === openIntent);
    if (event) showEvent(event);
    if (openIntent) onOpenIntentDone?.();
  }, [openIntent]);

  const drag = useCalendarDrag({
    events,
    // Merges the moved event into the current plan, so other events keep changes made during the
    // drag. If the event has been deleted meanwhile, no id matches and it isn't added again.
    onMove: (moved) =>
      onPlanningChange((plan) => ({
        ...plan,
        calendarEvents: plan.calendarEvents.map((event) => (event.id === moved.id ? { ...event, ...moved } : event)),
      })),
    // A single day is only selected; a range also opens the dialog for a new event. `setDay` is
    // used instead of `showDay`, so the month doesn't turn under the pointer.
    onChoose: (first, last) => {
      setDay(last);
      setOpened(null);
      if (canEdit && first !== last) addEvent(first, last);
    },
  });
  // Uses the events as the drag shows them, whereas the day panel and the dialog get the stored
  // `events`.
  const entries = useMemo(
    () => calendarEntries(drag.shownEvents, tasks, language),
    [drag.shownEvents, tasks, language],
  );
  // '2027-02' gives 2027 and 2. Months count from 0 in `Date` and in `buildMonthGrid`, hence the
  // `- 1` wherever `monthNumber` is used.
  const [year = 0, monthNumber = 1] = month.split('-').map(Number);
  const cells = buildMonthGrid(year, monthNumber - 1);
  // Cuts the grid into rows of seven, so 35 cells become 5 weeks. This needs a grid of whole
  // weeks.
  const weeks = Array.from({ length: cells.length / 7 }, (_, week) => cells.slice(week * 7, week * 7 + 7));
  // With a height of 600 and 5 weeks, each week has 120 pixels. 120 - 28 - 16 = 76 leaves room for
  // 3 lanes of 22. Before the element is measured, the height is 0 and the minimum of one lane
  // applies.
  const lanes = Math.max(1, Math.floor((height / weeks.length - DAY_HEAD - MORE_LINE) / LANE));
  const turn = (months: number) => {
    // `Date` carries months over into the next or previous year: from December 2027, one month on
    // is month 12 of 2027, which is January 2028.
    const firstDay = dateKeyOf(new Date(year, monthNumber - 1 + months, 1));
    // Otherwise, "Add event" would use a day that isn't visible.
    showDay(firstDay.slice(0, 7) === todayKey.slice(0, 7) ? todayKey : firstDay);
    setOpened(null);
  };
  const titled = new Intl.DateTimeFormat(language, { year: 'numeric', month: 'long' });
  // A key such as '2027-02-01' is parsed as midnight UTC. Formatted in local time, it would be the
  // day before anywhere west of UTC. The title of the month is made from a local date and so needs
  // no time zone.
  const weekday = new Intl.DateTimeFormat(language, { weekday: 'short', timeZone: 'UTC' });

  // `before` is the form with which the dialog was opened. `saveEvent` compares both and writes
  // only what the user has changed. Without permission to edit, the dialog stays open and keeps
  // the input. Otherwise, the calendar goes to the start of the event and unfolds it.
  function save(form: CalendarEventForm, before: CalendarEventForm): void {
    if (!checkCanEdit(canEdit)) return;
    onPlanningChange(saveEvent(form, before));
    setEditing(null);
    showDay(form.startKey);
    setOpened(form.id);
  }

  // Used by the dialog and the day panel. The message appears only if `onPlanningChange` reports
  // success.
  function remove(event: PlanningCalendarEvent): void {
    setEditing(null);
    if (onPlanningChange(deleteEvent(event.id))) showDeleted(event.title);
  }

  return (
    <>
      {bar(
        <>
          <IconButton size="sm" icon={ChevronLeft} label={t('planning.previousMonth')} onClick={() => turn(-1)} />
          <h2 className={styles.month} aria-live="polite">
            {titled.format(new Date(year, monthNumber - 1, 1))}
          </h2>
          <IconButton size="sm" icon={ChevronRight} label={t('planning.nextMonth')} onClick={() => turn(1)} />
          <Button size="sm" onClick={() => showDay(todayKey)}>
            {t('planning.today')}
          </Button>
          {canEdit && (
            <Button size="sm" variant="primary" onClick={() => addEvent(day)}>
              {t('planning.addEvent')}
            </Button>
          )}
        </>,
      )}
      <div className={styles.panel}>
        <div className={styles.calendar}>
          <div className={styles.weekdays} aria-hidden>
            {weeks[0]?.map(({ key }) => (
              <span key={key}>{weekday.format(new Date(key))}</span>
            ))}
          </div>
          <div
            ref={ref}
            className={styles.weeks}
            onPointerMove={drag.move}
            onPointerUp={drag.end}
            onPointerCancel={drag.end}
          >
            {weeks.map((week) => {
              // Lanes are assigned for each week on its own, so an event that spans two weeks can
              // be in a different lane in each. An entry that covers several days takes up its
              // lane on all of them.
              const segments = weekSegments(entries, week[0]?.key ?? '');
              return (
                <div key={week[0]?.key} className={styles.week}>
                  {week.map(({ key, day: number, inMonth, today }, column) => {
                    // Counts the entries of this day that have no visible lane. Lanes count from
                    // 0: if 3 fit, an entry in lane 3 with column 2 and span 2 is counted on
                    // columns 2 and 3.
                    const hidden = segments.filter(
                      ({ lane, column: from, span }) => lane >= lanes && column >= from && column < from + span,
                    ).length;
                    return (
                      // biome-ignore lint/a11y/noStaticElementInteractions: the number in it is a button
                      <div
                        key={key}
                        className={styles.day}
                        data-day={key}
                        data-outside={!inMonth || undefined}
                        data-off={isWeekend(key) || undefined}
                        data-red={column === 0 || undefined}
                        data-chosen={drag.isChosen(key) || key === day || undefined}
                        onPointerDown={(event) => drag.begin(event, key, null)}
                        onDoubleClick={() => canEdit && addEvent(key)}
                      >
                        <span>
                          <button
                            type="button"
                            aria-current={today ? 'date' : undefined}
                            onClick={() => {
                              // Also selects the day when the button is pressed with the keyboard,
                              // which triggers no pointer events. The month stays, even for a day
                              // outside it.
                              setDay(key);
                              setOpened(null);
                            }}
                          >
                            {number}
                          </button>
                        </span>
                        {hidden > 0 && <em>{t('planning.more', { count: hidden })}</em>}
                      </div>
                    );
                  })}
                  {segments
                    .filter(({ lane }) => lane < lanes)
                    .map((segment) => (
                      <Entry
                        key={segment.entry.id}
                        segment={segment}
                        isOpen={opened === segment.entry.id}
                        begin={(event, mode) =>
                          canEdit && segment.entry.editable && drag.begin(event, null, { id: segment.entry.id, mode })
                        }
                        onOpen={() => {
                          // Milestones have prefixed ids that don't occur in `events`. For them,
                          // only the day is shown, and the task can be opened from the day panel.
                          const event = events.find(({ id }) => id === segment.entry.id);
                          if (event) showEvent(event);
                          else showDay(segment.entry.first);
                        }}
                        canResize={canEdit && segment.entry.editable && !segment.entry.time && segment.endsHere}
                      />
                    ))}
                </div>
              );
            })}
          </div>
        </div>
        {dayPanel && (
          <DayPanel
            day={day}
            events={events}
            tasks={tasks}
            opened={opened}
            canEdit={canEdit}
            language={language}
            onToggle={(id) => setOpened(opened === id ? null : id)}
            onEdit={(event) => setEditing({ form: calendarEventForm(event), isNew: false })}
            onDelete={remove}
            onShowTask={onShowTask}
          />
        )}
      </div>
      {editing && (
        <EventDialog
          {...editing}
          boardId={boardId}
          onSave={(form) => save(form, editing.form)}
          onDelete={() => {
            // The dialog has only a form, but `remove` needs the stored event for its id and
            // title.
            const event = events.find(({ id }) => id === editing.form.id);
            if (event) remove(event);
          }}
          onClose={() => setEditing(null)}
        />
      )}
    </>
  );
}

/**
 * `canResize` is true only for editable all-day events, and only in the week in which they end,
 * because the handle changes the last day.
 */
interface EntryProps {
  segment: WeekSegment;
  isOpen: boolean;
  canResize: boolean;
  /**
   * 'move' comes from the entry itself and 'end' from the handle at its end.
   */
  begin: (event: React.PointerEvent<HTMLElement>, mode: 'move' | 'end') => void;
  onOpen: () => void;
}

function Entry({ segment, isOpen, canResize, begin, onOpen }: EntryProps) {
  // Column and span become sevenths of the width of the week: column 2 with span 3 starts at 2/7
  // and is 3/7 wide, less a few pixels as a gap. `startsHere` and `endsHere` mark parts that
  // continue in another week.
  const { entry, column, span, lane, startsHere, endsHere } = segment;
  const { title, time, color, editable } = entry;
  return (
    <button
      type="button"
      className={`${styles.entry}${editable ? '' : ' board-planning-event--milestone'}`}
      data-entry={entry.id}
      data-timed={time !== '' || undefined}
      data-milestone={!editable || undefined}
      data-before={!startsHere || undefined}
      data-after={!endsHere || undefined}
      data-open={isOpen || undefined}
      style={
        {
          left: `calc(${column} * 100% / 7 + 2px)`,
          width: `calc(${span} * 100% / 7 - 5px)`,
          top: DAY_HEAD + lane * LANE,
          '--entry': color,
        } as CSSProperties
      }
      title={[time, title].filter(Boolean).join(' ')}
      onPointerDown={(event) => begin(event, 'move')}
      onClick={onOpen}
    >
      {time && <small>{time}</small>}
      <span>{title}</span>
      {canResize && <i onPointerDown={(event) => begin(event, 'end')} />}
    </button>
  );
}
