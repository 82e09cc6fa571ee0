/*
 * Fills a document's image list to its limit and checks what makes room: an image on a saved page
 * stays, while an unused one is dropped only after the repository is opened again.
 */
import { expect, test, vi } from 'vitest';
import { openForTest } from './testCrashes.ts';
import { latest, newRoot, testPicture, textOverlay } from './testDocuments.ts';

// Vitest runs this before the imports, so two images already fill the list.
vi.mock('../../../shared/limits.ts', async (load) => ({ ...(await load<object>()), MAX_SLIDES_IMAGES: 2 }));

test('counts only the images that a page or undo can still need', async () => {
  const rootDir = newRoot();
  let repository = openForTest(rootDir);
  let document = await repository.create({ title: 'Plan' });
  const add = async (color: string) => {
    const added = await repository.importOverlayMedia(latest(document), await testPicture(color));
    document = added.document;
    return added.media.id;
  };
  const used = await add('#111');
  const image = { type: 'sorn-drawing-image', sornDrawingMediaId: used, left: 5, top: 5 };
  document = await repository.save({ ...latest(document), overlayJson: textOverlay('with a picture', image) });
  const unused = await add('#222');
  // The second image is on no page, but it was shown in this session and still counts.
  await expect(add('#333')).rejects.toThrow('drawing_document_media_limit_exceeded');

  // Undo steps end with the program.
  repository = openForTest(rootDir);
  const latestId = await add('#333');
  expect(document.overlayMedia.map(({ id }) => id)).toEqual([used, latestId]);
  expect(latestId).not.toBe(unused);
});
