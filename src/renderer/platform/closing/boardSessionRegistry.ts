/** The boards that are open in this window. To close one, the caller has to name its exact session. */
import type { RendererReadySession } from '../../../shared/channels/window.ts';
import { isRendererReadySession } from '../../../shared/closing/rendererReadyFence.ts';
import { codedError, codeOf } from '../../../shared/errors/codedError.ts';
import type { FreezeClaim, Freezer, HeldWork } from './heldWork.ts';

/** Identifies a session of a board. The connection may change during a session, the epoch may not. */
export type BoardSessionIdentity = RendererReadySession;

interface Entry {
  identity: BoardSessionIdentity;
  work: HeldWork;
}

export type FreezeRefusal = { ok: false; reason: string | null };
export type FreezeAllAnswer = { ok: true; globalClaim: object; claims: FreezeClaim[] } | FreezeRefusal;
export type FreezeExactAnswer = { ok: true; claim: FreezeClaim } | FreezeRefusal;

export function createBoardSessionRegistry(freezer: Freezer) {
  const entries = new Map<string, Entry>();
  /** The freeze of all boards, if there is one. Boards that open in the meantime are frozen too. */
  let global: { claim: object; claims: FreezeClaim[]; reason: string } | null = null;

  function open(identity: BoardSessionIdentity, work: HeldWork) {
    const entry: Entry = { identity: checked(identity), work };
    if (entries.has(identity.boardId)) throw codedError('board_session_already_open');
    entries.set(identity.boardId, entry);
    global?.claims.push(freezer.freeze(work, global.reason));
    return {
      /** Call it after a reconnect: it is the same session with another connection. */
      update(next: BoardSessionIdentity) {
        if (!isSameLineage(entry.identity, next)) throw codedError('board_session_lineage_changed');
        entry.identity = checked(next);
      },
      close() {
        if (entries.get(identity.boardId) === entry) entries.delete(identity.boardId);
      },
    };
  }

  function freezeAllSessions({ reason }: { reason: string }): FreezeAllAnswer {
    if (global) return { ok: false, reason: 'board_sessions_already_frozen' };
    const claims: FreezeClaim[] = [];
    try {
      for (const { work } of entries.values()) claims.push(freezer.freeze(work, reason));
    } catch (error) {
      for (const claim of claims) freezer.releaseSessionFreeze(claim);
      return { ok: false, reason: codeOf(error) };
    }
    const claim = Object.freeze({ reason });
    global = { claim, claims, reason };
    return { ok: true, globalClaim: claim, claims };
  }

  function freezeExactSession(identity: BoardSessionIdentity, { reason }: { reason: string }): FreezeExactAnswer {
    const entry = entries.get(identity.boardId);
    if (!entry || !isSameLineage(entry.identity, identity)) return { ok: false, reason: 'board_session_not_open' };
    try {
      return { ok: true, claim: freezer.freeze(entry.work, reason) };
    } catch (error) {
      return { ok: false, reason: codeOf(error) };
    }
  }

  return {
    open,
    freezeAllSessions,
    freezeExactSession,
    releaseGlobalClaim(claim: object) {
      if (global?.claim === claim) global = null;
    },
    identities: (): BoardSessionIdentity[] => [...entries.values()].map(({ identity }) => identity),
    works: (): HeldWork[] => [...entries.values()].map(({ work }) => work),
    /** Returns false if the board is closed, or if its current session is not the given one. */
    remove(identity: BoardSessionIdentity): boolean {
      const entry = entries.get(identity.boardId);
      return !!entry && isSameLineage(entry.identity, identity) && entries.delete(identity.boardId);
    },
  };
}

export type BoardSessionRegistry = ReturnType<typeof createBoardSessionRegistry>;

function isSameLineage(held: BoardSessionIdentity, named: BoardSessionIdentity): boolean {
  return (
    held.boardId === named.boardId && held.documentId === named.documentId && held.sessionEpoch === named.sessionEpoch
  );
}

function checked(identity: BoardSessionIdentity): BoardSessionIdentity {
  if (!isRendererReadySession(identity)) throw codedError('board_session_identity_invalid');
  return Object.freeze({ ...identity });
}
