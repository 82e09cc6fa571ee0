// @vitest-environment jsdom
import { act } from 'react';
import { expect, test, vi } from 'vitest';
import { normalizeBoardPlanning } from '../../../shared/pages/planning/boardPlanning.ts';
import { createQuickTask } from '../../../shared/pages/planning/planningTask.ts';
import { windowClose } from '../../platform/closing/index.ts';
import { openTestScreen, typeInto } from '../../ui/testScreen.ts';
import { TaskDialog } from './TaskDialog.tsx';

const drafts = new Map<string, unknown>();
const held = new Set<string>();
vi.mock('../../platform/drafts/drafts.ts', () => ({
  createDrafts: () => ({
    of: (id: string) => ({
      read: async () => drafts.get(id),
      write: async (content: unknown) => drafts.set(id, content),
      remove: async () => drafts.delete(id),
    }),
    isHeld: async (id: string) => held.has(id),
    hold: (id: string) => held.add(id) && (() => held.delete(id)),
  }),
}));

test('restores a new task that was not saved before the program was closed or the page was left', async () => {
  const open = () => {
    const task = createQuickTask({ text: '', start: new Date('2026-03-02T12:00'), days: 3 });
    const planning = normalizeBoardPlanning({ ganttTasks: [task] });
    const nothing = () => {};
    return openTestScreen(
      <TaskDialog
        boardId="board"
        task={task}
        isNew
        planning={planning}
        onSave={nothing}
        onDelete={nothing}
        onClose={nothing}
      />,
    );
  };
  const name = () => document.querySelector<HTMLInputElement>('input[data-autofocus]');
  const first = await open();
  await typeInto(name() as HTMLInputElement, 'Tiles');
  await windowClose.flush();
  const saved = new Map(drafts);
  first.close();
  await vi.waitFor(() => expect(drafts.size).toBe(0));

  for (const [id, content] of saved) drafts.set(id, content);
  const second = await open();
  await vi.waitFor(() => expect(name()?.value).toBe('Tiles'));
  await typeInto(name() as HTMLInputElement, 'Tiles and grout');
  location.hash = '#/board';
  second.close();

  const third = await open();
  await vi.waitFor(() => expect(name()?.value).toBe('Tiles and grout'));
  const other = await open();
  const names = [...document.querySelectorAll<HTMLInputElement>('input[data-autofocus]')].map(({ value }) => value);
  expect(names, 'in two windows').toEqual(['Tiles and grout', '']);
  other.close();
  third.close();
});

test('keeps the duration if the user unchecks the milestone again', async () => {
  const task = createQuickTask({ text: 'Tiles', start: new Date('2026-03-02T12:00'), days: 5 });
  const onSave = vi.fn();
  const { close } = await openTestScreen(
    <TaskDialog
      boardId="board"
      task={task}
      isNew={false}
      planning={normalizeBoardPlanning({ ganttTasks: [task] })}
      onSave={onSave}
      onDelete={() => {}}
      onClose={() => {}}
    />,
  );
  const milestone = document.querySelector<HTMLInputElement>('input[type="checkbox"]');
  for (const isChecked of [true, false]) {
    act(() => milestone?.click());
    expect(milestone?.checked).toBe(isChecked);
  }
  act(() => document.querySelector('form')?.requestSubmit());
  expect(onSave.mock.lastCall?.[0]).toMatchObject({ milestone: false, duration: 5 });
  close();
});

test('proposes the days after the chosen group for a new task', async () => {
  const taskOn = (text: string, day: string) => createQuickTask({ text, start: new Date(`${day}T12:00`), days: 3 });
  const [demolition, handover, task] = [
    taskOn('a', '2026-03-02'),
    taskOn('b', '2026-06-01'),
    taskOn('c', '2026-06-04'),
  ];
  const onSave = vi.fn();
  const { close } = await openTestScreen(
    <TaskDialog
      boardId="board"
      task={task}
      isNew
      planning={normalizeBoardPlanning({ ganttTasks: [demolition, handover, task] })}
      onSave={onSave}
      onDelete={() => {}}
      onClose={() => {}}
    />,
  );
  const group = document.querySelector<HTMLElement>(`[role="option"][value="${demolition.id}"]`);
  act(() => group?.click());
  act(() => document.querySelector('form')?.requestSubmit());
  expect(onSave.mock.lastCall?.[0]).toMatchObject({ parent: demolition.id, startKey: '2026-03-05' });
  close();
});

test.each([
  ['a later end makes the task longer', '2026-03-10', { startKey: '2026-03-02', duration: 9 }],
  ['an end before the start moves the whole task', '2026-02-20', { startKey: '2026-02-18', duration: 3 }],
])('%s', async (_case, end, saved) => {
  const task = createQuickTask({ text: 'Tiles', start: new Date('2026-03-02T12:00'), days: 3 });
  const onSave = vi.fn();
  const { close } = await openTestScreen(
    <TaskDialog
      boardId="board"
      task={task}
      isNew={false}
      planning={normalizeBoardPlanning({ ganttTasks: [task] })}
      onSave={onSave}
      onDelete={() => {}}
      onClose={() => {}}
    />,
  );
  const [, endField] = document.querySelectorAll<HTMLInputElement>('input[type="date"]');
  await typeInto(endField as HTMLInputElement, end);
  act(() => document.querySelector('form')?.requestSubmit());
  expect(onSave.mock.lastCall?.[0]).toMatchObject(saved);
  close();
});
