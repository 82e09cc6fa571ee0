// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { beforeEach, expect, it, vi } from 'vitest';
import type { MaskShape } from '../mask/maskShapes.ts';
import type { ToolSession } from './useTool.ts';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

const { saved, server } = vi.hoisted(() => ({ saved: new Map<string, unknown>(), server: { isOnline: true } }));
vi.mock('../../../platform/drafts/drafts.ts', () => ({
  createDrafts: () => ({
    of: (key: string) => ({
      read: async () => saved.get(key) ?? null,
      write: async (content: unknown) => saved.set(key, content),
      remove: async () => saved.delete(key),
    }),
  }),
}));
/** A selection is a stroke whose width identifies it, and its file contains this width. */
const stroke = (width: number): MaskShape => ({ kind: 'stroke', mode: 'add', points: [], width });
const widthsOf = (shapes: readonly MaskShape[]) => shapes.map((shape) => ('width' in shape ? shape.width : 0));
vi.mock('../mask/maskShapes.ts', async (original) => ({
  ...(await original<object>()),
  isMaskEmpty: (shapes: readonly MaskShape[]) => shapes.length === 0,
  maskFile: async (shapes: readonly MaskShape[]) => ({ arrayBuffer: async () => widthsOf(shapes) }),
}));
vi.mock('../mask/restoreMask.ts', () => ({
  shapeOfMaskFile: async ({ content }: { content: Uint8Array[] }) => stroke(Number(content[0])),
  async restoreMask(_: unknown, id: string) {
    if (!server.isOnline) throw new Error('offline');
    return stroke(Number(id));
  },
}));
vi.mock('../source/sourceAssets.ts', () => ({ assetsOfBoard: () => ({}) }));
vi.stubGlobal(
  'Blob',
  class {
    readonly content: unknown;
    constructor(content: unknown) {
      this.content = content;
    }
  },
);
// Node doesn't have these yet.
Object.assign(Uint8Array.prototype, { toBase64: Uint8Array.prototype.toString });
Object.assign(Uint8Array, { fromBase64: (text: string) => Uint8Array.of(Number(text)) });

const photo = (assetId: string) => ({ assetId, name: '', boardId: 'board', nodeId: `node-${assetId}` });

beforeEach(() => saved.clear());

const loadModules = async () => ({
  ...(await import('./toolState.ts')),
  ...(await import('../mask/usePageMask.ts')),
  ...(await import('../../regions/useAreas.ts')),
  ...(await import('../../regions/useAreasDraft.ts')),
  ...(await import('../../regions/regionSettings.ts')),
  ...(await import('../../regions/areas.ts')),
});
let modules: Awaited<ReturnType<typeof loadModules>>;
let draw: (shape: MaskShape) => void;
let markSent: (jobId: string) => void;
let jobId: string | null;
const picture = new Image();

function useSession(toolId: string): ToolSession {
  const state = modules.useToolState(toolId);
  const version = state.versions?.[modules.pictureKey(state.source)];
  return { ...state, version, tool: { id: toolId }, picture, boardId: 'board' } as unknown as ToolSession;
}

function MaskPage({ toolId }: { toolId: string }) {
  const session = useSession(toolId);
  const mask = modules.usePageMask(session, String(session.settings.maskAssetId));
  draw = mask.draw;
  return String(widthsOf(mask.shapes));
}

function AreasPage({ toolId }: { toolId: string }) {
  const { areasKey, useAreas, useAreasDraft, readRegionSettings, changeAreas, drawInArea, newAreaId } = modules;
  const session = useSession(toolId);
  const key = areasKey(session);
  const areas = useAreas(key);
  useAreasDraft(session, areas, picture, readRegionSettings(session.settings));
  draw = (shape) => changeAreas(key, (before) => drawInArea(before, shape, newAreaId()));
  markSent = (id) => modules.markSent(areas, id, { from: key, to: key });
  jobId = areas.jobId;
  return String(modules.listAreas(areas).flatMap(({ shapes }) => widthsOf(shapes)));
}

