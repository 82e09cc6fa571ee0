/** Finds documents in the program that can be converted to slides: on the boards of the project and in the library. */

import type { BoardNode } from '../../../../shared/board/model.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { type SlideExtension, slideExtensionOf } from '../../../../shared/files/slideSources.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import type { LibraryItem } from '../../../../shared/library/libraryRecords.ts';
import { finiteNumberOf, textOf } from '../../../../shared/records/looseValues.ts';
import { captureAccountScope, invokeMain } from '../../../bridge/index.ts';
import { accountAssets, createAccountAssets } from '../../../project/pictures/accountAssets.ts';
import { readAllServerBoards } from '../../../project/session/readServerBoard.ts';
import { drawingSpaceOf } from '../session/drawingCalls.ts';

/**
 * Holds what the picker shows and what readDocumentSource needs to load the file.
 */
export interface DocumentSourceEntry {
  /** Consists of the source and the id of the node or library item. */
  id: string;
  source: 'board' | 'local';
  assetId: string;
  /** Includes the extension. */
  name: string;
  extension: SlideExtension;
  /**
   * 0 if the size is unknown. The picker then shows none.
   */
  sizeBytes: number;
}

/**
 * The number of library items requested per call.
 */
const PAGE = 200;

export function boardDocumentSources(nodes: readonly BoardNode[]): DocumentSourceEntry[] {
  return nodes.flatMap(({ id, type, data }) => {
    const { assetId, kind, fileName, sizeBytes } = data;
    if (type !== 'documentFileNode' || !textOf(assetId)) return [];
    // The kind comes first, then the file name: 'pptx' with the name 'Deck' gives 'pptx', and
    // 'Plan.PDF' without a kind gives 'pdf'.
    const extension = slideExtensionOf(`.${textOf(kind)}`) ?? slideExtensionOf(textOf(fileName));
    return entryOf({ id: `board:${id}`, source: 'board', assetId, name: fileName, extension, sizeBytes });
  });
}

export function localDocumentSources(items: readonly LibraryItem[]): DocumentSourceEntry[] {
  return items.flatMap(({ id, assetType, assetId, fileName, name, fileExt, fileSize }) => {
    if (assetType.toLowerCase() !== 'document' || !assetId) return [];
    // The first text with a known extension decides. With no file name, the name 'Deck' and the
    // extension '.ppt', only the third one matches.
    const extension = [fileName, name, fileExt].map((text) => slideExtensionOf(text ?? '')).find(Boolean) ?? null;
    return entryOf({
      id: `local:${id}`,
      source: 'local',
      assetId,
      name: name || fileName,
      extension,
      sizeBytes: fileSize,
    });
  });
}

/**
 * Returns one entry or none, so that `flatMap` drops documents without a supported format. The
 * loosely typed values of both sources are checked here.
 */
function entryOf({
  name: given,
  extension,
  ...entry
}: Pick<DocumentSourceEntry, 'id' | 'source'> & {
  assetId: unknown;
  name: unknown;
  extension: SlideExtension | null;
  sizeBytes: unknown;
}): DocumentSourceEntry[] {
  if (!extension) return [];
  const named = textOf(given) || 'document';
  // 'Deck' becomes 'Deck.pptx', but a name that already ends in a supported extension stays as it
  // is.
  const name = slideExtensionOf(named) ? named : `${named}.${extension}`;
  const sizeBytes = Math.max(0, finiteNumberOf(entry.sizeBytes) ?? 0);
  return [{ ...entry, assetId: textOf(entry.assetId), name, extension, sizeBytes }];
}

/**
 * If several nodes have the same asset, the entry of the last one is kept, at the position of the
 * first.
 */
export async function listBoardDocuments(boardId: ProjectId): Promise<DocumentSourceEntry[]> {
  const scope = captureAccountScope();
  // With "shared", the account's own projects are read as well.
  const ownership = drawingSpaceOf(boardId).kind === 'team' ? 'team' : 'shared';
  const boards = await readAllServerBoards(invokeMain, boardId, { scope, ownership });
  // Without any board the list fails, so that the picker offers a retry instead of claiming that
  // there are no documents.
  if (boards.length === 0) throw codedError('project_boards_unreachable');
  const entries = boardDocumentSources(boards.flatMap(({ nodes }) => (nodes ?? []) as BoardNode[]));
  // The same file can be on several boards, but is listed once.
  return [...new Map(entries.map((entry) => [entry.assetId, entry])).values()];
}

export async function listLibraryDocuments(): Promise<DocumentSourceEntry[]> {
  const items: LibraryItem[] = [];
  for (;;) {
    // The offset is the number of items received so far, so a page shorter than the limit leaves
    // no gap.
    const range = { limit: PAGE, offset: items.length };
    const page = await invokeMain('library:list-items', { filterType: 'document', ...range });
    items.push(...page.items);
    // The check for an empty page ends the loop even if `total` is higher than the number of items
    // that arrive.
    if (page.items.length === 0 || items.length >= page.total) return localDocumentSources(items);
  }
}

export async function readDocumentSource(
  { source, assetId, name, extension }: DocumentSourceEntry,
  boardId: ProjectId,
): Promise<File> {
  // Other modules detect PDFs by their MIME type.
  const type = extension === 'pdf' ? 'application/pdf' : '';
  if (source === 'board') {
    // Used if the account's own assets don't deliver the file, whatever the reason. If this fails
    // too, its error is the one that is thrown.
    const readShared = () => createAccountAssets({ sharedBoardId: boardId }).readFile(assetId);
    return new File([await accountAssets.readFile(assetId).catch(readShared)], name, { type });
  }
  const file = await invokeMain('library:read-asset', { assetId, fileExt: `.${extension}` });
  // A failed read and an answer without content lead to the same error.
  if (!file.success || !('buffer' in file) || !file.buffer) throw codedError('library_file_missing');
  return new File([new Uint8Array(file.buffer)], name, { type });
}
