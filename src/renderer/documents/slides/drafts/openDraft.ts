/** Creates slides from an AI draft. They are hidden until they are complete, and the draft is kept until then. */

import type { DrawingSpace, PublicDrawingDocument } from '../../../../shared/drawing/drawingDocument.ts';
import { createSourceImageDescriptor } from '../../../../shared/drawing/drawingImageObject.ts';
import { withoutDataMarkers } from '../../../../shared/drawing/drawingValues.ts';
import { createPageCoordinateFrame } from '../../../../shared/drawing/pageSetup.ts';
import { transformDrawingOverlayForPageSetup } from '../../../../shared/drawing/pageSetupTransform.ts';
import { formatSlideDraftErrors, validateSlideDraft } from '../../../../shared/drawing/slideDraft/slideDraft.ts';
import type {
  NormalizedSlideDraft,
  SlideDraftImage,
  SlideDraftPage,
} from '../../../../shared/drawing/slideDraft/slideDraftFormat.ts';
import { codedError, codeOf } from '../../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { type LooseRecord, recordOf } from '../../../../shared/records/looseValues.ts';
import { currentExpectedUserId } from '../../../bridge/index.ts';
import { createAccountAssets } from '../../../project/pictures/accountAssets.ts';
import { newObjectId } from '../canvas/markupObject.ts';
import { overlayOf } from '../canvas/overlay.ts';
import { storedObject } from '../canvas/storedObjects.ts';
import { DRAFT_INVALID } from '../errorTexts.ts';
import { newImportBatchId } from '../import/runImport.ts';
import { callDrawings, drawingSpaceOf } from '../session/drawingCalls.ts';
import { draftElementObjects, draftImagePlaceholder } from './draftObjects.ts';
import { finishSlideDraftWithRetry, readDraftDocumentMemory, rememberDraftDocument } from './finishDraft.ts';

const PICTURE_NOT_READ = 'board_document_source_load_failed';
/** The reasons of this error if the picture was deleted. */
const DELETED: readonly unknown[] = ['broken_reference', 'remote_missing'];

/** Returns the id of the slides. `pictureMissing` is the text that replaces missing images. */
export async function openDraft(boardId: ProjectId, draftId: string, pictureMissing: string): Promise<string> {
  const userId = currentExpectedUserId() ?? '';
  const ofDraft = { draftId, expectedAccountUserId: userId };
  const claimed = await callDrawings('drawing-document:ai-draft-claim', ofDraft);
  const documentId =
    (await slidesMadeBefore(boardId, draftId, userId)) ?? (await makeSlides(boardId, ofDraft, claimed, pictureMissing));
  rememberDraftDocument(draftId, { userId, documentId });
  // The server may have deleted the draft even if this request fails. So the slides must not be deleted from here on.
  const outcome = await finishSlideDraftWithRetry(callDrawings, { ...ofDraft, documentId });
  if (outcome !== 'failed') rememberDraftDocument(draftId, null);
  return documentId;
}

/**
 * Returns the slides that were already created from this draft, if the server could not be notified then. Returns null
 * if they were deleted.
 */
async function slidesMadeBefore(boardId: ProjectId, draftId: string, userId: string): Promise<string | null> {
  const made = readDraftDocumentMemory()[draftId];
  if (made?.userId !== userId) return null;
  const request = { documentSpace: drawingSpaceOf(boardId), id: made.documentId };
  const isThere = await callDrawings('drawing-document:load', request).then(
    () => true,
    () => false,
  );
  return isThere ? made.documentId : null;
}

