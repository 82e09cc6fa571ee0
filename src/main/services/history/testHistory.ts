/** For tests: the complete history service with its own database and a small server. */
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { codedError } from '../../../shared/errors/codedError.ts';
import { connect } from '../../db/localDatabase.ts';
import type { RequestJson } from '../ai/server/paidAiServerClient.ts';
import { clientAnswering, type TestAnswer, type TestCall } from '../project/testClient.ts';
import { createHistoryCoordinator } from './historyCoordinator.ts';
import { createHistoryParts } from './historyParts.ts';
import { getLocalQuerySnapshot } from './local/historyList.ts';
import { createLocalHistory } from './local/historyTable.ts';
import { createHistoryMutationServerClient } from './remote/historyMutations.ts';
import { createHistoryRetention } from './remote/historyRetention.ts';
import { createRemoteHistoryReads } from './remote/remoteHistoryReads.ts';
import { createRemoteHistoryWrites } from './remote/remoteHistoryWrites.ts';

export const USER = '0b9f5a52-6d0f-4c3e-9d5e-2f1f0a6f7c11';
/**
 * Fills the last group of a UUID with the number: 7 gives an id that ends in 000000000007.
 */
export const desktopId = (n: number) => `hist_00000000-0000-4000-8000-${String(n).padStart(12, '0')}`;
/**
 * Has 32 digits without dashes, so the same number gives a different id here than in desktopId.
 */
export const serverId = (n: number) => `hist_${String(n).padStart(32, '0')}`;

/**
 * Names the three places where a request can carry its entry ids. The small server below reads
 * them in this order.
 */
type Body = Record<string, unknown> & { historyIds?: string[]; historyId?: string; history?: { id: string } };

export interface Mutation {
  route: string;
  body: Body;
}

/**
 * Each call creates its own folder and database, so tests don't share entries. Call remove at the
 * end, or the folder stays on the disk.
 */
export function createTestHistory() {
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'history-'));
  const db = connect(path.join(folder, 'tarvex.db'));
  db.init();
  const mutations: Mutation[] = [];
  // The functions below read these fields at the time of each call, so a test can change them
  // between two steps without building the service again.
  const state = {
    userId: USER as string | null,
    generation: 1,
    isLeaseEnabled: true,
    /** The rows that the server's tables return. */
    rows: (_call: TestCall): TestAnswer => [],
    retention: null as object | null,
    /** If this returns an error, the server throws it instead of answering. */
    failure: (_mutation: Mutation): Error | null => null,
  };

  const requestJson: RequestJson = async (route, { body }) => {
    // Answered before anything is recorded, so these requests don't appear in the mutations and
    // the failure function isn't asked about them.
    if (route.endsWith('/retention')) return state.retention;
    const mutation = { route, body: body as Body };
    // Recorded before the failure is checked, so tests can also count the attempts that failed.
    mutations.push(mutation);
    const failure = state.failure(mutation);
    if (failure) throw failure;
    const { historyIds, historyId, history } = mutation.body;
    // A list comes first, then a single id, then the id of a new entry. The number of ids is also
    // the number of reported changes.
    const ids = historyIds ?? [historyId ?? history?.id];
    // Keeps what follows the last slash, so a route ending in "/delete" is answered with the
    // operation "delete".
    const operation = route.replace(/^.*\//, '');
    return { success: true, operation, replayed: false, changes: ids.length, referenceChanges: 1, historyIds: ids };
  };

  const { client, calls } = clientAnswering((call) => state.rows(call));
  // A scope is current as long as its generation matches the state. Raising the generation in a
  // test makes earlier scopes outdated, even if the user id stays the same. A missing scope is
  // never current.
  const accounts = {
    getCurrentSession: () => (state.userId ? ({ user: { id: state.userId } } as never) : null),
    captureAccountScope: () => ({ userId: state.userId, generation: state.generation }),
    isAccountScopeCurrent: (scope?: { generation: number } | null) => scope?.generation === state.generation,
  };
  const openDb = () => db;
  const local = createLocalHistory({ openDb, accounts });
  const reads = createRemoteHistoryReads(accounts);
  const parts = createHistoryParts({
    openDb,
    accounts,
    local,
    reads,
    // Without a user the result is an object with an error code, not an exception.
    openUser: async () =>
      state.userId
        ? { client, userId: state.userId, expectedAccountScope: accounts.captureAccountScope() }
        : { error: 'auth_required' },
    listLocal: (query, userId) => getLocalQuerySnapshot(query, userId, openDb),
    writes: createRemoteHistoryWrites({ accounts, mutations: createHistoryMutationServerClient(requestJson) }),
    retention: createHistoryRetention({ openDb, reads, accounts, request: requestJson }),
    findEndAssetId: async () => null,
    // Runs the write at once, without waiting or retrying.
    runWrite: async ({ write }) => write(),
    isLeaseEnabled: () => state.isLeaseEnabled,
  });
  return {
    state,
    db,
    local,
    mutations,
    calls,
    history: createHistoryCoordinator(parts),
    async remove() {
      await db.save(); // Wait for a write that may still be running.
      fs.rmSync(folder, { recursive: true });
    },
  };
}

/**
 * Fits the failure field of the state: it ignores the mutation and creates a new error for each
 * call.
 */
export const unreachable = () => codedError('paid_ai_server_timeout');
