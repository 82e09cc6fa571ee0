/**
 * Names and access rules of the shared documents. A project has one for each of its boards, and one for their common
 * planning.
 */
import type { Database } from '../../contract.ts';

export interface Place {
  boardId: string;
  /** Null for the document with the planning. */
  canvasId: string | null;
}

export interface Access {
  role: 'owner' | 'admin' | 'editor' | 'external_editor' | 'viewer' | null;
  isDeleted: boolean;
  sharingMode: 'private' | 'preparing' | 'solo' | 'shared';
  canvases: { id: string; name: string; position: number; backupOfCanvasId: string | null }[];
}

/** How the server closes a connection. The program gets only this code and reason. */
export interface CloseReason {
  code: number;
  reason: string;
}

export const CLOSE_REASONS = {
  /** The program reconnects if it has a new token. */
  tokenInvalid: { code: 4_401, reason: 'collaboration-unavailable' },
  accessChanged: { code: 4_403, reason: 'collaboration-access-changed' },
  boardDeleted: { code: 4_410, reason: 'collaboration-board-deleted' },
  canvasDeleted: { code: 4_410, reason: 'collaboration-canvas-deleted' },
  pending: { code: 4_411, reason: 'collaboration-connection-pending' },
  reconnect: { code: 4_412, reason: 'collaboration-reconnect-required' },
  protocolInvalid: { code: 4_400, reason: 'collaboration-protocol-invalid' },
} as const satisfies Record<string, CloseReason>;

export function documentNameOf({ boardId, canvasId }: Place): string {
  return `board:${boardId}:${canvasId ? `canvas:${canvasId}` : 'project'}`;
}

/** Returns null for all other names, including the single document that projects had in earlier versions. */
export function parseDocumentName(name: string): Place | null {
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

/** Returns why the connection must end, or null if it may stay open. */
export function closeReasonOf(access: Access | null, { canvasId }: Place): CloseReason | null {
  if (!access || access.isDeleted) return CLOSE_REASONS.boardDeleted;
  if (!access.role || access.sharingMode === 'private') return CLOSE_REASONS.accessChanged;
  const isGone = canvasId !== null && !access.canvases.some(({ id }) => id === canvasId);
  return isGone ? CLOSE_REASONS.canvasDeleted : null;
}