async function makeSlides(
  boardId: ProjectId,
  ofDraft: { draftId: string; expectedAccountUserId: string },
  claimed: Awaited<ReturnType<typeof callDrawings<'drawing-document:ai-draft-claim'>>>,
  pictureMissing: string,
): Promise<string> {
  const documentSpace = drawingSpaceOf(boardId);
  const importBatchId = newImportBatchId();
  let created: string | null = null;
  try {
    const checked = validateSlideDraft(claimed.draft);
    if (!checked.ok) throw codedError(DRAFT_INVALID, { message: formatSlideDraftErrors(checked) });
    const draft = withStorableTitles(checked.draft);
    const isNew = claimed.documentId === null;
    const { document } = isNew
      ? await createHidden(boardId, draft)
      : await loadToEdit(documentSpace, claimed.documentId ?? '');
    if (isNew) created = document.id;
    await fillDocument(document, draft, {
      documentSpace,
      boardId,
      pictureMissing,
      importBatchId,
      afterPageId: claimed.afterPageId,
      isNew,
    });
    return document.id;
  } catch (error) {
    if (created) await callDrawings('drawing-document:delete', { documentSpace, id: created }).catch(() => {});
    else if (claimed.documentId) await removePages(documentSpace, claimed.documentId, importBatchId).catch(() => {});
    // Otherwise, nobody could open the draft until the claim expires.
    await callDrawings('drawing-document:ai-draft-release', ofDraft).catch(() => {});
    throw error;
  }
}

/** Throws if somebody else is editing the slides, because the new pages would end up in a conflict copy. */
async function loadToEdit(documentSpace: DrawingSpace, id: string) {
  const place = { documentSpace, id };
  // Slides that are only on the server are downloaded first. Only the next request asks who is editing them.
  await callDrawings('drawing-document:load', place);
  const loaded = await callDrawings('drawing-document:load', place);
  const { status } = await callDrawings('drawing-document:server-status', place);
  if (status.state === 'locked') throw codedError('markup_edit_locked');
  return loaded;
}

/** Removes the pages that a failed draft has added to existing slides. Otherwise, the next try would add them again. */
async function removePages(documentSpace: DrawingSpace, id: string, importBatchId: string): Promise<void> {
  const { document } = await callDrawings('drawing-document:load', { documentSpace, id });
  const { activePageId, revision: expectedRevision } = document;
  const operation = 'rollback-pdf-import';
  const change = { operation, importBatchId, activePageId, expectedRevision } as const;
  await callDrawings('drawing-document:save', { documentSpace, id, ...change });
}

function createHidden(boardId: ProjectId, { title, pageSetup, background }: NormalizedSlideDraft) {
  return callDrawings('drawing-document:create', {
    documentSpace: drawingSpaceOf(boardId),
    boardId,
    title,
    unsaved: true,
    fileImportPending: true,
    pageSetup: { preset: pageSetup },
    ...(background && { canvasBackground: { ...background, patternScale: 1 } }),
  });
}

/**
 * Slides refuse titles that contain data markers, such as "Project data: overview". Without this, a draft with such a
 * title could never be opened.
 */
function withStorableTitles(draft: NormalizedSlideDraft): NormalizedSlideDraft {
  const pages = draft.pages.map((page) => ({ ...page, title: withoutDataMarkers(page.title) }));
  return { ...draft, title: withoutDataMarkers(draft.title), pages };
}

interface Filling {
  documentSpace: DrawingSpace;
  boardId: ProjectId;
  pictureMissing: string;
  /** Marks the new pages. */
  importBatchId: string;
  /** New pages are added after this one. Null for new slides. */
  afterPageId: string | null;
  isNew: boolean;
}

