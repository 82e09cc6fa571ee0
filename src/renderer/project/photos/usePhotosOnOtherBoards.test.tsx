// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { noteCanvases } from '../state/canvasLists.ts';
import { usePhotosOnOtherBoards } from './usePhotosOnOtherBoards.ts';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

/**
 * `vi.mock` factories are moved above the imports, so the map they use must be hoisted too. Its
 * keys are the `replaceKey` values, which lets `dismissToast` delete the right notice.
 */
const notices = vi.hoisted(() => new Map<string, string>());
vi.mock('../../ui/index.ts', () => ({
  addToast: ({ replaceKey, message }: Record<string, string>) => notices.set(replaceKey ?? '', message ?? ''),
  dismissToast: (id: string) => notices.delete(id),
}));
vi.mock('../../locales/index.ts', () => ({
  i18n: { loadNamespaces: async () => {} },
  // Joins the values in their order, so a count of 3 and the name give '3 Board first'.
  textOf: (_key: string, values: Record<string, unknown> = {}) => Object.values(values).join(' '),
}));
vi.mock('../../bridge/index.ts', async (original) => ({
  ...(await original<object>()),
  invokeMain: async () => ({ success: true, counts: [{ canvasId: 'first', count: 3 }] }),
}));

function Board({ canvasId }: { canvasId: string }) {
  usePhotosOnOtherBoards('house', canvasId);
  return null;
}

test('tells on which board photos from a phone are, until the user opens it', async () => {
  // Two boards are needed, because the hook does nothing for a project with one.
  const list = ['first', 'second'].map((id, position) => ({ id, name: `Board ${id}`, position }));
  noteCanvases('house', list as never);
  const root = createRoot(document.createElement('div'));
  await act(async () => root.render(<Board canvasId="second" />));
  expect([...notices.values()]).toEqual(['3 Board first']);
  // The answer still counts 3 photos for this board. The notice disappears because opening a board
  // reports 0 for it.
  await act(async () => root.render(<Board canvasId="first" />));
  expect([...notices.values()]).toEqual([]);
  act(() => root.unmount());
});
