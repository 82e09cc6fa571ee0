/** Adds pages to slides one by one. If the import fails or is canceled, all of them are removed. */

import { codedError } from '../../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { MAX_SLIDES } from '../../../../shared/limits.ts';
import type { SlideSession } from '../session/slideSession.ts';
import { createFilledSlides } from './filledSlides.ts';
import { presetFor, type SourcePage } from './sourceFiles.ts';

export interface ImportRun {
  pages: readonly SourcePage[];
  signal: AbortSignal;
  onProgress: (done: number) => void;
}

/** Returns how many pages can be added to the slides, or to new ones. */
export function freePagesIn(session: SlideSession | null): number {
  return MAX_SLIDES - (session?.store.getState().document?.pages.length ?? 0);
}

/** Call it before the first page is added, because hundreds of pages take minutes. */
export function requireFreePages(count: number, session: SlideSession | null = null): void {
  if (count > freePagesIn(session)) throw codedError('drawing_document_page_limit_exceeded');
}

export function newImportBatchId(): string {
  return `pdfbatch_${crypto.randomUUID().replaceAll('-', '')}`;
}

export async function importIntoSlides(
  session: SlideSession,
  importBatchId: string,
  { pages, signal, onProgress }: ImportRun,
): Promise<void> {
  requireFreePages(pages.length, session);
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

/** `mediaIds` are the images that were uploaded before their pages were created. */
export async function discardPdfImport(
  session: SlideSession,
  importBatchId: string,
  uploadedMediaIds: string[] = [],
): Promise<void> {
  const answer = await session.changePages({ operation: 'rollback-pdf-import', importBatchId, uploadedMediaIds });
  if (answer.cleanupError) console.warn('[slides] pictures of a dropped import are left:', answer.cleanupError);
}

/** Returns the id of the new slides. */
export async function importAsNewSlides(boardId: ProjectId, title: string, run: ImportRun): Promise<string> {
  if (run.pages.length === 0) throw codedError('drawing_pdf_invalid');
  requireFreePages(run.pages.length);
  const importBatchId = newImportBatchId();
  const request = { boardId, title, pageSetup: { preset: presetFor(run.pages) } };
  return createFilledSlides(request, async (slides) => {
    const emptyPage = slides.document().activePageId;
    for (const [index, page] of run.pages.entries()) {
      run.signal.throwIfAborted();
      const { bytes: sourceBuffer, textLayer } = await page.read();
      run.signal.throwIfAborted();
      const change = { sourceBuffer, textLayer, importBatchId, title: page.title };
      await slides.change({ operation: 'import-pdf-page', ...change });
      if (index === 0) {
        // Not at the end: the slides may have no room for an additional page.
        const { activePageId } = slides.document();
        await slides.change({ operation: 'delete-page', pageId: emptyPage, activePageId });
      }
      run.onProgress(index + 1);
    }
    const [firstPage] = slides.document().pages;
    if (firstPage) await slides.openPage(firstPage.id);
  });
}
