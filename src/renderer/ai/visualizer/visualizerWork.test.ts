import { expect, it, vi } from 'vitest';
import type { ReadableAssets } from '../../board/nodes/picture/readPicture.ts';
import { windowClose } from '../../platform/closing/index.ts';
import { cageFromVanishingPoint } from '../vision/roomCage.ts';
import { readPlan } from './surfaces.ts';
import { openWork } from './visualizerWork.ts';

const written = vi.hoisted(() => [] as { surfaces: { type: string }[] }[]);
vi.mock('../../platform/drafts/drafts.ts', () => ({
  createDrafts: () => ({ of: () => ({ write: async (content: (typeof written)[number]) => written.push(content) }) }),
}));
vi.mock('../vision/visionCaches.ts', () => ({ clearMaskDraft: async () => {} }));

it('saves the last changes before the window closes', async () => {
  vi.useFakeTimers();
  const plan = { ...readPlan(null), cage: cageFromVanishingPoint({ x: 0.5, y: 0.5 }) };
  const photo = { key: 'photo', assetId: 'photo', photoId: 'photo', size: { width: 4, height: 3 } };
  const work = openWork({ ...photo, assets: {} as ReadableAssets, restored: { plan, masks: {} } });
  await vi.waitUntil(() => work.store.getState().isReady);
  for (const type of ['wall', 'ceiling'] as const) {
    work.addSurface(type);
    await windowClose.flush();
    expect(written.at(-1)?.surfaces.at(-1)?.type).toBe(type);
  }
});
