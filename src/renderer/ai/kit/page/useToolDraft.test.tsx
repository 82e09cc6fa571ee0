// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, it, vi } from 'vitest';
import type { Draft } from '../../../platform/drafts/drafts.ts';
import type { AiTool } from '../../tools/registry.ts';
import type { SourcePicture } from '../source/sourcePicture.ts';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

let saved: unknown = null;
const draft = {
  read: async () => saved,
  write: async (content: unknown) => {
    saved = structuredClone(content);
  },
  remove: async () => {
    saved = null;
  },
} as unknown as Draft;

const photo = (assetId: string) => ({ assetId, name: '', boardId: 'board', nodeId: `node-${assetId}` });

const loadModules = async () => ({
  ...(await import('../../tools/registry.ts')),
  ...(await import('./toolState.ts')),
  ...(await import('./useToolDraft.ts')),
});
let modules: Awaited<ReturnType<typeof loadModules>>;

function Page() {
  const state = modules.useToolState('retouch');
  modules.useToolDraft('retouch', state, draft);
  return JSON.stringify(state);
}

/** Starts the window again: only the draft remains. */
async function openWindow() {
  vi.resetModules();
  modules = await loadModules();
  const { registerAiTools, changeToolState, openToolState, restoreToolState, undoRestore } = modules;
  registerAiTools([{ id: 'retouch', pictureSettings: 'all' } as unknown as AiTool]);
  const screen = document.createElement('div');
  const root = createRoot(screen);
  await act(async () => root.render(<Page />));
  return {
    settings: () => JSON.parse(screen.textContent).settings,
    boardId: () => JSON.parse(screen.textContent).boardId,
    source: () => JSON.parse(screen.textContent).source,
    open: (assetId: string, madeFrom?: SourcePicture['madeFrom']) =>
      act(async () => openToolState('retouch', { source: { ...photo(assetId), ...(madeFrom && { madeFrom }) } })),
    change: (exposure: number) => act(async () => changeToolState('retouch', { settings: { exposure } })),
    reopen: (exposure: number) =>
      act(async () => restoreToolState('retouch', { source: photo('result'), settings: { exposure } })),
    undo: () => act(async () => undoRestore('retouch')),
    close: () => act(async () => root.unmount()),
  };
}

it('keeps the unsaved settings of every picture and the place of its results after a restart', async () => {
  let page = await openWindow();
  await page.open('a');
  await page.change(1);
  await page.open('b');
  await page.change(2);
  await page.close();

  page = await openWindow();
  expect(page.settings()).toEqual({ exposure: 2 });
  expect(page.boardId()).toBe('board');
  await page.open('a');
  expect(page.settings()).toEqual({ exposure: 1 });
  await page.close();
});

it('keeps the unfinished settings after a restart if the user has only looked at those of results', async () => {
  let page = await openWindow();
  await page.open('a');
  await page.change(1);
  await page.reopen(8);
  await page.reopen(9);
  expect(page.settings()).toEqual({ exposure: 9 });
  await page.undo();
  expect(page.settings()).toEqual({ exposure: 8 });
  await page.close();

  page = await openWindow();
  expect(page.settings()).toEqual({ exposure: 1 });
  await page.reopen(9);
  await page.change(7);
  await page.close();

  page = await openWindow();
  expect(page.settings()).toEqual({ exposure: 7 });
  await page.undo();
  expect(page.settings()).toEqual({ exposure: 1 });
  await page.close();
});

it('remembers after a restart which photo a texture was made from', async () => {
  const madeFrom = { tool: 'seamless', source: { ...photo('b'), madeFrom: { tool: 'texture', source: photo('a') } } };
  let page = await openWindow();
  await page.open('c', madeFrom);
  await page.close();

  page = await openWindow();
  expect(page.source()).toEqual({ ...photo('c'), madeFrom });
  await page.close();
});