async function fillDocument(
  start: PublicDrawingDocument,
  draft: NormalizedSlideDraft,
  filling: Filling,
): Promise<void> {
  const { documentSpace, importBatchId, isNew, afterPageId } = filling;
  const place = { documentSpace, id: start.id };
  const assets = createAccountAssets({ sharedBoardId: filling.boardId });
  const media = new Map<string, { id: string; width: number; height: number } | null>();
  let document = start;
  const save = async (change: object): Promise<void> => {
    const request = { ...place, expectedRevision: document.revision, activePageId: document.activePageId, ...change };
    ({ document } = await callDrawings('drawing-document:save', request as never));
  };

  async function picture(assetId: string) {
    const known = media.get(assetId);
    if (known !== undefined) return known;
    try {
      const file = await assets.readFile(assetId);
      const buffer = new Uint8Array(await file.arrayBuffer());
      const request = { ...place, pageId: document.activePageId, expectedRevision: document.revision, buffer };
      const answer = await callDrawings('drawing-document:import-overlay-media', request);
      if (!('media' in answer)) return null;
      document = answer.document;
      media.set(assetId, answer.media);
      return answer.media;
    } catch (error) {
      // The draft is deleted once it was opened, so a picture that can be read later must not be left out.
      if (isUnreachable(error)) throw error;
      console.warn('[slides] a picture of a draft is missing:', error);
      media.set(assetId, null);
      return null;
    }
  }

  async function overlayFor(page: SlideDraftPage): Promise<LooseRecord> {
    const objects: LooseRecord[] = [];
    for (const element of page.elements) {
      const file = element.kind === 'image' ? await picture(element.assetId) : null;
      if (element.kind === 'image' && file) objects.push(imageObject(element, file));
      else {
        const drawn =
          element.kind === 'image'
            ? draftImagePlaceholder(element, filling.pictureMissing)
            : draftElementObjects(element);
        for (const object of drawn) objects.push({ ...storedObject(object.toObject()), id: newObjectId() });
      }
    }
    const overlay = { ...overlayOf(objects, null), background: createPageCoordinateFrame(draft.pageSize) };
    // Existing slides may have another page size.
    return transformDrawingOverlayForPageSetup(overlay, draft.pageSize, document.pageSetup);
  }

  const added: string[] = [];
  for (const [index, page] of draft.pages.entries()) {
    if (index > 0 || !isNew) {
      const known = new Set(document.pages.map(({ id }) => id));
      const { canvasBackground } = start;
      await save({ operation: 'create-page', title: page.title, canvasBackground, importBatchId });
      const next = document.pages.find(({ id }) => !known.has(id));
      if (!next) throw codedError('drawing_document_page_not_found');
      ({ document } = await callDrawings('drawing-document:load', { ...place, pageId: next.id }));
    }
    added.push(document.activePageId);
    const overlayJson = await overlayFor(page);
    const { activePageId: pageId, pageRevision: expectedPageRevision } = document;
    await save({ operation: 'save-page', pageId, expectedPageRevision, pageTitle: page.title, overlayJson });
  }
  const others = document.pages.map(({ id }) => id).filter((id) => !added.includes(id));
  // If that page has been deleted, the new ones stay at the end.
  if (afterPageId && others.includes(afterPageId)) {
    others.splice(others.indexOf(afterPageId) + 1, 0, ...added);
    await save({ operation: 'reorder-pages', pageIds: others });
  }
  if (!isNew) return;
  const expectedMasterRevision = document.masterPage.revision;
  await save({ operation: 'save-master', expectedMasterRevision, overlayJson: shownMaster(document, draft.master) });
  await save({ operation: 'update-document', unsaved: false });
}

/** Returns true if a picture could not be read, although it was not deleted. */
function isUnreachable(error: unknown): boolean {
  const { failureCode } = error as { failureCode?: unknown };
  return codeOf(error) === PICTURE_NOT_READ && !DELETED.includes(failureCode);
}

function imageObject({ x, y, w, h, fit, angle }: SlideDraftImage, file: { id: string; width: number; height: number }) {
  const placed = createSourceImageDescriptor(file.id, w, h, file);
  const stretched = fit === 'fill' && { scaleX: w / file.width, scaleY: h / file.height };
  return { ...placed, ...stretched, id: newObjectId(), left: x + w / 2, top: y + h / 2, angle };
}

/** A new master page contains both texts, but hidden. This shows those that the draft asks for. */
function shownMaster(
  { masterPage }: PublicDrawingDocument,
  { documentTitle, pageNumber }: NormalizedSlideDraft['master'],
) {
  const overlay = recordOf(masterPage.overlayJson);
  const objects = Array.isArray(overlay.objects) ? overlay.objects.map(recordOf) : [];
  return {
    ...overlay,
    objects: objects.map((object) => {
      if (object.sornMasterBinding === 'document-title') return { ...object, visible: documentTitle };
      if (object.sornMasterBinding !== 'page-number') return object;
      return { ...object, visible: pageNumber !== false, sornMasterPageNumberFormat: pageNumber || 'number' };
    }),
  };
}
