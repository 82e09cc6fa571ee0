/** Finds the operation for a save request, and writes the preview that the request contains. */
import type { DrawingDocumentAnswer, DrawingDocumentSaved } from '../../../shared/channels/drawingDocument.ts';
import type { PublicDrawingDocument } from '../../../shared/drawing/drawingDocument.ts';
import { codedError, messageOf } from '../../../shared/errors/codedError.ts';
import type { LooseRecord } from '../../../shared/records/looseValues.ts';
import { bytesOf } from '../../utils/byteSlices.ts';
import type { DrawingRepository } from './repositoryContract.ts';
import { assertRevisions } from './repositoryKit.ts';

/**
 * What an operation itself returns. The other fields of the answer, such as `previewError`, are
 * added by `attachPreview` afterwards.
 */
type Saved = { document: PublicDrawingDocument } & Omit<DrawingDocumentSaved, keyof DrawingDocumentAnswer>;
/** The operations whose answer is only the document. */
type DocumentOperation = {
  /**
   * Keeps a method's name if its type fits that of `save`, and `documentOf` accepts no other name.
   * Operations such as `deletePage` are called directly in the table, because they return a whole
   * `Saved` object.
   */
  [Name in keyof DrawingRepository]: DrawingRepository[Name] extends DrawingRepository['save'] ? Name : never;
}[keyof DrawingRepository];
type SaveOperation = (repository: DrawingRepository, payload: LooseRecord) => Promise<Saved>;

const SAVE_PREVIEW = 'save-preview';

/** Selected by the `operation` field of a save request. */
const SAVE_OPERATIONS: Readonly<Record<string, SaveOperation>> = {
  '': documentOf('save'),
  'save-page': documentOf('savePage'),
  // Stores nothing itself: `saveRequested` writes the picture afterwards. The revision is compared
  // first, so that a picture of an older state is not attached to a page that has changed since.
  [SAVE_PREVIEW]: async (repository, payload) => {
    const document = await repository.load(payload.id, { pageId: payload.pageId });
    assertRevisions(['page', payload.expectedPageRevision, document.pageRevision]);
    return { document };
  },
  'save-master': documentOf('saveMaster'),
  'update-document': documentOf('updateDocument'),
  'change-document-background': documentOf('changeDocumentBackground'),
  'change-page-setup': documentOf('changePageSetup'),
  'create-page': documentOf('createPage'),
  'duplicate-page': (repository, payload) =>
    documentOf('createPage')(repository, { ...payload, sourcePageId: payload.pageId }),
  'reorder-pages': documentOf('reorderPages'),
  'delete-page': (repository, payload) => repository.deletePage(payload),
  'restore-page': documentOf('restorePage'),
  'import-pdf-page': documentOf('importRenderedPage'),
  'rollback-pdf-import': (repository, payload) => repository.rollbackImportBatch(payload),
};

const NEED_ALL_PAGES: readonly unknown[] = [
  'change-page-setup',
  'duplicate-page',
  'delete-page',
  'rollback-pdf-import',
];

/**
 * Accepts the operation unchecked: an absent, unknown or non-text value gives false, and
 * `saveRequested` refuses the invalid ones later.
 */
export function needsAllPages({ operation }: LooseRecord): boolean {
  return NEED_ALL_PAGES.includes(operation);
}

/** Returns whether the request saves only a preview. Everything else must be sent to the server. */
export function savesOnlyPreview({ operation }: LooseRecord): boolean {
  return operation === SAVE_PREVIEW;
}

/**
 * Runs the operation first and writes the preview after it. A preview that fails does not undo the
 * save; it is reported in `previewError` beside the saved document.
 */
export async function saveRequested(
  repository: DrawingRepository,
  payload: LooseRecord,
): Promise<DrawingDocumentSaved> {
  const name = payload.operation ?? '';
  // A request without an operation uses the entry '' and is a plain save. `Object.hasOwn` keeps
  // inherited names out: 'toString' would otherwise find a function of every object.
  const save = typeof name === 'string' && Object.hasOwn(SAVE_OPERATIONS, name) && SAVE_OPERATIONS[name];
  if (!save) throw codedError('drawing_document_operation_invalid');
  const saved = await save(repository, payload);
  // Read before the preview is attached, because `attachPreview` can replace the document with a
  // freshly loaded one.
  const { pageSummaryError } = saved.document;
  return {
    ...saved,
    ...(await attachPreview(repository, saved.document, previewSourceOf(payload))),
    ...(pageSummaryError && { metadataError: pageSummaryError }),
  };
}

/** Writes the image that was sent with a document, and reads the document again to get the new preview addresses. */
export async function attachPreview(
  repository: DrawingRepository,
  document: PublicDrawingDocument,
  source: unknown,
): Promise<DrawingDocumentAnswer> {
  const picture = typeof source === 'string' ? source : bytesOf(source);
  // An absent or empty picture is no error: nothing is written, and the document is returned as it
  // is.
  if (!picture?.length) return { document, previewError: null };
  const { id, activePageId } = document;
  try {
    await repository.writePagePreview(id, activePageId, picture);
    // Loading is inside the `try` as well. If it fails after the picture was written, the caller
    // still gets the document from the save, with the error beside it.
    return { document: await repository.load(id, { pageId: activePageId }), previewError: null };
  } catch (error) {
    return { document, previewError: messageOf(error) || 'drawing_document_preview_failed' };
  }
}

function previewSourceOf({ operation, previewDataUrl, sourceBuffer }: LooseRecord): unknown {
  if (operation === 'change-document-background') return null;
  // `||` also skips an empty `previewDataUrl`. An imported page then uses its source picture as
  // its preview; for other operations `sourceBuffer` is ignored.
  return previewDataUrl || (operation === 'import-pdf-page' ? sourceBuffer : null);
}

function documentOf(name: DocumentOperation): SaveOperation {
  return async (repository, payload) => ({ document: await repository[name](payload) });
}
