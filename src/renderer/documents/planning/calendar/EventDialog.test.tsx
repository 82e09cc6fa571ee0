// @vitest-environment jsdom
import { act } from 'react';
import { expect, test, vi } from 'vitest';
import { calendarEventForm } from '../../../../shared/pages/planning/calendarEvent.ts';
import { openTestScreen, typeInto } from '../../../ui/testScreen.ts';
import { EventDialog } from './EventDialog.tsx';

/**
 * What the mocked store returns as the saved draft. It is read only when `read` is called, so a
 * test can set it before it opens the dialog.
 */
let draft: object | null = null;
vi.mock('../../../platform/drafts/drafts.ts', () => ({
  createDrafts: () => ({
    of: () => ({ read: async () => draft, write: async () => true, remove: async () => {} }),
    isHeld: async () => false,
    hold: () => () => {},
  }),
}));

/**
 * Compares only the end of the label, so a prefix before the name doesn't matter.
 */
const field = (name: string) => document.querySelector(`input[aria-label$="${name}"]`) as HTMLInputElement;
/**
 * The date is checked and typed in the input that directly follows the labelled one.
 */
const calendarOf = (name: string) => field(name).nextElementSibling as HTMLInputElement;

test('shows the end that will be saved if the event would end before its start', async () => {
  const form = { ...calendarEventForm({ start: '2026-03-05' }), allDay: false };
  const { close } = await openTestScreen(
    <EventDialog boardId="board" form={form} isNew onSave={() => {}} onDelete={() => {}} onClose={() => {}} />,
  );
  // The end is an hour before the start on the same day. Leaving the field replaces it with 11:00,
  // one hour after the start. React listens to `focusout` for `onBlur`, so the test dispatches
  // that event.
  await typeInto(field('startTime'), '10:00');
  await typeInto(field('endTime'), '09:00');
  act(() => void field('endTime').dispatchEvent(new FocusEvent('focusout', { bubbles: true })));
  expect([calendarOf('endDate').value, field('endTime').value]).toEqual(['2026-03-05', '11:00']);
  // An end date before the start moves the whole event.
  await typeInto(calendarOf('endDate'), '2026-02-20');
  // The event is on a single day, so its start moves to the same day as the new end.
  expect([calendarOf('startDate').value, calendarOf('endDate').value]).toEqual(['2026-02-20', '2026-02-20']);
  close();
});

test('restores the times of an existing event that was not saved before the program was closed', async () => {
  draft = { startTime: '14:00', endTime: '16:00' };
  const form = { ...calendarEventForm({ start: '2026-03-05' }), allDay: false };
  const { close } = await openTestScreen(
    <EventDialog boardId="board" form={form} isNew={false} onSave={() => {}} onDelete={() => {}} onClose={() => {}} />,
  );
  // The draft is read asynchronously, so the times appear only some time after the dialog has
  // opened.
  await vi.waitFor(() => expect([field('startTime').value, field('endTime').value]).toEqual(['14:00', '16:00']));
  close();
});
