/** Encodes the files or documents of the library that are dragged within this window. */
import { isRecord, listOf, parsedJson, textOf } from '../../../shared/records/looseValues.ts';
import type { DownloadableFile } from './transfers.ts';

export const FILE_DRAG_TYPE = 'application/x-tarvexbrd-library-files';
export const DOCUMENT_DRAG_TYPE = 'application/x-tarvexbrd-library-documents';

export type DraggedFile = DownloadableFile & { sizeBytes: number };

export function dragFiles(files: readonly DraggedFile[], transfer: DataTransfer): void {
  const dragged = files.map(({ id, boardId, name, sizeBytes }) => ({ id, boardId, name, sizeBytes }));
  transfer.setData(FILE_DRAG_TYPE, JSON.stringify(dragged));
}

/** Returns an empty list if something else was dropped. */
export function readDraggedFiles(transfer: DataTransfer): DraggedFile[] {
  return listOf(parsedJson(transfer.getData(FILE_DRAG_TYPE)))
    .filter(isRecord)
    .map(({ id, boardId, name, sizeBytes }) => ({
      id: textOf(id),
      boardId: textOf(boardId),
      name: textOf(name),
      sizeBytes: Number(sizeBytes) || 0,
    }));
}

export function dragDocuments(ids: readonly string[], transfer: DataTransfer): void {
  transfer.setData(DOCUMENT_DRAG_TYPE, JSON.stringify(ids));
}

export function readDraggedDocuments(transfer: DataTransfer): ReadonlySet<unknown> {
  return new Set(listOf(parsedJson(transfer.getData(DOCUMENT_DRAG_TYPE))));
}
