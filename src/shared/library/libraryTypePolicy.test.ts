/*
 * Checks how loosely typed items are recognized as one of the library's kinds, and how they are
 * changed before saving. The table covers both the kind and whether the item is kept, as a note
 * with a PNG is an image but still refused. The second test compares whole objects, so extra or
 * missing fields fail too.
 */
import { expect, test } from 'vitest';
import { getLibraryAssetType, isSupportedLibraryItem, normalizeLibraryItemForSave } from './libraryTypePolicy.ts';

// Video is checked before image, so `.mp4` outweighs the type `image`. In the last row `fileName`
// is the first filled field, so `path` is never read.
test.each([
  ['an image, by its type', { assetType: 'image' }, 'image', true],
  ['a stored row', { asset_type: 'other', mime_type: 'Model/gltf-binary' }, 'model_3d', true],
  ['a video with the type of an image', { assetType: 'image', fileExt: '.mp4' }, 'video', true],
  ['any 3D model', { assetType: 'furniture-model' }, 'model_3d', true],
  ['a URL with a query', { path: 'https://x.test/a/chair.GLB?v=2#top' }, 'model_3d', true],
  ['a drawing, by its board node', { nodeType: 'documentFileNode' }, 'document', true],
  ['an image in the old format', { type: 'image', name: 'sofa' }, 'image', true],
  ['a note with an image', { nodeType: 'stickerNode', fileExt: '.png' }, 'image', false],
  ['sound', { assetType: 'Audio', fileName: 'a.mp3' }, 'audio', false],
  ['nothing', {}, '', false],
  ['a file name that comes before the path of an image', { fileName: 'plan', path: 'plan.png' }, '', false],
])('%s', (_case, item, kind, isKept) => {
  expect(getLibraryAssetType(item)).toBe(kind);
  expect(isSupportedLibraryItem(item)).toBe(isKept);
});

test('converts documents and videos to their stored form and keeps other items', () => {
  expect(normalizeLibraryItemForSave({ id: 'a', path: '/files/Plan.PDF' })).toEqual({
    id: 'a',
    path: '/files/Plan.PDF',
    assetType: 'document',
    nodeType: 'documentFileNode',
    fileExt: '.pdf',
  });
  // Has no MIME type, so it must be derived from `.mov`. The old `nodeData` is replaced, not
  // merged.
  const film = { id: 'b', fileExt: '.mov', category: 'x', metadata: {}, videoRecipe: {}, nodeData: { secret: 1 } };
  expect(normalizeLibraryItemForSave(film)).toEqual({
    id: 'b',
    fileExt: '.mov',
    category: null,
    assetType: 'video',
    type: 'video',
    nodeType: 'mediaNode',
    mimeType: 'video/quicktime',
    nodeData: { mimeType: 'video/quicktime', assetType: 'video', mode: 'video' },
  });
  const picture = { id: 'c', assetType: 'image' };
  expect(normalizeLibraryItemForSave(picture)).toEqual(picture);
});
