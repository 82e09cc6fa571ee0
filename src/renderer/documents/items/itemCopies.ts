/** Copies of documents, sheets and slides, and the projects that they can be copied to. */

import type { DocumentSpace, ItemCopyRequest } from '../../../shared/channels/itemCopy.ts';
import type { ProjectId } from '../../../shared/ids.ts';

export interface LibrarySpace {
  /** "shared" contains the projects that other users share with this one. */
  space: string;
  boards: readonly { id: string; name?: string | null; home?: boolean }[];
  writable?: boolean;
}

export interface CopyTarget {
  id: string;
  name: string;
}

/** Returns the other projects of the same space, without the hidden home project. */
export function copyTargetsFor(projectId: ProjectId, spaces: readonly LibrarySpace[]): CopyTarget[] {
  const own = spaces.find(({ space, boards }) => space !== 'shared' && boards.some(({ id }) => id === projectId));
  if (own?.writable !== true) return [];
  return own.boards
    .filter(({ id, home }) => id !== projectId && home !== true)
    .map(({ id, name }) => ({ id, name: name ?? '' }))
    .sort(
      (a, b) => a.name.localeCompare(b.name, undefined, { numeric: true }) || Number(a.id > b.id) - Number(a.id < b.id),
    );
}

const KINDS: readonly unknown[] = ['page', 'sheet', 'slides'];

/** Returns null if a required field is missing. To duplicate an item, use its own project as the target. */
export function itemCopyRequest(copy: {
  kind: string;
  itemId?: string | null;
  targetBoardId?: ProjectId | null;
  title?: string | null;
  sourceBoardId?: ProjectId | null;
  isTeam?: boolean;
  accountUserId?: string | null;
}): ItemCopyRequest | null {
  const { itemId, targetBoardId, sourceBoardId, title = null } = copy;
  if (!KINDS.includes(copy.kind) || !itemId || !targetBoardId) return null;
  const kind = copy.kind as ItemCopyRequest['kind'];
  const request = { kind, itemId, targetBoardId, title };
  if (kind !== 'slides') return request;
  if (copy.isTeam && !sourceBoardId) return null;
  const documentSpace: DocumentSpace =
    sourceBoardId && copy.isTeam ? { kind: 'team', boardId: sourceBoardId } : { kind: 'personal' };
  return { ...request, documentSpace, expectedAccountUserId: copy.accountUserId ?? null };
}
