// @vitest-environment jsdom
import { act, createElement } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { addToast } from '../../ui/index.ts';
import { useConflictCopyNotice } from './useConflictCopyNotice.ts';

vi.mock('../../ui/index.ts', () => ({ addToast: vi.fn() }));

function AppWindow() {
  useConflictCopyNotice();
  return null;
}

test('reports a conflict copy once, also to a user who is just leaving the slides', async () => {
  Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });
  const listeners: ((event: object, status: object) => void)[] = [];
  const on = (_channel: string, listener: (typeof listeners)[number]) => {
    listeners.push(listener);
    return () => {};
  };
  vi.stubGlobal('tarvexbrdBridge', { on });
  const root = createRoot(document.createElement('div'));
  await act(async () => root.render(createElement(AppWindow)));
  location.hash = '#/slides?id=b&document=plan';
  const copy = { conflictCopyId: 'copy', conflictCopyTitle: 'Plan', conflictCopyBoardId: 'b' };
  for (const state of ['locked', 'synced']) {
    for (const listener of listeners) listener({}, { documentId: 'plan', state, ...copy });
  }
  location.hash = '#/home';
  await vi.waitFor(() => expect(addToast).toHaveBeenCalledOnce());

  vi.mocked(addToast).mock.lastCall?.[0].actions?.[0]?.onClick();
  expect(location.hash).toBe('#/slides?id=b&document=copy');
  await act(async () => root.unmount());
  vi.unstubAllGlobals();
});
