// @vitest-environment jsdom
import { act } from 'react';
import { expect, test, vi } from 'vitest';
import { createQuickTask } from '../../../../shared/pages/planning/planningTask.ts';
import { addToast } from '../../../ui/index.ts';
import { openTestScreen, typeInto } from '../../../ui/testScreen.ts';
import { GanttDurationCell } from './GanttCells.tsx';
import { GanttPage } from './ganttPageContext.ts';

// Replaces `addToast` alone. The other exports stay real for the components that import them.
vi.mock('../../../ui/index.ts', async (original) => ({ ...(await original<object>()), addToast: vi.fn() }));

// Null stands for refused input: one toast and no move. The last row shows that digits followed by
// other text are refused as a whole, not read as 2.
test.each([
  ['12', 12],
  ['0', null],
  ['2주', null],
])('reads the duration "%s" as %s days', async (typed, days) => {
  vi.mocked(addToast).mockClear();
  const moveTask = vi.fn();
  const task = createQuickTask({ text: 'Tiles', start: new Date(2027, 2, 5), days: 1 });
  const { screen, close } = await openTestScreen(
    <GanttPage value={{ editTask: vi.fn(), moveTask, groupIds: new Set() }}>
      <GanttDurationCell task={task} />
    </GanttPage>,
  );
  const field = screen.querySelector('input') as HTMLInputElement;
  act(() => field.focus());
  await typeInto(field, typed);
  // The cell commits on blur, so typing alone would leave both mocks uncalled.
  act(() => field.blur());
  expect(moveTask.mock.calls).toEqual(days === null ? [] : [[task.id, { days }]]);
  expect(addToast).toHaveBeenCalledTimes(days === null ? 1 : 0);
  close();
});
