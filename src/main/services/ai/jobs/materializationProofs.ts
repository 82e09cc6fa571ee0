/**
 * Records which AI results this process has found on stored boards. A finished job is acknowledged only with a proof
 * from here, because acknowledging it before its image is stored would lose the image. The proofs are kept in memory
 * only.
 */

import { randomUUID } from 'node:crypto';
import type { ProjectId } from '../../../../shared/ids.ts';
import { type LooseRecord, listOf, recordOf } from '../../../../shared/records/looseValues.ts';
import { type AccountScope, authSessionProvider } from '../../../supabase/auth/authSessionProvider.ts';
import type { RegisterDurableCollaborationAuthority } from '../../project/collaboration/connectionParts.ts';
import { containsJobResult } from '../../project/collaboration/document/materializedNodes.ts';
import type { DurableBoard } from '../../project/projectExtensions.ts';

/**
 * Age counts from when an entry was recorded, because use changes only its place in the map and
 * not its `at`.
 */
const LIFETIME_MS = 600_000;
const MAX_LOCAL_AUTHORITIES = 128;
const MAX_COLLABORATION_AUTHORITIES = 32;
/**
 * At this limit, tokens that the server has acknowledged are spared, so issuing can fail, whereas
 * the other two maps simply drop the entry used longest ago.
 */
const MAX_PROOF_TOKENS = 128;

interface Seen {
  accountScope: AccountScope;
  sessionIncarnation: number;
  at: number;
}

export interface ResultIdentity {
  accountUserId: string;
  accountScope: AccountScope;
  jobId: string;
  boardId: ProjectId;
  nodeId: string;
  assetId: string;
}

type CollaborationAuthority = Parameters<RegisterDurableCollaborationAuthority>[0];

export interface ProofToken extends ResultIdentity, Seen {
  token: string;
  /** The server has confirmed the acknowledgement; only the local row may still be outdated. */
  remoteAcked: boolean;
}

export interface MaterializationProofsOptions {
  session?: Pick<typeof authSessionProvider, 'isAccountScopeCurrent' | 'getSessionIncarnation'>;
  now?: () => number;
}

export type MaterializationProofs = ReturnType<typeof createMaterializationProofs>;

