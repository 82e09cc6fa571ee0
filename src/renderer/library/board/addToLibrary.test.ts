// @vitest-environment jsdom
import { expect, test, vi } from 'vitest';
import { createMemoryAssets } from '../../board/assets/memoryAssets.ts';
import { createCanvas } from '../../board/canvas/canvas.ts';
import { createMemoryBackEnd } from '../../board/store/memoryBackEnd.ts';
import { createOpenBoard } from '../../board/store/openBoard.ts';
import { addToLibrary } from './addToLibrary.ts';

// A fixed id instead of a real rotated file lets the expected items show which nodes were saved
// from a new picture and which kept "photo".
vi.mock('../../ai/board/shownPicture.ts', () => ({ shownAssetId: async () => 'rotated_copy' }));

test('saves a rotated photo as the board shows it', async () => {
  const saved: unknown[] = [];
  // Answers each channel with success, so the download and second attempt that follow an
  // unavailable asset don't run here.
  const invoke = async (channel: string, argument: { item: unknown }) => {
    if (channel === 'library:save-item') saved.push(argument.item);
    return { success: true };
  };
  vi.stubGlobal('tarvexbrdBridge', { flags: {}, invoke });
  const backEnd = createMemoryBackEnd({ boardId: 'board', body: {} });
  const board = createOpenBoard({ boardId: 'board', backEnd });
  const data = { assetId: 'photo', mimeType: 'image/jpeg', width: 1200, height: 800 };
  // A quarter turn swaps the sides, 1200 × 800 becoming 800 × 1200. A half turn keeps them but
  // still needs another file.
  const nodes = [0, 90, 180].map((rotation) => ({
    id: `photo_${rotation}`,
    type: 'referenceNode',
    position: { x: 0, y: 0 },
    data: { ...data, rotation },
  }));
  await addToLibrary(createCanvas({ board, assets: createMemoryAssets(), features: [] }), nodes);
  // Compares only the listed fields, because each item also gets a random id.
  expect(saved).toMatchObject([
    { assetId: 'photo', width: 1200, height: 800 },
    { assetId: 'rotated_copy', width: 800, height: 1200 },
    { assetId: 'rotated_copy', width: 1200, height: 800 },
  ]);
});
