/** Converts a presentation to pages with editable texts and shapes. */

import { createPageId } from '../../../../shared/drawing/drawingIds.ts';
import { inferPagePreset } from '../../../../shared/drawing/pageSetup.ts';
import { transformDrawingOverlayForPageSetup } from '../../../../shared/drawing/pageSetupTransform.ts';
import { codedError, codeOf } from '../../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { type LooseRecord, recordOf } from '../../../../shared/records/looseValues.ts';
import type { Omission } from '../../presentation/editable/omissions.ts';
import type { ImportedObject, ImportedPicture } from '../../presentation/editable/overlayObjects.ts';
import { placePicture } from '../../presentation/editable/pictureObjects.ts';
import type { ImportedPresentation } from '../../presentation/importPresentation.ts';
import { drawDocumentPreview } from '../canvas/documentPreview.ts';
import { loadSlideFonts } from '../canvas/fonts.ts';
import { storedGroup } from '../canvas/storedObjects.ts';
import { createFilledSlides, type GrowingSlides } from '../import/filledSlides.ts';
import { discardPdfImport, newImportBatchId, requireFreePages } from '../import/runImport.ts';
import { drawingSpaceOf } from '../session/drawingCalls.ts';
import type { SlideSession } from '../session/slideSession.ts';
import type { DeckRun } from './readDeck.ts';
import { toStorableImage } from './storableImage.ts';

const PREVIEW_WIDTH = 960;

export interface DeckImport {
  id: string;
  title: string;
  /** The number of pages that were added to existing slides. Missing if new slides were created. */
  pages?: number;
  /** The parts that could not be imported. Show them to the user. */
  omissions: readonly Omission[];
  /** True if each slide was imported as a single image. */
  isFlat?: boolean;
}

interface StoredMedia {
  id: string;
  width: number;
  height: number;
}

interface PageContent {
  canvasBackground: { preset: 'solid'; color: string; patternScale: number };
  overlayJson: LooseRecord;
  hidden?: true;
}

/** Creates new slides. If it fails or `signal` aborts it, they are deleted again. */
export async function importDeck(
  { boardId, title }: { boardId: ProjectId; title: string },
  deck: ImportedPresentation,
  run: DeckRun,
): Promise<DeckImport> {
  const { width, height } = firstPageOf(deck);
  requireFreePages(deck.pages.length);
  const pageSetup = { preset: inferPagePreset(width, height), width, height };
  let omissions: readonly Omission[] = [];
  const id = await createFilledSlides({ boardId, title, pageSetup }, async (slides) => {
    const { activePageId: firstPage, pageRevision: expectedPageRevision } = slides.document();
    omissions = await addPages(deck, run, {
      pageIds: deck.pages.map((_, index) => (index === 0 ? firstPage : createPageId())),
      addPicture: slides.addPicture,
      addPage: (content, pageId) =>
        slides.change(
          pageId === firstPage
            ? { operation: 'save-page', pageId, expectedPageRevision, ...content }
            : { operation: 'create-page', newPageId: pageId, activePageId: firstPage, ...content },
        ),
    });
    await slides.openPage(firstPage);
    return drawPreview(slides, boardId);
  });
  return { id, title, omissions };
}

/** Adds the pages to open slides and shows the first one. If it fails or `signal` aborts it, they are removed again. */
export async function importDeckIntoSlides(
  session: SlideSession,
  title: string,
  deck: ImportedPresentation,
  run: DeckRun,
): Promise<DeckImport> {
  const importBatchId = newImportBatchId();
  const from = firstPageOf(deck);
  requireFreePages(deck.pages.length, session);
  const known = pageIdsOf(session);
  const uploadedMediaIds: string[] = [];
  try {
    const omissions = await addPages(deck, run, {
      pageIds: deck.pages.map(createPageId),
      async addPicture(bytes) {
        const known = session.store.getState().document?.overlayMedia ?? [];
        const media = await session.importPicture(bytes);
        // Remember only images that this import has added: the others must stay if it is canceled.
        if (!known.some(({ id }) => id === media.id)) uploadedMediaIds.push(media.id);
        return media;
      },
      async addPage({ overlayJson, ...content }, newPageId) {
        const paper = session.store.getState().document?.pageSetup ?? from;
        const fitted = transformDrawingOverlayForPageSetup(overlayJson, from, paper);
        const page = { newPageId, importBatchId, overlayJson: fitted, ...content };
        await session.changePages({ operation: 'create-page', ...page });
      },
    });
    const first = pageIdsOf(session).find((id) => !known.includes(id));
    if (first) await session.openPage(first);
    return { id: session.id, title, pages: deck.pages.length, omissions };
  } catch (error) {
    await discardPdfImport(session, importBatchId, uploadedMediaIds);
    throw error;
  }
}

