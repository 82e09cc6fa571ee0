/** Which documents the page shows, and in which order. */
import type { LibraryNote, LibrarySpace } from '../../../shared/fileLibrary/libraryFiles.ts';
import type { OfficeFileKind } from '../../../shared/office/officeFiles.ts';
import { isInCategory } from '../files/fileList.ts';

export const DOCUMENT_KINDS = ['doc', 'office', 'sheet', 'slide'] as const;
/** "doc": a page; "sheet": also Excel files. */
export type DocumentKind = (typeof DOCUMENT_KINDS)[number];
export const DOCUMENT_ORDERS = ['recent', 'name'] as const;
export type DocumentOrder = (typeof DOCUMENT_ORDERS)[number];

export interface MaterialRow {
  /** Its kind and its id, since the ids of two kinds could be equal. */
  id: string;
  documentId: string;
  kind: DocumentKind;
  boardId: string;
  boardName: string;
  name: string;
  /** Only pages can be in a category. */
  categoryId: string | null;
  at: number;
  icon: string | null;
  /** Of files that open in another program. */
  officeKind: OfficeFileKind | null;
}

export interface ListedDocument extends Pick<LibraryNote, 'id' | 'title'> {
  boardId: string | null;
  updatedAt: string | null;
  icon?: string | null;
  categoryId?: string | null;
  kind?: OfficeFileKind;
}

/** Leaves out documents that belong to no project of the space. */
export function rowsOf(
  kind: DocumentKind,
  documents: readonly ListedDocument[],
  boards: LibrarySpace['boards'],
): MaterialRow[] {
  const names = new Map(boards.map(({ id, name }) => [id, name]));
  return documents.flatMap(({ id, boardId, title, updatedAt, icon = null, categoryId = null, kind: officeKind }) => {
    const boardName = names.get(boardId ?? '');
    if (!id || !boardId || boardName === undefined) return [];
    const at = Date.parse(updatedAt ?? '') || 0;
    const row = { id: `${kind}:${id}`, documentId: id, kind, boardId, boardName, name: title };
    return [{ ...row, categoryId, at, icon, officeKind: officeKind ?? null }];
  });
}

export interface DocumentFilter {
  search: string;
  kind: DocumentKind | 'all';
  /** Empty for all documents. */
  category: string;
  /** Empty for all projects. */
  boardId: string;
  order: DocumentOrder;
  language: string;
}

/** Only pages are sorted into categories, so only they can be missing in one. */
export function isOfCategory(row: MaterialRow, category: string): boolean {
  return !category || (row.kind === 'doc' && isInCategory(row, category));
}

export function listDocuments(rows: readonly MaterialRow[], filter: DocumentFilter): MaterialRow[] {
  const { search, kind, category, boardId, order, language } = filter;
  const words = search.trim().toLocaleLowerCase(language);
  const has = (text: string) => text.toLocaleLowerCase(language).includes(words);
  const { compare } = new Intl.Collator(language, { numeric: true });
  return rows
    .filter(
      (row) =>
        (kind === 'all' || row.kind === kind) &&
        (!boardId || row.boardId === boardId) &&
        isOfCategory(row, category) &&
        (!words || has(row.name) || has(row.boardName)),
    )
    .sort((a, b) => (order === 'name' ? compare(a.name, b.name) : b.at - a.at || compare(a.name, b.name)));
}
