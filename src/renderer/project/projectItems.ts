/** Selects and sorts the projects of a list. */

import { isBoardReadOnly, isTeamProjectAccess, SHARED_PROJECT_ID } from '../../shared/board/access/boardAccessMode.ts';
import type { BoardRecord, ProjectRecord } from '../../shared/board/records.ts';
import type { FolderId } from '../../shared/ids.ts';

export interface ProjectItem {
  board: BoardRecord;
  folder: ProjectRecord;
}

export function projectItemsOf(folders: readonly ProjectRecord[]): ProjectItem[] {
  return folders.flatMap((folder) => folder.boards.map((board) => ({ board, folder })));
}

export type ListPlace = { kind: 'all' } | { kind: 'starred' } | { kind: 'folder'; folderId: FolderId };

export const PROJECT_ORDERS = ['edited', 'opened', 'name', 'created'] as const;
export type ProjectOrder = (typeof PROJECT_ORDERS)[number];

export function listProjects(
  folders: readonly ProjectRecord[],
  { place, order, language }: { place: ListPlace; order: ProjectOrder; language: string },
): ProjectItem[] {
  const listed = folders.filter((folder) => place.kind !== 'folder' || folder.id === place.folderId);
  const items = projectItemsOf(listed).filter(({ board }) => place.kind !== 'starred' || board.starred === true);
  const compareNames = new Intl.Collator(language, { numeric: true }).compare;
  const byName = (a: ProjectItem, b: ProjectItem) => compareNames(a.board.name, b.board.name);
  if (order === 'name') return items.sort(byName);
  // Parse the times once, not in every comparison: there may be thousands of projects.
  const times = new Map(items.map((item) => [item, timeFor(item.board, order)]));
  return items.sort((a, b) => (times.get(b) ?? 0) - (times.get(a) ?? 0) || byName(a, b));
}

export type BoardKind = 'own' | 'shared' | 'team' | 'collab' | 'local';

/** "collab" is a board of a team to which the account does not belong. */
export function kindOf({ board, folder }: ProjectItem): BoardKind {
  if (board.isOnlyHere === true) return 'local';
  if (isTeamProjectAccess(folder)) return folder.accessRole === 'external_editor' ? 'collab' : 'team';
  return isBoardReadOnly(board) || folder.id === SHARED_PROJECT_ID ? 'shared' : 'own';
}

/** Returns when the project was edited last, on a board or in one of its documents. */
export function editedAt({ updatedAt, createdAt, documentsEditedAt }: BoardRecord): number {
  return Math.max(millisecondsOf(updatedAt ?? createdAt), millisecondsOf(documentsEditedAt));
}

function timeFor(board: BoardRecord, order: Exclude<ProjectOrder, 'name'>): number {
  if (order === 'created') return millisecondsOf(board.createdAt);
  return order === 'opened' ? millisecondsOf(board.lastOpenedAt) : editedAt(board);
}

function millisecondsOf(time: string | number | null | undefined): number {
  const value = typeof time === 'string' ? Date.parse(time) : Number(time ?? 0);
  return Number.isFinite(value) ? value : 0;
}