function firstPageOf({ pages: [first], omissions }: ImportedPresentation) {
  if (!first) throw codedError(omissions.length ? 'office_file_damaged' : 'presentation_empty');
  return first;
}

function pageIdsOf({ store }: SlideSession): string[] {
  return store.getState().document?.pages.map(({ id }) => id) ?? [];
}

interface DeckTarget {
  /** The ids that the pages will have. */
  pageIds: readonly string[];
  addPicture: (bytes: Uint8Array) => Promise<StoredMedia>;
  addPage: (content: PageContent, pageId: string) => Promise<unknown>;
}

async function addPages(
  { pages, pictures, omissions }: ImportedPresentation,
  { signal, onProgress }: DeckRun,
  { pageIds, addPicture, addPage }: DeckTarget,
): Promise<Omission[]> {
  const readPicture = createPictureStore(pictures, addPicture);
  const all = [...omissions];
  for (const [index, { objects, backgroundColor, frame, hidden }] of pages.entries()) {
    const stored: LooseRecord[] = [];
    for (const object of objects) {
      signal.throwIfAborted();
      const form = await storedForm(object, readPicture);
      if (form) stored.push(form);
      else all.push({ slide: index + 1, kind: 'picture' });
    }
    signal.throwIfAborted();
    const content: PageContent = {
      canvasBackground: { preset: 'solid', color: backgroundColor, patternScale: 1 },
      overlayJson: { schemaVersion: 1, objects: stored, background: frame },
      ...(hidden && { hidden }),
    };
    await addPage(content, pageIds[index] ?? createPageId());
    onProgress(index + 1, pages.length);
  }
  signal.throwIfAborted();
  return all;
}

type ReadPicture = (picture: ImportedPicture) => Promise<StoredMedia | null>;

/** Stores each image once, even if several slides show it. */
function createPictureStore(
  pictures: ImportedPresentation['pictures'],
  addPicture: DeckTarget['addPicture'],
): ReadPicture {
  const stored = new Map<string, ReturnType<ReadPicture>>();
  async function store(mediaRef: string): ReturnType<ReadPicture> {
    const bytes = pictures.get(mediaRef);
    if (!bytes) return null;
    try {
      return await addPicture(await toStorableImage(bytes));
    } catch (error) {
      // A missing document or a changed account ends the import. An image that cannot be converted is only left out.
      if (/account|not_found|revision_conflict/.test(codeOf(error) ?? '')) throw error;
      console.warn('[slides] a picture of a presentation was left out:', error);
      return null;
    }
  }
  return ({ mediaRef }) => {
    const known = stored.get(mediaRef) ?? store(mediaRef);
    stored.set(mediaRef, known);
    return known;
  };
}

async function storedForm(object: ImportedObject, readPicture: ReadPicture): Promise<LooseRecord | null> {
  if (object.type === 'imported-group') {
    const { type: _type, objects, ...fields } = object;
    await loadSlideFonts();
    return storedGroup(objects.map(recordOf), fields);
  }
  if (object.type !== 'imported-picture') return { ...object };
  const media = await readPicture(object);
  return media && { ...placePicture(object, media) };
}

async function drawPreview(slides: GrowingSlides, boardId: ProjectId): Promise<{ previewDataUrl: string } | undefined> {
  try {
    return { previewDataUrl: await drawDocumentPreview(slides.document(), drawingSpaceOf(boardId), PREVIEW_WIDTH) };
  } catch (error) {
    // The preview is created later, when the slides are opened.
    console.warn('[slides] no preview could be drawn:', error);
    return undefined;
  }
}
