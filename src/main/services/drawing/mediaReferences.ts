/** Finds the images to which any stored version of a page refers. Deleting one of them would damage that version. */
import { collectNestedOverlayMediaIds } from '../../../shared/drawing/drawingDocumentRepository.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import { recordOf } from '../../../shared/records/looseValues.ts';
import type { LocalFileStorage } from '../storage/localFileStorageService.ts';

/** Searches the raw files, because invalid generations count as well. */
export async function mediaIdsOfGenerations(
  localFiles: Pick<LocalFileStorage, 'exists' | 'readJson'>,
  generations: readonly string[],
  owner: { id: string; documentId: string },
): Promise<Set<string>> {
  const records: Readonly<Record<string, unknown>>[] = [];
  for (const file of generations) {
    if (await localFiles.exists(file)) records.push(recordOf(await localFiles.readJson(file)));
  }
  const areOwn = records.every(({ id, documentId }) => id === owner.id && documentId === owner.documentId);
  if (records.length === 0 || !areOwn) throw codedError('drawing_document_media_reference_scan_failed');
  return new Set(records.flatMap(({ overlayJson }) => [...collectNestedOverlayMediaIds(overlayJson)]));
}