/** Each map is ordered by last use, the oldest entry first. */
export function createMaterializationProofs({
  session = authSessionProvider,
  now = Date.now,
}: MaterializationProofsOptions = {}) {
  // Keyed by the whole result, while `collaboration` is keyed by board and `tokens` by the random
  // token itself.
  const local = new Map<string, Seen>();
  const collaboration = new Map<string, Seen & CollaborationAuthority>();
  const tokens = new Map<string, ProofToken>();

  /** Records the results on a board that the server has just stored in this state. */
  function observeDurableBoardSnapshot(board: DurableBoard): boolean {
    prune();
    const { accountUserId, boardId, expectedAccountScope: accountScope } = board;
    // The candidate's values are of unknown type: `keyOf` rejects ids that aren't usable text, and
    // the board that the candidate names must be the one that was stored.
    const { jobId, nodeId, assetId, boardId: namedBoard } = recordOf(board.candidate);
    const key = keyOf({ accountUserId, accountScope, jobId, boardId, nodeId, assetId });
    if (!key || namedBoard !== boardId || !isCurrentSession(accountScope, board.expectedSessionIncarnation))
      return false;
    const identity = { jobId: String(jobId), boardId, nodeId: String(nodeId), assetId: String(assetId) };
    const matching = (listOf(board.nodes) as LooseRecord[]).filter((node) =>
      containsJobResult(recordOf(node), identity),
    );
    // Exactly one node must contain the result, and it must be the named one. With no match or
    // with two, nothing is recorded and no token can be issued from this snapshot.
    if (matching.length !== 1 || matching[0]?.id !== nodeId) return false;
    const seen = { accountScope, sessionIncarnation: board.expectedSessionIncarnation, at: now() };
    keep(local, key, seen, MAX_LOCAL_AUTHORITIES);
    return true;
  }

  /** Registers a shared document whose latest state is stored, so that it can be searched for results. */
  function registerDurableCollaborationAuthority(authority: CollaborationAuthority): boolean {
    prune();
    const { accountUserId, boardId, authorityFence, expectedAccountScope: accountScope } = authority;
    const sessionIncarnation = authority.expectedSessionIncarnation;
    const key = boardKeyOf({ accountUserId, accountScope, boardId });
    if (!key || !authorityFence.trim() || !isCurrentSession(accountScope, sessionIncarnation)) return false;
    const held = collaboration.get(key);
    // A different fence voids what was proved under the old one, so the board's tokens and
    // sightings go. With an equal fence they stay, and only the registration is renewed.
    if (held && held.authorityFence !== authorityFence) forgetBoard(key);
    keep(
      collaboration,
      key,
      { ...authority, accountScope, sessionIncarnation, at: now() },
      MAX_COLLABORATION_AUTHORITIES,
    );
    return true;
  }

  /**
   * Returns the same token for the same result until it expires. Returns null if the result was not found on a stored
   * board.
   */
  function issueMaterializationProofForDurableIdentity(identity: ResultIdentity): string | null {
    prune();
    const key = keyOf(identity);
    if (!key) return null;
    // Tokens are keyed by a random id, so finding one by its result takes a scan of at most 128
    // entries.
    const held = [...tokens.values()].find((entry) => keyOf(entry) === key);
    if (held && isCurrent(held, identity.accountScope)) return touch(tokens, held.token).token;
    if (held) tokens.delete(held.token);
    // The authority is checked first, so that a request without proof doesn't push out another
    // job's token.
    if (!hasAuthority(identity, key) || !makeRoomForToken()) return null;
    const token = randomUUID();
    const sessionIncarnation = session.getSessionIncarnation();
    // The token's lifetime starts now, not at the sighting. For a result seen at minute 0 and a
    // token issued at minute 9, the sighting expires after minute 10 and the token after minute
    // 19.
    tokens.set(token, { ...identity, token, sessionIncarnation, at: now(), remoteAcked: false });
    return token;
  }

  function resolveCurrentMaterializationProofToken(
    token: unknown,
    expected: Pick<ResultIdentity, 'accountScope' | 'accountUserId' | 'jobId'> & LooseRecord,
  ): ProofToken | null {
    prune();
    const entry = typeof token === 'string' ? tokens.get(token) : undefined;
    if (!entry || !isCurrent(entry, expected.accountScope)) return null;
    // The node id isn't compared; the returned entry contains it. An id that the caller leaves out
    // counts as a mismatch.
    const keys = ['accountUserId', 'jobId', 'boardId', 'assetId'] as const;
    return keys.every((key) => entry[key] === expected[key]) ? touch(tokens, entry.token) : null;
  }

  function markMaterializationProofRemoteAcked(token: string): void {
    // `touch` returns the stored object itself, so setting the flag changes the entry in the map.
    // An unknown token is ignored.
    if (tokens.has(token)) touch(tokens, token).remoteAcked = true;
  }

  function consumeMaterializationProofToken(token: string): void {
    const entry = tokens.get(token);
    tokens.delete(token);
    // The sighting goes too, so a further token needs a new snapshot or a registered shared
    // document that still confirms the result.
    if (entry) local.delete(keyOf(entry) ?? '');
  }

  function hasAuthority(identity: ResultIdentity, key: string): boolean {
    const seen = local.get(key);
    if (seen && isCurrent(seen, identity.accountScope)) return Boolean(touch(local, key));
    const boardKey = boardKeyOf(identity) ?? '';
    const shared = collaboration.get(boardKey);
    // A registration covers the whole board, so the shared document is asked about this result
    // each time, and only an exact `true` counts.
    if (!shared || !isCurrent(shared, identity.accountScope) || shared.verifyIdentity(identity) !== true) return false;
    return Boolean(touch(collaboration, boardKey));
  }

  /**
   * Deletes the oldest token that the server has not acknowledged: an acknowledged job can only be completed with its
   * token.
   */
  function makeRoomForToken(): boolean {
    if (tokens.size < MAX_PROOF_TOKENS) return true;
    const oldest = [...tokens.values()].find(({ remoteAcked }) => !remoteAcked);
    // If the server has acknowledged all tokens, there is nothing to delete, and the caller issues
    // none.
    return oldest !== undefined && tokens.delete(oldest.token);
  }

  function forgetBoard(boardKey: string): void {
    for (const [token, entry] of tokens) if (boardKeyOf(entry) === boardKey) tokens.delete(token);
    // The prefix can't match another board, because a board key ends with its closing bracket:
    // `["u",3,"b1"]` doesn't begin `["u",3,"b10"]["j","n","a"]`.
    for (const key of local.keys()) if (key.startsWith(boardKey)) local.delete(key);
  }

  function prune(): void {
    const oldest = now() - LIFETIME_MS;
    for (const entries of [local, collaboration, tokens] as Map<string, Seen>[]) {
      // The maps are ordered by use and not by age, so the loop can't stop at the first young
      // entry. At time 1,000,000 an entry from 400,000 stays and one from 399,999 goes.
      for (const [key, { at }] of entries) if (at < oldest) entries.delete(key);
    }
    // Only tokens are checked against the session here; `hasAuthority` checks the entries of the
    // other two maps when it uses them.
    for (const [token, entry] of tokens) if (!isCurrent(entry, entry.accountScope)) tokens.delete(token);
  }

  function isCurrent({ accountScope, sessionIncarnation }: Omit<Seen, 'at'>, asking: AccountScope): boolean {
    // Scopes are compared by value, so another object with the same user and generation counts as
    // the same account.
    const isSame = accountScope.userId === asking.userId && accountScope.generation === asking.generation;
    return isSame && isCurrentSession(accountScope, sessionIncarnation);
  }

  function isCurrentSession(scope: AccountScope, incarnation: number): boolean {
    return incarnation >= 1 && incarnation === session.getSessionIncarnation() && session.isAccountScopeCurrent(scope);
  }

  return Object.freeze({
    observeDurableBoardSnapshot,
    registerDurableCollaborationAuthority,
    issueMaterializationProofForDurableIdentity,
    resolveCurrentMaterializationProofToken,
    markMaterializationProofRemoteAcked,
    consumeMaterializationProofToken,
  });
}

