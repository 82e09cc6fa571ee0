/*
 * Edits an event in a local copy of its form, which reaches the caller only through `onSave`.
 * Inputs, restored drafts and corrected times all go through `change`, which merges some fields
 * into the latest form. The two dates depend on each other: moving the start keeps the length, and
 * an end before the start moves the whole event. When a time field loses the focus, the end is
 * replaced by the one that would be saved.
 */
import { Input } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { ProjectId } from '../../../../shared/ids.ts';
import type { CalendarEventForm } from '../../../../shared/pages/planning/calendarEvent.ts';
import { addDaysToKey, daysBetween } from '../../../../shared/pages/planning/planningDates.ts';
import { normalizePlanningStatus, PLANNING_STATUSES } from '../../../../shared/pages/planning/planningValues.ts';
import { Checkbox, Form, Select, TextArea, TextField } from '../../../ui/index.ts';
import styles from '../EntryDialog.module.css';
import { ColorChoice, DayInput, EntryDialog } from '../EntryDialog.tsx';
import { useFormDraft } from '../useFormDraft.ts';
import { savedTimes } from './eventEdits.ts';

interface EventDialogProps {
  boardId: ProjectId;
  form: CalendarEventForm;
  isNew: boolean;
  onSave: (form: CalendarEventForm) => void;
  onDelete: () => void;
  onClose: () => void;
}

export function EventDialog({ boardId, form: given, isNew, onSave, onDelete, onClose }: EventDialogProps) {
  const { t } = useTranslation('canvas');
  // `given` is only the initial value. A different form passed later has no effect while the
  // dialog stays mounted.
  const [form, setForm] = useState(given);
  // Builds on the current state instead of the rendered `form`, because a draft can arrive after
  // the user has already typed something.
  const change = (part: Partial<CalendarEventForm>) => setForm((current) => ({ ...current, ...part }));
  // New events on a board share one draft, as they have no lasting id to tell them apart. Existing
  // events each have their own.
  useFormDraft(`${boardId} ${isNew ? 'new event' : given.id}`, form, (changed) => {
    // For a new event, only a title or description that isn't empty is taken from the draft, so an
    // empty one can't overwrite the input.
    const { title, description } = changed;
    // The user may have chosen other days for the new event.
    change(isNew ? { ...(title && { title }), ...(description && { description }) } : changed);
  });
  // From 10:00 to 09:00 on the same day becomes 10:00 to 11:00. This waits until the field is
  // left, because correcting each keystroke would disturb typing. All-day events stay unchanged.
  const showSavedTimes = () => change(savedTimes(form));
  // Without this, the event would get an English title in every language.
  const save = () => onSave({ ...form, title: form.title.trim() || t('planning.untitled') });
  return (
    <EntryDialog
      title={t(isNew ? 'planning.addEvent' : 'planning.editEvent')}
      onSave={save}
      onDelete={isNew ? null : onDelete}
      onClose={onClose}
    >
      <Form onSubmit={save}>
        <TextField
          label={t('planning.name')}
          value={form.title}
          maxLength={200}
          data-autofocus
          onChange={(title) => change({ title })}
        />
        <Checkbox
          label={t('planning.allDay')}
          checked={form.allDay}
          onChange={({ currentTarget }) => change({ allDay: currentTarget.checked })}
        />
        <div className={styles.columns}>
          <DayInput
            label={t('planning.startDate')}
            value={form.startKey}
            // Changing the start also moves the end, so that the event keeps its length.
            onCommit={(startKey) =>
              change({ startKey, endKey: addDaysToKey(startKey, daysBetween(form.startKey, form.endKey)) })
            }
          />
          {!form.allDay && (
            <TimeInput
              label={t('planning.startTime')}
              value={form.startTime}
              onChange={(startTime) => change({ startTime })}
              onBlur={showSavedTimes}
            />
          )}
        </div>
        <div className={styles.columns}>
          <DayInput
            label={t('planning.endDate')}
            value={form.endKey}
            onCommit={(endKey) => {
              // Must be measured before the end changes. For an event from 5 to 7 March, the
              // length is 2, so choosing 20 February as the end moves the start to 18 February. An
              // end on or after the start only changes the length.
              const length = daysBetween(form.startKey, form.endKey);
              // An earlier end moves the whole event.
              const startKey = endKey < form.startKey ? addDaysToKey(endKey, -length) : form.startKey;
              change({ startKey, endKey });
            }}
          />
          {!form.allDay && (
            <TimeInput
              label={t('planning.endTime')}
              value={form.endTime}
              onChange={(endTime) => change({ endTime })}
              onBlur={showSavedTimes}
            />
          )}
        </div>
        <Select
          label={t('planning.status')}
          allowDeselect={false}
          data={PLANNING_STATUSES.map((value) => ({ value, label: t(`planning.statuses.${value}`) }))}
          value={form.status}
          onChange={(status) => change({ status: normalizePlanningStatus(status) })}
        />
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

interface TimeInputProps {
  label: string;
  value: string;
  /**
   * Called only with a complete time, never with an empty one.
   */
  onChange: (time: string) => void;
  onBlur: () => void;
}

/**
 * The browser reports an empty value while a time is incomplete or cleared. That is ignored, so
 * the form always keeps the last complete time.
 */
function TimeInput({ label, value, onChange, onBlur }: TimeInputProps) {
  return (
    <Input.Wrapper label={label}>
      <input
        type="time"
        className={styles.day}
        aria-label={label}
        value={value}
        onChange={({ currentTarget }) => currentTarget.value && onChange(currentTarget.value)}
        onBlur={onBlur}
      />
    </Input.Wrapper>
  );
}
