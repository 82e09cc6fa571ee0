/*
 * Checks how `saveDocument` recovers when the server refuses a document because a tile is missing.
 * The tiles, the upload and `invokeMain` are mocked, so the answers are used up in the order in
 * which the save asks for them.
 */
import { expect, test, vi } from 'vitest';
import type { ImageDocument } from '../../../../shared/imageEditor/imageDocument.ts';
import { invokeMain } from '../../../bridge/index.ts';
import { createNewImageDocument, createRasterLayer } from '../documentActions.ts';
import { saveDocument } from './saveDocument.ts';
import type { SurfaceTiles } from './surfaceTiles.ts';

vi.mock('../../../bridge/index.ts', () => ({ currentExpectedUserId: () => 'mina', invokeMain: vi.fn() }));

const SIZE = { width: 10, height: 10 };
/**
 * A run of 64 equal letters cannot occur in the JSON by accident, so the text searches at the end
 * are reliable.
 */
const idOf = (letter: string) => letter.repeat(64);

function documentOf(docId: string, assetId: string): ImageDocument {
  const pixels = { ...SIZE, tile: 512, tiles: [{ col: 0, row: 0, sha256: 'same', assetId }] };
  const layer = { ...createRasterLayer('wall', { x: 0, y: 0, ...SIZE }), pixels };
  return { ...createNewImageDocument(SIZE, 'transparent').doc, docId, layers: [layer] };
}

test('saves a copy with the new ids of tiles that had to be encoded again', async () => {
  const [lost, again, preview] = [idOf('a'), idOf('b'), idOf('c')];
  const unsaved = new Map<string, Uint8Array>();
  const tiles = {
    unsaved,
    isUploaded: () => false,
    markUploaded() {},
    // The new tile appears only if the save passes on the lost id. Otherwise, nothing would be
    // uploaded in the second round.
    encodeAgain: (ids: ReadonlySet<string>) => void (ids.has(lost) && unsaved.set(again, Uint8Array.of(1))),
    // Returns a different `docId` on purpose: the save has to put 'copy' back after collecting
    // again.
    collect: async () => ({ doc: documentOf('original', again), surfaces: new Map() }),
  } as Partial<SurfaceTiles> as SurfaceTiles;
  const details = { missingAssetIds: [lost] };
  const refusal = { ok: false, code: 'image_doc_asset_unavailable', status: 409, details };
  const call = vi.mocked(invokeMain as (channel: string, argument: unknown) => Promise<unknown>);
  // The uploads report no `createdRemoteAsset`, so no notes are sent in between and these two
  // answers go to the two create requests.
  call.mockResolvedValueOnce(refusal).mockResolvedValueOnce({ ok: true, result: {} });
  // What follows the save must not make it fail.
  call.mockRejectedValue(new Error('closed'));
  // The preview comes first, because `unsaved` is still empty in the first round. The encoded tile
  // follows and must get its own id back, or the save throws.
  const uploads = [preview, again];

  const saved = await saveDocument({
    boardId: null,
    baseSaveId: null,
    saveId: 'save',
    tiles,
    preview: new Blob(),
    collected: { doc: documentOf('copy', lost), surfaces: new Map() },
    upload: async () => ({ assetId: uploads.shift() }) as never,
  });
  expect(saved).toMatchObject({ docId: 'copy', saveId: 'save' });
  expect(uploads).toEqual([]);
  const creations = call.mock.calls.filter(([channel]) => channel === 'image-doc:request');
  expect(creations).toHaveLength(2);
  expect(creations[1]?.[1]).toMatchObject({ docId: 'copy', doc: { docId: 'copy' } });
  expect(JSON.stringify(creations[1]?.[1])).toContain(again);
  expect(JSON.stringify(creations[1]?.[1])).not.toContain(lost);
});