/**
 * Each call of the factory creates its own maps, so a token can be resolved only by the instance
 * that issued it.
 */
export const materializationProofs = createMaterializationProofs();

/**
 * A union with `unknown` is `unknown`, so this type demands the property names but says nothing
 * about their values, which are checked at run time.
 */
type Loose<Identity> = { [Key in keyof Identity]: Identity[Key] | unknown };

/** Returns a key that starts with the key of the board. */
function keyOf(identity: Loose<ResultIdentity>): string | null {
  const boardKey = boardKeyOf(identity);
  const ids = [identity.jobId, identity.nodeId, identity.assetId];
  // For example, `["u",3,"b"]["j","n","a"]`. The JSON quoting keeps ids apart even if they contain
  // commas or quotes.
  return boardKey && ids.every(isIdText) ? `${boardKey}${JSON.stringify(ids)}` : null;
}

function boardKeyOf(place: Loose<Pick<ResultIdentity, 'accountUserId' | 'accountScope' | 'boardId'>>): string | null {
  const { userId, generation } = recordOf(place.accountScope);
  // The scope must belong to the named user, so a scope without a user yields no key.
  const isWhole = isIdText(place.accountUserId) && isIdText(place.boardId) && userId === place.accountUserId;
  return isWhole ? JSON.stringify([userId, generation, place.boardId]) : null;
}

function isIdText(value: unknown): value is string {
  // Text with outer spaces is refused and not trimmed, so that one id can't appear under two keys.
  return typeof value === 'string' && value !== '' && value === value.trim();
}

function keep<Entry>(entries: Map<string, Entry>, key: string, entry: Entry, limit: number): void {
  // Setting an existing key would leave it at its old place; deleting it first moves it to the
  // end, where the loop below reaches it last.
  entries.delete(key);
  entries.set(key, entry);
  for (const oldest of entries.keys()) {
    if (entries.size <= limit) return;
    entries.delete(oldest);
  }
}

/** Moves an existing entry to the end of the map, as the one used last. */
function touch<Entry>(entries: Map<string, Entry>, key: string): Entry {
  // The key must exist, because otherwise the cast would hide an `undefined` that is then stored.
  const entry = entries.get(key) as Entry;
  entries.delete(key);
  entries.set(key, entry);
  return entry;
}
