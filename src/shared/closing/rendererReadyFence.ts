import type { RendererReadyFence, RendererReadySession } from '../channels/window.ts';
import { isRecord } from '../records/looseValues.ts';

export const FENCE_KIND = 'board-session-renderer-ready-v1';

/** Checks only the structure. Whether the fence belongs to the current session is checked when closing is prepared. */
export function isRendererReadyFence(value: unknown): value is RendererReadyFence {
  if (!isRecord(value)) return false;
  const { kind, accountUserId, accountGeneration, sessionIncarnation, deadlineAt, sessions } = value;
  return (
    kind === FENCE_KIND &&
    (accountUserId === null || isTrimmedText(accountUserId)) &&
    isCount(accountGeneration, 0) &&
    isCount(sessionIncarnation, accountUserId === null ? 0 : 1) &&
    isCount(deadlineAt, 1) &&
    Array.isArray(sessions) &&
    sessions.every(isRendererReadySession) &&
    haveSeparateKeys(sessions)
  );
}

/**
 * Checks one open board of a fence. The page uses the same check, so that it never sends a fence that would be
 * rejected.
 */
export function isRendererReadySession(value: unknown): value is RendererReadySession {
  if (!isRecord(value)) return false;
  const { connectionGeneration, sessionKey, documentId, connectionId, providerGeneration, providerSessionKey } = value;
  const wellFormed =
    isText(value.boardId) &&
    isCount(value.sessionEpoch, 1) &&
    [documentId, sessionKey, connectionId, providerSessionKey].every((text) => text === null || isText(text)) &&
    [connectionGeneration, providerGeneration].every((count) => count === null || isCount(count, 1));
  if (!wellFormed || providerSessionKey !== sessionKey) return false;
  const connected = [sessionKey, documentId, connectionId, providerGeneration].every((part) => part !== null);
  return connectionGeneration === null || connected;
}

function haveSeparateKeys(sessions: readonly RendererReadySession[]): boolean {
  const keys = sessions.flatMap(({ sessionKey }) => sessionKey ?? []);
  return new Set(keys).size === keys.length;
}

function isText(value: unknown): value is string {
  return typeof value === 'string' && value !== '';
}

function isTrimmedText(value: unknown): boolean {
  return isText(value) && value === value.trim();
}

function isCount(value: unknown, least: number): boolean {
  return Number.isSafeInteger(value) && Number(value) >= least;
}
