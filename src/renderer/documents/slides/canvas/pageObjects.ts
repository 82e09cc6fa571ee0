/** Creates the objects of a page without a visible canvas, for thumbnails and exports. */
import type { FabricObject } from 'fabric';
import type { DrawnPage } from '../../../../shared/drawing/drawingDocument.ts';
import { createPageCoordinateFrame } from '../../../../shared/drawing/pageSetup.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import type { LooseRecord } from '../../../../shared/records/looseValues.ts';
import { createPaper } from './background.ts';
import { loadSlideFonts } from './fonts.ts';
import { composePageOverlay, pageTextsOf } from './overlay.ts';
import { createStoredObjects, type MediaAddress } from './storedObjects.ts';

/** Returns an image of a page as a data URL. */
export async function drawPage(
  page: DrawnPage,
  width: number,
  mediaAddress: MediaAddress,
  isShown?: (object: LooseRecord) => boolean,
): Promise<string> {
  await loadSlideFonts();
  return drawPicture(await createPageObjects(page, mediaAddress, isShown), page.pageSetup, width);
}

/** Returns the stored objects of the page and then those of the master page, as they are drawn on this page. */
export function pageRecords({ title, pages, page, masterPage, pageSetup }: DrawnPage): LooseRecord[] {
  const texts = pageTextsOf({ title, pages }, page);
  const frame = createPageCoordinateFrame(pageSetup);
  const { own, master } = composePageOverlay({ ...page, texts }, masterPage.overlayJson, frame);
  return [...own, ...master];
}

/** Returns the background first, then the objects of the page, and then those of the master page. */
export async function createPageObjects(
  drawn: DrawnPage,
  mediaAddress: MediaAddress,
  isShown: (object: LooseRecord) => boolean = () => true,
): Promise<FabricObject[]> {
  const paper = createPaper(drawn.pageSetup, drawn.page.canvasBackground);
  paper.set({ excludeFromExport: false });
  return [paper, ...(await createStoredObjects(pageRecords(drawn).filter(isShown), mediaAddress))];
}

/** Draws the objects that are on the page, without selection handles. */
export function drawPicture(
  objects: readonly FabricObject[],
  page: { width: number; height: number },
  width: number,
): string {
  const surface = document.createElement('canvas');
  surface.width = width;
  surface.height = Math.round((page.height * width) / page.width);
  const pen = surface.getContext('2d');
  if (!pen) throw codedError('drawing_canvas_export_context_unavailable');
  // Plans would lose their thin lines.
  pen.imageSmoothingQuality = 'high';
  // Because of the rounded height, the last row would otherwise only be half covered, and look gray.
  pen.scale(width / page.width, surface.height / page.height);
  for (const object of objects) if (!object.sornDraft) object.render(pen);
  return surface.toDataURL('image/jpeg', 0.82);
}
