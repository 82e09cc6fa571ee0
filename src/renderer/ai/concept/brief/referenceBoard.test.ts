/*
 * Checks that a furniture board keeps the numbers of the room view when one product picture can't
 * be loaded. The bridge, the picture storage and the canvas are replaced, so the real numbering
 * and filtering run without drawing anything.
 */
import { expect, test, vi } from 'vitest';

vi.mock('../../../board/nodes/picture/readPicture.ts', () => ({}));
vi.mock('../../kit/source/sourceAssets.ts', () => ({}));
vi.mock('../../run/storePicture.ts', () => ({ storePicture: async () => 'stored' }));
vi.mock('../../../bridge/index.ts', () => ({
  invokeMain: async (channel: string, { id }: { id?: string }) => {
    // This rejection is caught for the one item, which then drops out of the board while the other
    // is still stored.
    if (id === 'removed') throw new Error('not found');
    return channel.endsWith('detail') ? { item: { thumbnailUrl: 'url', updatedAt: '' } } : { buffer: [1] };
  },
}));

import { mockupTags } from '../furniture/tags.ts';
import { readConceptBrief } from './conceptBrief.ts';
import { storeFurnitureBoard } from './referenceBoard.ts';

test('numbers the furniture like the view of the room, also if a picture is missing', async () => {
  const pen = { fillRect() {}, fillText() {}, drawImage() {} };
  vi.stubGlobal('createImageBitmap', async () => ({ width: 1, height: 1, close() {} }));
  vi.stubGlobal(
    'OffscreenCanvas',
    class {
      getContext = () => pen;
      convertToBlob = async () => new Blob();
    },
  );
  const items = ['removed', 'table'];
  const brief = readConceptBrief({
    furniture: items.map((itemId) => ({ itemId, name: itemId })),
    furnitureMockups: items.map((itemId) => ({ id: itemId, kind: 'table', x: 0, z: 2, itemId })),
  });
  const board = await storeFurnitureBoard(brief, { boardId: null, feature: 'conceptToImage' });
  // The table is second in the furniture list, so its label stays "2" although it is alone on the
  // board.
  expect(board).toMatchObject({ ids: ['table'], labels: [mockupTags(brief).get('table')] });
});