/** Starts the window again: only the drafts remain. */
async function openWindow(toolId: string) {
  vi.resetModules();
  modules = await loadModules();
  const { changeToolState, restoreToolState, fillToolState, undoRestore, redoRestore } = modules;
  const screen = document.createElement('div');
  const root = createRoot(screen);
  const Page = toolId === 'detailEdit' ? AreasPage : MaskPage;
  await act(async () => root.render(<Page toolId={toolId} />));
  return {
    shown: () => screen.textContent,
    open: (assetId: string) => act(async () => changeToolState(toolId, { source: photo(assetId) })),
    draw: (width: number) => act(async () => draw(stroke(width))),
    reopen: (assetId: string, mask: number) =>
      act(async () => {
        const settings = { maskAssetId: String(mask), areas: [{ id: 'area', maskAssetId: String(mask) }] };
        restoreToolState(toolId, { source: photo(assetId), settings });
        fillToolState(toolId, { source: photo(assetId), settings: {} });
      }),
    undo: () => act(async () => undoRestore(toolId)),
    redo: () => act(async () => redoRestore(toolId)),
    close: () => act(async () => root.unmount()),
  };
}

it.each(['detailEdit', 'erase', 'focusExtend'])('keeps the unfinished selections of %s', async (toolId) => {
  let page = await openWindow(toolId);
  await page.open('a');
  await page.draw(1);
  await page.open('b');
  await page.draw(2);
  await page.close();

  page = await openWindow(toolId);
  await page.reopen('b', 3);
  expect(page.shown()).toBe('3');
  await page.open('a');
  expect(page.shown()).toBe('1');
  // Selections on many other pictures must not push out those that have no draft.
  for (const other of 'cdefghij') {
    await page.open(other);
    await page.draw(5);
  }
  await page.open('b');
  expect(page.shown()).toBe('3');
  await page.draw(4);
  await page.undo();
  expect(page.shown()).toBe('2');
  await page.redo();
  expect(page.shown()).toBe('3,4');
  await page.undo();
  await page.close();

  page = await openWindow(toolId);
  for (const [assetId, mask] of [
    ['a', '1'],
    ['b', '2'],
  ] as const) {
    await page.open(assetId);
    expect(page.shown()).toBe(mask);
  }
  await page.close();
});

it.each(['detailEdit', 'erase'])('keeps the shown selection of %s while others arrive late', async (toolId) => {
  const page = await openWindow(toolId);
  await page.open('a');
  await page.draw(1);
  const late: (typeof draw)[] = [];
  for (const other of 'bcdefghij') {
    await page.open(other);
    late.push(draw);
  }
  await page.open('a');
  await act(async () => late.forEach((drawOnOther) => void drawOnOther(stroke(5))));
  expect(page.shown()).toBe('1');
  await page.close();
});

it('remembers after a restart that the areas were sent, until they change', async () => {
  let page = await openWindow('detailEdit');
  await page.open('a');
  await page.draw(1);
  await act(async () => markSent('job'));
  await page.close();

  page = await openWindow('detailEdit');
  await page.open('a');
  expect(jobId).toBe('job');
  await page.draw(2);
  expect(jobId).toBe(null);
  await page.close();
});

it.each(['detailEdit', 'erase'])('reads the selection of a result again after a failure with %s', async (toolId) => {
  const page = await openWindow(toolId);
  server.isOnline = false;
  await page.reopen('b', 3);
  expect(page.shown()).toBe('');
  server.isOnline = true;
  await page.open('a');
  await page.open('b');
  expect(page.shown()).toBe('3');
  await page.close();
});

it.each(['detailEdit', 'erase'])('keeps what was drawn with %s when a result could not be read', async (toolId) => {
  const page = await openWindow(toolId);
  server.isOnline = false;
  await page.reopen('b', 3);
  await page.draw(4);
  server.isOnline = true;
  // So many selections that the first one only remains in its draft.
  for (const other of 'acdefghij') {
    await page.open(other);
    await page.draw(5);
  }
  await page.open('b');
  expect(page.shown()).toBe('4');
  await page.close();
});
