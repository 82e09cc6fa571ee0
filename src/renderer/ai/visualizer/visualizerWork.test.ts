/*
 * Drives openWork through whole user sequences and compares what it shows with what it has
 * written. The draft store is a map in memory, and flushing windowClose runs the pending save at
 * once. A test therefore seeds a draft, opens the picture, changes it, flushes, and reads the
 * draft back through readPlan.
 */
import { expect, it, vi } from 'vitest';
import type { ReadableAssets } from '../../board/nodes/picture/readPicture.ts';
import { windowClose } from '../../platform/closing/index.ts';
import { cageFromVanishingPoint } from '../vision/roomCage.ts';
import { readPlan, type VisualizerPlan } from './surfaces.ts';
import { openWork } from './visualizerWork.ts';

const drafts = vi.hoisted(() => new Map<string, unknown>());
vi.mock('../../platform/drafts/drafts.ts', () => ({
  createDrafts: () => ({
    of: (key: string) => ({
      read: async () => drafts.get(key),
      write: async (content: unknown) => drafts.set(key, content),
      remove: async () => drafts.delete(key),
    }),
  }),
}));
// No selection is ever loaded or drawn here, so saving a surface only reaches clearMaskDraft. A
// test with shapes would need saveMaskDraft here too.
vi.mock('../vision/visionCaches.ts', () => ({
  clearMaskDraft: async () => {},
  loadMaskDraft: async () => null,
}));

const cage = cageFromVanishingPoint({ x: 0.5, y: 0.5 });
const planOf = (...types: string[]): VisualizerPlan =>
  readPlan({ surfaces: types.map((type, index) => ({ id: String(index + 1), type })), cage });

/**
 * The id is also the key of the draft and of the works that openWork keeps, so each test needs its
 * own.
 */
const photoOf = (photoId: string) => ({ key: photoId, assetId: photoId, photoId, size: { width: 4, height: 3 } });

async function open(photoId: string) {
  const work = openWork({ ...photoOf(photoId), assets: {} as ReadableAssets });
  await work.loaded;
  await windowClose.flush();
  const typesOf = ({ surfaces }: VisualizerPlan) => surfaces.map(({ type }) => type).join();
  // "shown" is fixed right after loading, while "saved" reads the draft anew at each call.
  return { work, shown: typesOf(work.store.getState()), saved: () => typesOf(readPlan(drafts.get(photoId))) };
}

it('saves the last changes before the window closes', async () => {
  vi.useFakeTimers();
  drafts.set('photo', planOf('floor'));
  const { work, saved } = await open('photo');
  for (const [type, surfaces] of [
    ['wall', 'floor,wall'],
    ['ceiling', 'floor,wall,ceiling'],
  ] as const) {
    // Fake timers hold back the delayed save, so only the flush can write. The second round checks
    // that a finished save lets the next change hold the window again.
    work.addSurface(type);
    await windowClose.flush();
    expect(saved()).toBe(surfaces);
  }
});

it('saves the surfaces of a reopened result, and restores the own ones on undo', async () => {
  drafts.set('room', planOf('wall', 'ceiling'));
  const { work, shown, saved } = await open('room');
  work.restore({ plan: planOf('floor'), masks: {} });
  await windowClose.flush();
  expect([shown, saved()]).toEqual(['wall,ceiling', 'floor']);
  work.undo();
  await windowClose.flush();
  expect(saved()).toBe('wall,ceiling');
});

it('lets the user undo a search and a change from before the room was measured, but keeps the perspective', async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  const { store, loaded, addSurface, inserts, undo } = openWork({ ...photoOf('new'), assets: {} as ReadableAssets });
  await loaded;
  addSurface('wall');
  expect(store.getState().cage).toBeNull();
  let search: AbortSignal | undefined;
  void inserts.run(({ signal }) => {
    search = signal;
    return new Promise(() => {});
  });
  // The empty assets can't supply a picture, so the estimate falls back to the centered cage and
  // also adds it to the past step.
  await vi.waitUntil(() => store.getState().cage);
  undo();
  expect([search?.aborted, store.getState().surfaces.length]).toEqual([true, 2]);
  undo();
  expect(store.getState()).toMatchObject({ surfaces: [{}], cage });
});
