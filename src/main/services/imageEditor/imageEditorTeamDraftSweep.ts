/**
 * Deletes drafts for team boards that the account can no longer open. The server must have said so for 30 days without
 * interruption, so that neither a missing answer nor a board in the trash ever causes lost work.
 */

import { codedError } from '../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { isRecord, recordOf } from '../../../shared/records/looseValues.ts';
import { teamBoardId } from '../../../shared/teams/teamValues.ts';
import { type DraftStoreAccess, type OfAccount, readAccountRecord, writeAccountRecord } from './accountRecords.ts';

export interface StoredDraft {
  docId: string;
  draftSeq: number;
  boardId: ProjectId;
}

export interface TeamDraftSweepParts<Scope> extends DraftStoreAccess<Scope> {
  list(account: OfAccount): Promise<{ ok: boolean; drafts?: readonly StoredDraft[] }>;
  discard(request: OfAccount & { docId: string; upToSeq: number }): Promise<{ ok: boolean }>;
}

interface Sweep {
  /** Resolves to "write", "read" or "none". Any other value means that there was no answer. */
  askAccess?: (boardId: ProjectId) => Promise<unknown>;
  now?: () => number;
}

interface TeamAccessLedger {
  sweptAt: number;
  /** The first and the latest time at which the server answered "none" without interruption, by board. */
  lost: Map<string, { since: number; seen: number }>;
  asked: Map<string, number>;
}

const FILE_NAME = 'team-access.json';
const DAY = 24 * 60 * 60 * 1000;
export const TEAM_DRAFT_GRACE_MS = 30 * DAY;
/** The trash keeps boards for the same time. */
export const TEAM_DRAFT_GAP_MS = 7 * DAY;
export const TEAM_DRAFT_SWEEP_EVERY_MS = DAY / 4;
const BOARDS_PER_SWEEP = 20;

export function createTeamDraftSweep<Scope>(parts: TeamDraftSweepParts<Scope>) {
  const { scopeOf, assertCurrent, accountDir, serialized, list, discard } = parts;

  /** Returns false if a draft could not be deleted, for example because its file is open. */
  async function discardAll(account: OfAccount, drafts: readonly StoredDraft[], removed: string[]): Promise<boolean> {
    let isDone = true;
    for (const { docId, draftSeq } of drafts) {
      const isGone = await discard({ ...account, docId, upToSeq: draftSeq }).then(
        ({ ok }) => ok,
        () => false,
      );
      if (isGone) removed.push(docId);
      else isDone = false;
    }
    return isDone;
  }

  async function sweep(account: OfAccount, scope: Scope, askAccess: NonNullable<Sweep['askAccess']>, at: number) {
    assertCurrent(scope);
    const folder = accountDir(scope);
    const ledger = readLedger(await readAccountRecord(folder, FILE_NAME));
    const removed: string[] = [];
    const sinceLast = at - ledger.sweptAt;
    if (sinceLast >= 0 && sinceLast < TEAM_DRAFT_SWEEP_EVERY_MS) return { ok: true as const, swept: false, removed };

    const { drafts = [] } = await list(account);
    const boards = Map.groupBy(
      drafts.filter(({ boardId }) => isTeamBoardId(boardId)),
      ({ boardId }) => boardId,
    );
    const askedAt = (boardId: ProjectId) => ledger.asked.get(boardId) ?? 0;
    const inOrder = [...boards.keys()].sort((one, other) => askedAt(one) - askedAt(other) || (one < other ? -1 : 1));
    const next: TeamAccessLedger = { sweptAt: at, lost: new Map(), asked: new Map() };

    for (const [index, boardId] of inOrder.entries()) {
      const known = ledger.lost.get(boardId);
      const isAsked = index < BOARDS_PER_SWEEP;
      const access = isAsked ? await askAccess(boardId).catch(() => null) : null;
      assertCurrent(scope);
      if (isAsked || ledger.asked.has(boardId)) next.asked.set(boardId, isAsked ? at : askedAt(boardId));
      if (access === 'write' || access === 'read') continue;
      const count = access === 'none' ? countOn(known, at) : known;
      if (!count) continue;
      const isOver = access === 'none' && at - count.since >= TEAM_DRAFT_GRACE_MS;
      const isGone = isOver && (await discardAll(account, boards.get(boardId) ?? [], removed));
      if (!isGone) next.lost.set(boardId, count);
    }

    assertCurrent(scope);
    const { sweptAt, lost, asked } = next;
    const record = { sweptAt, lost: Object.fromEntries(lost), asked: Object.fromEntries(asked) };
    await writeAccountRecord(folder, FILE_NAME, record);
    return { ok: true as const, swept: true, removed };
  }

  return {
    async sweepTeamDrafts(account: OfAccount, { askAccess, now = Date.now }: Sweep = {}) {
      const scope = scopeOf(account);
      if (!askAccess) throw codedError('image_editor_draft_failed');
      return serialized(scope, FILE_NAME, () => sweep(account, scope, askAccess, now()));
    },
  };
}

/** Starts again if the last answer is too long ago, or if the clock was set back. */
function countOn(known: { since: number; seen: number } | undefined, at: number) {
  const isRunning = known !== undefined && known.seen <= at && at - known.seen <= TEAM_DRAFT_GAP_MS;
  return { since: isRunning ? known.since : at, seen: at };
}

function readLedger(value: unknown): TeamAccessLedger {
  const { sweptAt, lost, asked } = recordOf(value);
  const ledger: TeamAccessLedger = { sweptAt: isTime(sweptAt) ? sweptAt : 0, lost: new Map(), asked: new Map() };
  for (const [boardId, entry] of Object.entries(recordOf(lost))) {
    const { since, seen } = isRecord(entry) ? entry : {};
    if (isTeamBoardId(boardId) && isTime(since) && isTime(seen) && since <= seen)
      ledger.lost.set(boardId, { since, seen });
  }
  for (const [boardId, time] of Object.entries(recordOf(asked))) {
    if (isTeamBoardId(boardId) && isTime(time)) ledger.asked.set(boardId, time);
  }
  return ledger;
}

function isTime(value: unknown): value is number {
  return Number.isSafeInteger(value) && Number(value) >= 1;
}

function isTeamBoardId(value: unknown): boolean {
  return teamBoardId.safeParse(value).success;
}
