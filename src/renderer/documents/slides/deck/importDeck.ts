/** Makes slides of a presentation, whose texts and shapes can be edited. */
import { inferPagePreset } from '../../../../shared/drawing/pageSetup.ts';
import { codedError, codeOf } from '../../../../shared/errors/codedError.ts';
import type { LooseRecord } from '../../../../shared/records/looseValues.ts';
import type { Omission } from '../../presentation/editable/omissions.ts';
import type { ImportedObject } from '../../presentation/editable/overlayObjects.ts';
import { placePicture } from '../../presentation/editable/pictureObjects.ts';
import type { ImportedPresentation } from '../../presentation/importPresentation.ts';
import { createPageObjects, drawPicture } from '../canvas/pageObjects.ts';
import { createFilledSlides, type GrowingSlides } from '../import/filledSlides.ts';
import { drawingSpaceOf } from '../session/drawingCalls.ts';
import { createDocumentMedia } from '../session/media.ts';
import type { DeckRun } from './readDeck.ts';
import { toStoredPicture } from './storedPicture.ts';

const PREVIEW_WIDTH = 960;

export interface DeckImport {
  id: string;
  title: string;
  /** Tell the user about these. */
  omissions: readonly Omission[];
}

/** No slides are left if it fails or `signal` aborts it. */
export async function importDeck(
  { boardId, title }: { boardId: string; title: string },
  deck: ImportedPresentation,
  { signal, onProgress }: DeckRun,
): Promise<DeckImport> {
  const [first] = deck.pages;
  if (!first) throw codedError(deck.omissions.length ? 'office_file_damaged' : 'presentation_empty');
  const { width, height } = first;
  const pageSetup = { preset: inferPagePreset(width, height), width, height };
  const omissions = [...deck.omissions];

  const id = await createFilledSlides({ boardId, title, pageSetup }, async (slides) => {
    const addPicture = createPictureStore(slides, deck.pictures);
    const firstPage = slides.document().activePageId;
    for (const [index, page] of deck.pages.entries()) {
      signal.throwIfAborted();
      if (index > 0) await slides.addPage();
      const objects: LooseRecord[] = [];
      for (const object of page.objects) {
        signal.throwIfAborted();
        const stored = await storedForm(object, addPicture);
        if (stored) objects.push(stored);
        else omissions.push({ slide: index + 1, kind: 'picture' });
      }
      const { activePageId: pageId, pageRevision: expectedPageRevision } = slides.document();
      await slides.change({
        operation: 'save-page',
        pageId,
        expectedPageRevision,
        canvasBackground: { preset: 'solid', color: page.backgroundColor, patternScale: 1 },
        overlayJson: { schemaVersion: 1, objects, background: page.frame },
      });
      onProgress(index + 1, deck.pages.length);
    }
    signal.throwIfAborted();
    await slides.openPage(firstPage);
    return drawPreview(slides, boardId);
  });
  return { id, title, omissions };
}

type AddPicture = (mediaRef: string) => Promise<{ id: string; width: number; height: number } | null>;

/** Stores each file once, however many slides show it. */
function createPictureStore(slides: GrowingSlides, pictures: ImportedPresentation['pictures']): AddPicture {
  const stored = new Map<string, ReturnType<AddPicture>>();
  async function store(mediaRef: string): ReturnType<AddPicture> {
    const bytes = pictures.get(mediaRef);
    if (!bytes) return null;
    try {
      return await slides.addPicture(await toStoredPicture(bytes));
    } catch (error) {
      // Another account or a missing document ends the import, a picture that can't be shown doesn't.
      if (/account|not_found|revision_conflict/.test(codeOf(error) ?? '')) throw error;
      console.warn('[slides] a picture of a presentation was left out:', error);
      return null;
    }
  }
  return (mediaRef) => {
    const known = stored.get(mediaRef) ?? store(mediaRef);
    stored.set(mediaRef, known);
    return known;
  };
}

async function storedForm(object: ImportedObject, addPicture: AddPicture): Promise<LooseRecord | null> {
  if (object.type !== 'imported-picture') return { ...object };
  const media = await addPicture(object.mediaRef);
  return media && { ...placePicture(object, media) };
}

async function drawPreview(slides: GrowingSlides, boardId: string): Promise<{ previewDataUrl: string } | undefined> {
  const document = slides.document();
  const media = createDocumentMedia({ documentSpace: drawingSpaceOf(boardId), id: document.id });
  try {
    const objects = await createPageObjects(document, media.address);
    return { previewDataUrl: drawPicture(objects, document.pageSetup, PREVIEW_WIDTH) };
  } catch (error) {
    // The workspace draws one when the slides are opened.
    console.warn('[slides] no preview could be drawn:', error);
    return undefined;
  } finally {
    await media.dispose();
  }
}
