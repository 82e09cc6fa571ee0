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
vi.mock('../vision/visionCaches.ts', () => ({
  clearMaskDraft: async () => {},
  async loadMaskDraft(key: string) {
    if (key === 'asset:damaged') throw new Error('unreadable');
    return null;
  },
}));

const cage = cageFromVanishingPoint({ x: 0.5, y: 0.5 });
const planOf = (...types: string[]): VisualizerPlan =>
  readPlan({ surfaces: types.map((type, index) => ({ id: String(index + 1), type })), cage });

const photoOf = (photoId: string, key = photoId) => ({
  key,
  formerKey: photoId,
  assetId: photoId,
  photoId,
  size: { width: 4, height: 3 },
});

async function open(photoId: string, result?: VisualizerPlan, key?: string) {
  const photo = photoOf(photoId, key);
  const restored = result && { restored: { plan: result, masks: {} }, version: 'result' };
  const work = openWork({ ...photo, assets: {} as ReadableAssets, ...restored });
  await work.loaded;
  await windowClose.flush();
  const typesOf = ({ surfaces }: VisualizerPlan) => surfaces.map(({ type }) => type).join();
  return { work, shown: typesOf(work.store.getState()), saved: () => typesOf(readPlan(drafts.get(photoId))) };
}

it('saves the last changes before the window closes', async () => {
  vi.useFakeTimers();
  const { work, saved } = await open('photo', planOf('floor'));
  for (const [type, surfaces] of [
    ['wall', 'floor,wall'],
    ['ceiling', 'floor,wall,ceiling'],
  ] as const) {
    work.addSurface(type);
    await windowClose.flush();
    expect(saved()).toBe(surfaces);
  }
});

it('keeps the surfaces of the last session when a result of the same photo is reopened', async () => {
  drafts.set('room', planOf('wall', 'ceiling'));
  const result = await open('room', planOf('floor'));
  expect([result.shown, result.saved()]).toEqual(['floor', 'floor']);
  for (const other of 'abcdef') await open(other, planOf('floor'));
  const own = await open('room');
  expect([own.shown, own.saved()]).toEqual(['wall,ceiling', 'wall,ceiling']);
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
  await vi.waitUntil(() => store.getState().cage);
  undo();
  expect([search?.aborted, store.getState().surfaces.length]).toEqual([true, 2]);
  undo();
  expect(store.getState()).toMatchObject({ surfaces: [{}], cage });
});

it('keeps the surfaces of two copies of a photo apart, and gives the work of an earlier release to the first one', async () => {
  drafts.set('hall', planOf('wall', 'ceiling'));
  const first = await open('hall', undefined, 'first copy');
  const second = await open('hall', undefined, 'second copy');
  expect([first.shown, second.shown]).toEqual(['wall,ceiling', 'floor']);
});

it('keeps the surfaces of an earlier release if one of their selections is unreadable', async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  drafts.set('damaged', planOf('wall', 'ceiling'));
  expect(await open('damaged', undefined, 'copy of damaged')).toMatchObject({ shown: 'wall,ceiling' });
});
