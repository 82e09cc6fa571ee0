import { useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import {
  type CalendarEventForm,
  calendarEventForm,
  normalizeCalendarEvent,
} from '../../../../shared/pages/planning/calendarEvent.ts';
import { createQuickTask, type PlanningTask } from '../../../../shared/pages/planning/planningTask.ts';
import * as edits from '../../../../shared/pages/planning/taskEdits.ts';
import { groupIdsOf, lastDayOf, taskDays } from '../../../../shared/pages/planning/taskSchedule.ts';
import { subtreeOf } from '../../../../shared/pages/planning/taskTree.ts';
import { textOf } from '../../../locales/index.ts';
import { Button, dismissToast } from '../../../ui/index.ts';
import { EventDialog } from '../calendar/EventDialog.tsx';
import { deleteEvent, saveEvent } from '../calendar/eventEdits.ts';
import { compareTimes, eventDays } from '../calendar/monthEntries.ts';
import { dueLabel } from '../DueLabel.tsx';
import { formatDayRange, formatEventTimes } from '../dayLabels.ts';
import { DELETED_TOAST, showDeleted } from '../deletedToast.ts';
import { EventDetailActions, TaskDetailActions } from '../EntryActions.tsx';
import { type ItemState, type ItemSummary, summaryOfItem } from '../planningItems.ts';
import { SegmentedChoice } from '../SegmentedChoice.tsx';
import { TaskDialog } from '../TaskDialog.tsx';
import { checkCanEdit, type PlanningEditor } from '../usePlanning.ts';
import { useToday } from '../useToday.ts';
import styles from './MobilePlanningView.module.css';

interface Item extends ItemSummary {
  id: string;
  title: string;
  color: string;
  detail: string;
  /** Empty for tasks and all-day events. */
  times: string;
  state: ItemState;
  edit: () => void;
  remove: () => void;
}

type Editing =
  { kind: 'event'; form: CalendarEventForm; isNew: boolean } | { kind: 'task'; task: PlanningTask; isNew: boolean };

interface MobilePlanningViewProps extends PlanningEditor {
  /** The list and the entry that are open at first. */
  initial: { kind: 'event' | 'task'; id: string | null };
  onUndo: () => void;
}

/** Shows the schedule as lists in windows that are too narrow for a chart. */
export function MobilePlanningView({
  boardId,
  planning,
  canEdit,
  onPlanningChange,
  initial,
  onUndo,
}: MobilePlanningViewProps) {
  const { t, i18n } = useTranslation(['canvas', 'common']);
  const [kind, setKind] = useState(initial.kind);
  const [opened, setOpened] = useState(initial.id);
  const [editing, setEditing] = useState<Editing | null>(null);
  const [saves, setSaves] = useState(0);
  const list = useRef<HTMLUListElement>(null);
  // The list begins with the oldest entries. An entry that was just saved, or that a link refers to, can be far below.
  // biome-ignore lint/correctness/useExhaustiveDependencies: runs once for each list and after each save
  useEffect(() => {
    const find = (selector: string) => list.current?.querySelector(selector);
    (find('[aria-expanded="true"]') ?? find('[data-next]'))?.scrollIntoView({ block: 'center' });
  }, [kind, saves]);
  useEffect(() => () => dismissToast(DELETED_TOAST), []);
  const today = useToday();
  const { ganttTasks, calendarEvents } = planning;
  const groups = groupIdsOf(ganttTasks);
  const tasks = ganttTasks
    .filter(({ id }) => !groups.has(id))
    .map((task): Item => {
      const { id, text, color, assignee, description, status, progress } = task;
      const isDone = status === 'done' || progress === 100;
      return {
        id,
        title: text,
        color,
        detail: [assignee, description].filter(Boolean).join('\n'),
        times: '',
        ...summaryOfItem(taskDays(task).start, lastDayOf(task), { kind: 'task', isDone, today }),
        edit: () => setEditing({ kind: 'task', task, isNew: false }),
        remove: () => removeTask(task),
      };
    });
  const events = calendarEvents.toSorted(compareTimes).map((event): Item => {
    const { first, last } = eventDays(event);
    return {
      id: event.id,
      title: event.title,
      color: event.color,
      detail: event.description,
      times: formatEventTimes(event, i18n.language),
      ...summaryOfItem(first, last, { kind: 'event', isDone: event.status === 'done', today }),
      edit: () => setEditing({ kind: 'event', form: calendarEventForm(event), isNew: false }),
      remove: () => removeEvent(event),
    };
  });
  const items = (kind === 'task' ? tasks : events).toSorted((a, b) => a.startKey.localeCompare(b.startKey));
  const next = items.find(({ state }) => state !== 'over');
  const Actions = kind === 'task' ? TaskDetailActions : EventDetailActions;

  function change(edit: Parameters<typeof onPlanningChange>[0]): boolean {
    // Its button would undo this change instead of the deletion.
    dismissToast(DELETED_TOAST);
    return onPlanningChange(edit);
  }

  function removeTask({ id, text }: PlanningTask): void {
    const subtasks = subtreeOf(ganttTasks, id).length - 1;
    if (change(edits.deleteTask(id))) showDeleted(text || t('planning.untitled'), { subtasks, undo: onUndo });
  }

  function removeEvent({ id, title }: { id: string; title: string }): void {
    if (change(deleteEvent(id))) showDeleted(title || t('planning.untitled'), { undo: onUndo });
  }

  function showSaved(id: string): void {
    setEditing(null);
    setOpened(id);
    setSaves((count) => count + 1);
  }

  function add(): void {
    if (kind === 'task') {
      setEditing({ kind, task: createQuickTask({ text: '', start: new Date(), days: 1 }), isNew: true });
    } else {
      setEditing({ kind, form: { ...calendarEventForm(normalizeCalendarEvent()), title: '' }, isNew: true });
    }
  }

  return (
    <div className={styles.view}>
      <SegmentedChoice
        full
        label={t('planning.view')}
        value={kind}
        options={[
          { value: 'task', label: t('planning.gantt') },
          { value: 'event', label: t('planning.calendar') },
        ]}
        onChange={setKind}
      />
      <ul ref={list}>
        {items.map((item) => (
          <li key={item.id} data-next={item === next || undefined}>
            <button
              type="button"
              aria-expanded={opened === item.id}
              onClick={() => setOpened(opened === item.id ? null : item.id)}
            >
              <i style={{ background: item.color }} />
              <span>
                {item.title || t('planning.untitled')}
                <small>
                  {formatDayRange(item.startKey, item.lastKey, i18n.language)} {item.times}
                </small>
              </span>
              <em>{dueLabel(item, item.state, today, textOf)}</em>
            </button>
            {opened === item.id && (
              <div className={styles.detail}>
                {item.detail && <p>{item.detail}</p>}
                <Actions canEdit={canEdit} onEdit={item.edit} onDelete={item.remove} />
              </div>
            )}
          </li>
        ))}
      </ul>
      {items.length === 0 && <p>{t(kind === 'task' ? 'planning.emptyTasks' : 'planning.emptyEvents')}</p>}
      {canEdit && (
        <Button variant="primary" fullWidth onClick={add}>
          {t(kind === 'task' ? 'planning.addTask' : 'planning.addEvent')}
        </Button>
      )}
      {editing?.kind === 'task' && (
        <TaskDialog
          {...editing}
          boardId={boardId}
          planning={editing.isNew ? { ...planning, ganttTasks: [...ganttTasks, editing.task] } : planning}
          onClose={() => setEditing(null)}
          onSave={(form) => {
            if (!checkCanEdit(canEdit)) return;
            change(editing.isNew ? edits.addEditedTask(form, editing.task) : edits.saveTask(form, editing.task));
            showSaved(editing.task.id);
          }}
          onDelete={() => {
            removeTask(editing.task);
            setEditing(null);
          }}
        />
      )}
      {editing?.kind === 'event' && (
        <EventDialog
          {...editing}
          boardId={boardId}
          onClose={() => setEditing(null)}
          onSave={(form) => {
            if (!checkCanEdit(canEdit)) return;
            change(saveEvent(form, editing.form));
            showSaved(form.id);
          }}
          onDelete={() => {
            removeEvent(editing.form);
            setEditing(null);
          }}
        />
      )}
    </div>
  );
}
