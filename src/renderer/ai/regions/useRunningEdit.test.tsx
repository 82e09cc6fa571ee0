// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test } from 'vitest';
import type { RendererJob } from '../../../shared/channels/job.ts';
import { changeToolState, useToolState } from '../kit/page/toolState.ts';
import { aiJobs } from '../run/jobs.ts';
import { useRunningEdit } from './useRunningEdit.ts';

// React looks for this global flag before it accepts `act`; without it, each update in this test
// would log a warning.
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

/**
 * Joins the real state of the edit tool to the hook and renders only the kind of what is shown, so
 * the test can read the hook's decision as plain text.
 */
function Page() {
  const state = useToolState('edit');
  useRunningEdit({ ...state, boardId: 'board', change: (changes) => changeToolState('edit', changes) }, 'job');
  return state.shown?.kind ?? 'settings';
}

test('shows a running edit when its picture is opened again, until the user returns to the settings', async () => {
  const screen = document.createElement('div');
  await act(async () => createRoot(screen).render(<Page />));
  expect(screen.textContent).toBe('settings');
  const list = (status: RendererJob['status']) =>
    act(async () => aiJobs.store.setState({ jobs: new Map([['job', { id: 'job', status } as RendererJob]]) }));
  await list('processing');
  expect(screen.textContent).toBe('run');
  // The hook's effect runs again here because `shown` has changed, but it stops early: the job is
  // already among the shown runs.
  await act(async () => changeToolState('edit', { shown: null }));
  await list('success');
  expect(screen.textContent).toBe('settings');
});
