// @vitest-environment jsdom
import { expect, test } from 'vitest';
import { calendarEventForm } from '../../../../shared/pages/planning/calendarEvent.ts';
import { openTestScreen, typeInto } from '../../../ui/testScreen.ts';
import { EventDialog } from './EventDialog.tsx';

test('keeps the shown end time when the user chooses another end date', async () => {
  const form = { ...calendarEventForm({ start: '2026-03-05' }), allDay: false };
  const { close } = await openTestScreen(
    <EventDialog boardId="board" form={form} isNew onSave={() => {}} onDelete={() => {}} onClose={() => {}} />,
  );
  const field = (name: string) => document.querySelector(`input[aria-label$="${name}"]`) as HTMLInputElement;
  await typeInto(field('startTime'), '22:00');
  expect(field('endTime').value).toBe('23:00');
  await typeInto(field('endDate'), '2026-03-06');
  expect([field('endDate').value, field('endTime').value]).toEqual(['2026-03-06', '23:00']);
  close();
});
