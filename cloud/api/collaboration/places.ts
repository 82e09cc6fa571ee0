/** The documents of a row: one for each of its boards, and one for the planning that these share. */
import type { Database } from '../../contract.ts';

export interface Place {
  boardId: string;
  /** Null for the document of the whole project. */
  canvasId: string | null;
}

export interface Access {
  role: 'owner' | 'admin' | 'editor' | 'external_editor' | 'viewer' | null;
  isDeleted: boolean;
  sharingMode: 'private' | 'preparing' | 'solo' | 'shared';
  canvases: { id: string; name: string; position: number; backupOfCanvasId: string | null }[];
}

/** How a connection ends that may not go on; the word is all that its program learns. */
export interface Ending {
  code: number;
  reason: string;
}

export const ENDINGS = {
  accessChanged: { code: 4_403, reason: 'collaboration-access-changed' },
  boardDeleted: { code: 4_410, reason: 'collaboration-board-deleted' },
  canvasDeleted: { code: 4_410, reason: 'collaboration-canvas-deleted' },
  pending: { code: 4_411, reason: 'collaboration-connection-pending' },
  reconnect: { code: 4_412, reason: 'collaboration-reconnect-required' },
  protocolInvalid: { code: 4_400, reason: 'collaboration-protocol-invalid' },
} as const satisfies Record<string, Ending>;

export function placeName({ boardId, canvasId }: Place): string {
  return `board:${boardId}:${canvasId ? `canvas:${canvasId}` : 'project'}`;
}

/** Null for anything else, the single document that rows once had among it. */
export function readPlace(name: string): Place | null {
  const [, boardId = '', canvasId = null] = /^board:([^:]+):(?:canvas:([^:]+)|project)$/.exec(name) ?? [];
  return boardId ? { boardId, canvasId } : null;
}

/** `userId` is null for guests, who have no role. */
export async function readAccess(database: Database, boardId: string, userId: string | null): Promise<Access | null> {
  const [row] = await database.sql<{ access: Access }>('select internal.collaboration_access($1, $2) as access', [
    boardId,
    userId,
  ]);
  return row?.access ?? null;
}

/** Why nobody may be here any longer; null while they may. */
export function endingOf(access: Access | null, { canvasId }: Place): Ending | null {
  if (!access || access.isDeleted) return ENDINGS.boardDeleted;
  if (!access.role || access.sharingMode === 'private') return ENDINGS.accessChanged;
  const isGone = canvasId !== null && !access.canvases.some(({ id }) => id === canvasId);
  return isGone ? ENDINGS.canvasDeleted : null;
}
