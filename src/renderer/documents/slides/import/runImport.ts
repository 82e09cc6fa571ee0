/** Adds pages to slides one by one. When it ends early, none of them stay. */
import { codedError, codeOf, messageOf } from '../../../../shared/errors/codedError.ts';
import { askDrawings, drawingSpaceOf } from '../session/drawingCalls.ts';
import type { SlideSession } from '../session/slideSession.ts';
import { presetFor, type SourcePage } from './sourceFiles.ts';

export interface ImportRun {
  pages: readonly SourcePage[];
  signal: AbortSignal;
  onProgress: (done: number) => void;
}

export function newImportBatchId(): string {
  return `pdfbatch_${crypto.randomUUID().replaceAll('-', '')}`;
}

export async function importIntoSlides(
  session: SlideSession,
  importBatchId: string,
  { pages, signal, onProgress }: ImportRun,
): Promise<void> {
  const known = new Set(session.store.getState().document?.pages.map(({ id }) => id));
  for (const [index, page] of pages.entries()) {
    signal.throwIfAborted();
    const { bytes: sourceBuffer, textLayer } = await page.read();
    signal.throwIfAborted();
    await session.changePages({
      operation: 'import-pdf-page',
      sourceBuffer,
      textLayer,
      importBatchId,
      title: page.title,
    });
    onProgress(index + 1);
  }
  const first = session.store.getState().document?.pages.find(({ id }) => !known.has(id));
  if (first) await session.openPage(first.id);
}

export async function discardPdfImport(session: SlideSession, importBatchId: string): Promise<void> {
  const answer = await session.changePages({ operation: 'rollback-pdf-import', importBatchId });
  if (answer.cleanupError) console.warn('[slides] pictures of a dropped import are left:', answer.cleanupError);
}

/** Nobody sees the document before all of its pages are there. Answers its id. */
export async function importAsNewSlides(boardId: string, title: string, run: ImportRun): Promise<string> {
  const [first] = run.pages;
  if (!first) throw codedError('drawing_pdf_invalid');
  const documentSpace = drawingSpaceOf(boardId);
  const importBatchId = newImportBatchId();
  const create = await askDrawings('drawing-document:create', {
    documentSpace,
    boardId,
    title,
    pageSetup: { preset: presetFor(first) },
    unsaved: true,
    fileImportPending: true,
  });
  let { document } = create;
  const { id } = document;
  const emptyPage = document.activePageId;
  try {
    for (const [index, page] of run.pages.entries()) {
      run.signal.throwIfAborted();
      const { bytes: sourceBuffer, textLayer } = await page.read();
      run.signal.throwIfAborted();
      const change = {
        operation: 'import-pdf-page',
        sourceBuffer,
        textLayer,
        importBatchId,
        title: page.title,
      } as const;
      const request = { documentSpace, id, expectedRevision: document.revision, ...change };
      ({ document } = await askDrawings('drawing-document:save', request));
      run.onProgress(index + 1);
    }
    const activePageId = document.pages.find((page) => page.id !== emptyPage)?.id ?? emptyPage;
    const removal = { operation: 'delete-page', pageId: emptyPage, activePageId } as const;
    const revision = { documentSpace, id, expectedRevision: document.revision };
    ({ document } = await askDrawings('drawing-document:save', { ...revision, ...removal }));
    await askDrawings('drawing-document:save', {
      documentSpace,
      id,
      expectedRevision: document.revision,
      operation: 'update-document',
      pageId: document.activePageId,
      unsaved: false,
    });
    return id;
  } catch (error) {
    await askDrawings('drawing-document:delete', { documentSpace, id }).catch((failure: unknown) => {
      // It stays hidden, and the next start removes it.
      console.warn('[slides] an unfinished import is left:', codeOf(failure) ?? messageOf(failure));
    });
    throw error;
  }
}
