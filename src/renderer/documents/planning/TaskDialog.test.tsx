// @vitest-environment jsdom
import { act } from 'react';
import { expect, test, vi } from 'vitest';
import { normalizeBoardPlanning } from '../../../shared/pages/planning/boardPlanning.ts';
import { createQuickTask } from '../../../shared/pages/planning/planningTask.ts';
import { openTestScreen } from '../../ui/testScreen.ts';
import { TaskDialog } from './TaskDialog.tsx';

test('keeps the duration if the user unchecks the milestone again', async () => {
  const task = createQuickTask({ text: 'Tiles', start: new Date('2026-03-02T12:00'), days: 5 });
  const onSave = vi.fn();
  const { close } = await openTestScreen(
    <TaskDialog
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
