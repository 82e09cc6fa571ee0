/*
 * Runs both functions on the same three nodes with a fake `readFile`, so that neither storage nor
 * the main process is needed. One asset can be read and the other fails, which separates skipped
 * images, failed saves and lost files.
 */
import { expect, it, vi } from 'vitest';
import type { BoardNode } from '../../../shared/board/model.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import type { InvokeMain } from '../../bridge/index.ts';
import { hasLostFiles, keepOwnImages } from './keepOwnImages.ts';

/**
 * Two nodes share `unsent`, so three nodes give only two distinct assets.
 */
const nodes = ['unsent', 'colleague', 'unsent'].map((assetId, index) => ({
  id: `n${index}`,
  type: 'referenceNode',
  position: { x: 0, y: 0 },
  data: { assetId },
})) as unknown as BoardNode[];

// Node.js lacks this function, which the program's browser has.
Object.assign(Uint8Array.prototype, {
  toBase64(this: Uint8Array) {
    return Buffer.from(this).toString('base64');
  },
});

const assets = {
  async readFile(assetId: string) {
    // A failed read counts as skipped, not as a failed save, so the first result is still true.
    if (assetId === 'colleague') throw new Error('board_document_source_load_failed');
    return new Blob([assetId], { type: 'image/png' });
  },
};

it('saves each image that is on this computer once, and reports a failed save', async () => {
  const invoke = vi.fn().mockResolvedValue({});
  expect(await keepOwnImages(nodes, { assets, invoke: invoke as unknown as InvokeMain })).toBe(true);
  // Comparing the whole list also proves that there was no second save.
  expect(invoke.mock.calls).toEqual([
    ['asset:save', expect.objectContaining({ base64Data: btoa('unsent'), mimeType: 'image/png' })],
  ]);
  vi.spyOn(console, 'warn').mockReturnValue();
  invoke.mockRejectedValue(new Error('fetch failed'));
  expect(await keepOwnImages(nodes, { assets, invoke: invoke as unknown as InvokeMain })).toBe(false);
});

it.each([
  ['remote_missing', true],
  ['broken_reference', true],
  ['remote_unavailable', false],
])('reports that files are lost after %s: %s', async (failureCode, isLost) => {
  const readFile = async (assetId: string) => {
    if (assetId === 'colleague') throw codedError('board_document_source_load_failed', { failureCode });
    // The blob needs no type here, because `hasLostFiles` only checks whether the read succeeds.
    return new Blob([assetId]);
  };
  expect(await hasLostFiles(nodes, { readFile })).toBe(isLost);
});
