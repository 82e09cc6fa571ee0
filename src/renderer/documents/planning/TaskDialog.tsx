import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { ProjectId } from '../../../shared/ids.ts';
import type { BoardPlanning } from '../../../shared/pages/planning/boardPlanning.ts';
import { addDaysToKey, daysBetween } from '../../../shared/pages/planning/planningDates.ts';
import { type PlanningTask, planningTaskForm } from '../../../shared/pages/planning/planningTask.ts';
import { normalizePlanningStatus, PLANNING_STATUSES } from '../../../shared/pages/planning/planningValues.ts';
import type { TaskEdit } from '../../../shared/pages/planning/taskEdits.ts';
import { groupIdsOf, nextStart, taskDays } from '../../../shared/pages/planning/taskSchedule.ts';
import { subtreeOf } from '../../../shared/pages/planning/taskTree.ts';
import { Checkbox, Form, NumberField, Select, TextArea, TextField } from '../../ui/index.ts';
import styles from './EntryDialog.module.css';
import { ColorChoice, DayInput, EntryDialog } from './EntryDialog.tsx';
import { useFormDraft } from './useFormDraft.ts';

interface TaskDialogProps {
  boardId: ProjectId;
  task: PlanningTask;
  isNew: boolean;
  planning: BoardPlanning;
  onSave: (form: TaskEdit) => void;
  onDelete: () => void;
  onClose: () => void;
}

const MOST_DAYS = 3_650;

export function TaskDialog({ boardId, task, isNew, planning, onSave, onDelete, onClose }: TaskDialogProps) {
  const { t } = useTranslation('canvas');
  const { ganttTasks: tasks } = planning;
  const [form, setForm] = useState<TaskEdit>(() => ({
    ...planningTaskForm(task),
    duration: taskDays(task).days,
    color: task.color,
    progress: task.progress,
    status: normalizePlanningStatus(task.status),
  }));
  const change = (part: Partial<TaskEdit>) => setForm((current) => ({ ...current, ...part }));
  useFormDraft(`${boardId} ${isNew ? 'new task' : task.id}`, form, change);
  const isGroup = groupIdsOf(tasks).has(task.id);
  const nameOf = ({ text }: PlanningTask) => text || t('planning.untitled');
  const own = new Set(subtreeOf(tasks, task.id).map(({ id }) => id));
  const parents = tasks.filter(({ id, type }) => id !== task.id && !own.has(id) && type !== 'milestone');
  const lastDay = addDaysToKey(form.startKey, form.duration - 1);
  /** A proposed start follows the chosen group. */
  const startIn = (parent: string): string => {
    const existing = tasks.filter(({ id }) => id !== task.id);
    const proposed = [taskDays(task).start, nextStart(existing, form.parent)];
    return isNew && proposed.includes(form.startKey) ? nextStart(existing, parent) : form.startKey;
  };
  const save = () => onSave({ ...form, parent: form.milestone ? '0' : form.parent });
  /** A task with 100% counts as done, so a task that the user opens again would be missing in the list of upcoming ones. */
  const progressAfter = (status: string): number => {
    if (status === 'done') return 100;
    if (form.status !== 'done' || form.progress < 100) return form.progress;
    return task.progress < 100 ? task.progress : 0;
  };

  return (
    <EntryDialog
      title={t(isNew ? 'planning.addTask' : 'planning.editTask')}
      onSave={save}
      onDelete={isNew ? null : onDelete}
      onClose={onClose}
    >
      <Form onSubmit={save}>
        <TextField
          label={t('planning.name')}
          value={form.text}
          maxLength={200}
          data-autofocus
          onChange={(text) => change({ text })}
        />
        {!isGroup && (
          <Checkbox
            label={t('planning.milestone')}
            description={t('planning.milestoneHint')}
            checked={form.milestone}
            onChange={({ currentTarget }) => change({ milestone: currentTarget.checked })}
          />
        )}
        {!isGroup && (
          <div className={styles.columns}>
            <DayInput
              label={t('planning.startDate')}
              value={form.startKey}
              onCommit={(startKey) => change({ startKey })}
            />
            {!form.milestone && (
              <>
                <DayInput
                  label={t('planning.endDate')}
                  value={lastDay}
                  onCommit={(day) => {
                    const days = daysBetween(form.startKey, day) + 1;
                    // An earlier end moves the whole task, as in other calendars.
                    if (days < 1) change({ startKey: addDaysToKey(day, 1 - form.duration) });
                    else change({ duration: Math.min(MOST_DAYS, days) });
                  }}
                />
                <NumberField
                  label={t('planning.duration')}
                  min={1}
                  max={MOST_DAYS}
                  allowDecimal={false}
                  value={form.duration}
                  onChange={(days) => Number(days) >= 1 && change({ duration: Math.min(MOST_DAYS, Number(days)) })}
                />
              </>
            )}
          </div>
        )}
        <div className={styles.columns}>
          <TextField
            label={t('planning.assigneeName')}
            value={form.assignee}
            maxLength={80}
            onChange={(assignee) => change({ assignee })}
          />
          <Select
            label={t('planning.status')}
            allowDeselect={false}
            data={PLANNING_STATUSES.map((value) => ({ value, label: t(`planning.statuses.${value}`) }))}
            value={form.status}
            onChange={(status) => status && change({ status, progress: progressAfter(status) })}
          />
          {!isGroup && !form.milestone && (
            <NumberField
              label={t('planning.progress')}
              min={0}
              max={100}
              step={10}
              suffix="%"
              value={form.progress}
              onChange={(progress) => change({ progress: Number(progress) || 0 })}
            />
          )}
        </div>
        {!form.milestone && (
          <Select
            label={t('planning.parent')}
            allowDeselect={false}
            searchable={parents.length > 8}
            data={[
              { value: '0', label: t('planning.noParent') },
              ...parents.map((parent) => ({ value: parent.id, label: nameOf(parent) })),
            ]}
            value={parents.some(({ id }) => id === form.parent) ? form.parent : '0'}
            onChange={(parent) => parent && change({ parent, startKey: startIn(parent) })}
          />
        )}
        <ColorChoice value={form.color} onChange={(color) => change({ color })} />
        <TextArea
          label={t('planning.description')}
          value={form.description}
          maxLength={4_000}
          onChange={(description) => change({ description })}
        />
        <button type="submit" hidden />
      </Form>
    </EntryDialog>
  );
}
