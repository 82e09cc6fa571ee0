/*
 * Shows what happens on one day: first the events, then the tasks that are running. The component
 * keeps no state. The parent passes the day and the id of the unfolded event, and each click goes
 * back to it through a callback, so the month view and this list agree on what is open. An
 * unfolded event also shows its date range, its description and the actions for editing and
 * deleting.
 */
import type { CSSProperties } from 'react';
import { useTranslation } from 'react-i18next';
import type { PlanningCalendarEvent } from '../../../../shared/pages/planning/calendarEvent.ts';
import type { PlanningTask } from '../../../../shared/pages/planning/planningTask.ts';
import { groupIdsOf, lastDayOf, taskDays } from '../../../../shared/pages/planning/taskSchedule.ts';
import { formatDay, formatDayRange, formatEventTimes } from '../dayLabels.ts';
import { EventDetailActions } from '../EntryActions.tsx';
import styles from './DayPanel.module.css';
import { eventDays, eventsOnDay } from './monthEntries.ts';

interface DayPanelProps {
  day: string;
  events: readonly PlanningCalendarEvent[];
  tasks: readonly PlanningTask[];
  /**
   * Holds a single id, so at most one event is unfolded.
   */
  opened: string | null;
  canEdit: boolean;
  language: string;
  /**
   * Also called for the event that is already unfolded. The parent decides whether that closes it.
   */
  onToggle: (eventId: string) => void;
  onEdit: (event: PlanningCalendarEvent) => void;
  onDelete: (event: PlanningCalendarEvent) => void;
  onShowTask: (taskId: string) => void;
}

/** Lists the events and tasks of one day. */
export function DayPanel({ day, events, tasks, opened, canEdit, language, ...actions }: DayPanelProps) {
  const { t } = useTranslation('canvas');
  // Groups are left out below, so that only the tasks themselves are listed.
  const groups = groupIdsOf(tasks);
  const onDay = eventsOnDay(events, day);
  // Both ends are included. Day keys have the form year-month-day, so comparing them as text
  // compares the dates: a task from 2027-01-30 to 2027-02-02 is listed on 2027-02-01.
  const running = tasks.filter((task) => !groups.has(task.id) && taskDays(task).start <= day && day <= lastDayOf(task));
  return (
    <aside className={styles.panel} aria-label={formatDay(day, language)}>
      <h2>{formatDay(day, language)}</h2>
      {onDay.length + running.length === 0 && <p>{t('planning.nothingOnDay')}</p>}
      <ul>
        {onDay.map((event) => (
          <li key={event.id} style={{ '--entry': event.color } as CSSProperties}>
            <button type="button" aria-expanded={opened === event.id} onClick={() => actions.onToggle(event.id)}>
              <i />
              <span>{event.title}</span>
              <small>{formatEventTimes(event, language) || t('planning.allDay')}</small>
            </button>
            {opened === event.id && (
              <div className={styles.detail}>
                <small>{rangeOf(event, language)}</small>
                {event.description && <p>{event.description}</p>}
                <EventDetailActions
                  canEdit={canEdit}
                  busy={false}
                  onDelete={() => actions.onDelete(event)}
                  onEdit={() => actions.onEdit(event)}
                />
              </div>
            )}
          </li>
        ))}
      </ul>
      {running.length > 0 && <h3>{t('planning.tasksOnDay')}</h3>}
      <ul>
        {running.map((task) => (
          <li key={task.id} style={{ '--entry': task.color } as CSSProperties}>
            <button type="button" title={t('planning.showInChart')} onClick={() => actions.onShowTask(task.id)}>
              <i data-milestone={task.type === 'milestone' || undefined} />
              <span>{task.text || t('planning.untitled')}</span>
              <small>{task.assignee}</small>
            </button>
          </li>
        ))}
      </ul>
    </aside>
  );
}

function rangeOf(event: PlanningCalendarEvent, language: string): string {
  // The stored end of an all-day event is the day after its last one. `eventDays` corrects this: a
  // start of 2026-03-05 with an end of 2026-03-08 is shown as 5 to 7 March.
  const { first, last } = eventDays(event);
  return formatDayRange(first, last, language);
}
