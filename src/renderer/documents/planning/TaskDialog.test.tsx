// @vitest-environment jsdom
import { MantineProvider } from '@mantine/core';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { normalizeBoardPlanning } from '../../../shared/pages/planning/boardPlanning.ts';
import { createQuickTask } from '../../../shared/pages/planning/planningTask.ts';
import { TaskDialog } from './TaskDialog.tsx';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });
vi.stubGlobal('matchMedia', () => ({ matches: false, addEventListener() {}, removeEventListener() {} }));
vi.stubGlobal(
  'ResizeObserver',
  class {
    observe() {}
    unobserve() {}
    disconnect() {}
  },
);

test('keeps the duration if the user unchecks the milestone again', () => {
  const task = createQuickTask({ text: 'Tiles', start: new Date('2026-03-02T12:00'), days: 5 });
  const onSave = vi.fn();
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  act(() =>
    root.render(
      <MantineProvider env="test">
        <TaskDialog
          task={task}
          isNew={false}
          planning={normalizeBoardPlanning({ ganttTasks: [task] })}
          onSave={onSave}
          onDelete={() => {}}
          onClose={() => {}}
        />
      </MantineProvider>,
    ),
  );
  const milestone = document.querySelector<HTMLInputElement>('input[type="checkbox"]');
  for (const isChecked of [true, false]) {
    act(() => milestone?.click());
    expect(milestone?.checked).toBe(isChecked);
  }
  act(() => document.querySelector('form')?.requestSubmit());
  expect(onSave.mock.lastCall?.[0]).toMatchObject({ milestone: false, duration: 5 });
  act(() => root.unmount());
});
