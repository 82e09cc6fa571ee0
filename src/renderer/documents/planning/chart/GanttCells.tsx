/** The cells of the Gantt grid that are edited in place. */
import { type ComponentProps, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { PlanningTask } from '../../../../shared/pages/planning/planningTask.ts';
import { taskDays } from '../../../../shared/pages/planning/taskSchedule.ts';
import { addToast } from '../../../ui/index.ts';
import { useSaveOnUnmount } from '../../../ui/useSaveOnUnmount.ts';
import { DayField } from '../DayField.tsx';
import { useSelectedValue } from '../useSelectedValue.ts';
import { useGanttPage } from './ganttPageContext.ts';

/**
 * Trims both the shown and the committed name, so a name of spaces counts as empty and shows the
 * placeholder. Without a page context, the field is disabled.
 */
export function GanttAssigneeCell({ task }: { task: PlanningTask }) {
  const { t } = useTranslation('canvas');
  const page = useGanttPage();
  const assignee = task.assignee.trim();
  return (
    <CellField
      className={`board-planning-gantt-assignee${assignee ? '' : ' board-planning-gantt-cell--empty'}`}
      aria-label={t('planning.ganttColumns.assignee')}
      title={assignee || undefined}
      placeholder="—"
      maxLength={80}
      value={assignee}
      disabled={!page}
      onCommit={(value) => page?.editTask(task.id, { assignee: value.trim() })}
    />
  );
}

/**
 * A group is disabled here, as in the duration cell, so its dates can't be typed in.
 */
export function GanttStartDateCell({ task }: { task: PlanningTask }) {
  const { t } = useTranslation('canvas');
  const page = useGanttPage();
  return (
    <DayField
      aria-label={t('planning.startDate')}
      value={taskDays(task).start}
      disabled={!page || page.groupIds.has(task.id)}
      onCommit={(start) => page?.moveTask(task.id, { start })}
    />
  );
}

export function GanttDurationCell({ task }: { task: PlanningTask }) {
  const { t } = useTranslation('canvas');
  const page = useGanttPage();
  return (
    <CellField
      inputMode="numeric"
      aria-label={t('planning.duration')}
      value={String(taskDays(task).days)}
      disabled={!page || page.groupIds.has(task.id) || task.type === 'milestone'}
      onCommit={(value) => {
        // Accepts 1 to 9999 without a leading zero, so "0", "007", "1.5" and an empty field are
        // refused. Spaces around the number are fine, as `Number` ignores them too. After a
        // refusal, the field shows the saved duration again, because the draft is already gone.
        if (/^[1-9]\d{0,3}$/.test(value.trim())) page?.moveTask(task.id, { days: Number(value) });
        else addToast({ type: 'warning', message: t('planning.refusedDuration'), replaceKey: 'duration-field' });
      }}
    />
  );
}

/**
 * The field manages the text itself, so callers can't pass `onChange` and get finished values
 * through `onCommit` instead.
 */
interface CellFieldProps extends Omit<ComponentProps<'input'>, 'value' | 'onChange'> {
  value: string;
  onCommit: (value: string) => void;
}

/**
 * Shows changes of other users, except while the user is typing. Keeps the focus after Enter. Otherwise, Delete would then remove
 * the task.
 */
function CellField({ value, onCommit, ...rest }: CellFieldProps) {
  // Null means that nothing was typed. An empty string is a real draft, which is why the input
  // uses `??` and can be cleared.
  const [draft, setDraft] = useState<string | null>(null);
  const field = useSelectedValue(draft !== null, value);
  const hadFocus = useRef(false);
  // Does nothing without a real change, so moving through the cells with Tab creates no edits.
  const save = () => draft !== null && draft !== value && onCommit(draft);
  // `save` still sees the typed text after `setDraft(null)`, because `draft` belongs to this
  // render. The blur after Enter then finds no draft and doesn't commit twice.
  const finish = () => {
    setDraft(null);
    save();
  };
  useSaveOnUnmount(save);
  return (
    <input
      {...rest}
      ref={field}
      data-entry
      data-unchanged={draft === null || draft === value || undefined}
      value={draft ?? value}
      // Not on focus: after a menu, the user continues where the caret was.
      onPointerDown={({ currentTarget }) => {
        // Has to be read on pointerdown, before the browser moves the focus. By the time of the
        // click, the field is focused in either case. The first click selects the whole text, a
        // later one places the caret.
        hadFocus.current = document.activeElement === currentTarget;
      }}
      onClick={({ currentTarget }) => !hadFocus.current && currentTarget.select()}
      onChange={({ currentTarget }) => setDraft(currentTarget.value)}
      onBlur={finish}
      onKeyDown={(event) => {
        event.stopPropagation();
        // While an input method is composing, Enter and Escape belong to the composition and must
        // not end the edit.
        if (event.nativeEvent.isComposing) return;
        if (event.key === 'Enter') finish();
        // With the draft dropped, the later blur has nothing to save.
        if (event.key === 'Escape') setDraft(null);
      }}
    />
  );
}
