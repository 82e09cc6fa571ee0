/** Converts a presentation in the older PPT format. Each slide becomes an image with selectable text. */
import type { ProjectId } from '../../../../shared/ids.ts';
import { discardPdfImport, importAsNewSlides, importIntoSlides, newImportBatchId } from '../import/runImport.ts';
import { openSources } from '../import/sourceFiles.ts';
import type { SlideSession } from '../session/slideSession.ts';
import type { DeckImport } from './importDeck.ts';
import type { DeckRun } from './readDeck.ts';

export async function importOldDeck(
  file: File,
  { boardId, title, session }: { boardId: ProjectId; title: string; session: SlideSession | null },
  { signal, onProgress }: DeckRun,
): Promise<DeckImport> {
  const { pages, close } = await openSources([file]);
  const run = { pages, signal, onProgress: (done: number) => onProgress(done, pages.length) };
  const made = { title, omissions: [], isFlat: true };
  try {
    if (!session) return { ...made, id: await importAsNewSlides(boardId, title, run) };
    const importBatchId = newImportBatchId();
    try {
      await importIntoSlides(session, importBatchId, run);
    } catch (error) {
      await discardPdfImport(session, importBatchId);
      throw error;
    }
    return { ...made, id: session.id, pages: pages.length };
  } finally {
    close();
  }
}
