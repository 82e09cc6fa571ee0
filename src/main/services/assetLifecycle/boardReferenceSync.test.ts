/*
 * Runs the attempt after a save, the store of pending markers, the marker client and the replay
 * together on a real file, while requests, accounts, share state and clock come from the test.
 * createParts connects them to variables that a test may change even during a request. A save that
 * fails can leave a marker in the file; a later pass of the replay reads it, sends it again and
 * reports success through told. The current time is the fake Date plus the offset in time.
 */
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { codedError } from '../../../shared/errors/codedError.ts';
import { syncBoardReferencesWithRetry } from './boardReferenceSyncAttempt.ts';
import { createBoardReferenceSyncMarkerServerClient } from './boardReferenceSyncMarkerServerClient.ts';
import { createBoardReferenceSyncPendingStore } from './boardReferenceSyncPendingStore.ts';
import { createBoardReferenceSyncReplayService } from './boardReferenceSyncReplayService.ts';

const USER = '11111111-1111-4111-8111-111111111111';
const START = Date.parse('2026-03-04T05:06:07.000Z');
/**
 * The microseconds matter: a Date would cut them off, and a test below expects this exact text in
 * the file.
 */
const UPDATED_AT = '2026-03-04T05:06:06.123456+00:00';
const MINUTE = 60_000;

let file: string;
/**
 * Milliseconds added to Date.now(). Raising it lets time pass without firing a timer; only
 * advancing the fake timers does that.
 */
let time: number;
let scope: { userId: string | null; generation: number };
let usable: boolean;
let notify: (() => void) | undefined;
let shareState: { status: string; sharingMode: string | null };
const request = vi.fn();
const told = vi.fn();

beforeEach(() => {
  // Only these three are faked, so others, such as setImmediate, stay real and run without help
  // from the test.
  vi.useFakeTimers({ now: START, toFake: ['setTimeout', 'clearTimeout', 'Date'] });
  file = path.join(fs.mkdtempSync(path.join(os.tmpdir(), 'tarvexbrd-references-')), 'pending.json');
  time = 0;
  scope = { userId: USER, generation: 1 };
  usable = true;
  shareState = { status: 'confirmed', sharingMode: 'private' };
  request.mockReset().mockImplementation(accept);
  told.mockReset();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  fs.rmSync(path.dirname(file), { recursive: true, force: true });
});

async function accept(_route: string, { body }: { body: { boardId: string; revision: number } }) {
  const { boardId, revision } = body;
  return { success: true, boardId, revision, referenceCount: 0, replayed: false };
}
const refusal = (status: number, code = `http_${status}`) => codedError(code, { status });

/**
 * One object serves as account scope provider and as session source. Its functions read the
 * variables at each call, so a test changes the account by assigning scope.
 */
const accounts = {
  captureAccountScope: () => ({ ...scope }),
  // A new generation makes an earlier scope outdated even if the user is the same.
  isAccountScopeCurrent: (given: typeof scope) =>
    given.userId === scope.userId && given.generation === scope.generation,
  isCurrentSessionUsable: () => usable,
  subscribeSessionChanges: (listener: (notice: never) => void) => {
    notify = () => listener({ usable, userId: scope.userId } as never);
    return () => {};
  },
};

/**
 * Builds fresh instances on the same file and clock, so a second call within a test acts like a
 * restart: what the first instances held in memory is not passed on.
 */
function createParts() {
  const nowMs = () => Date.now() + time;
  const pendingStore = createBoardReferenceSyncPendingStore({
    filePath: file,
    now: () => new Date(nowMs()).toISOString(),
  });
  const markerClient = createBoardReferenceSyncMarkerServerClient({
    requestJsonImpl: request,
    accountScopeProviderImpl: accounts as never,
  });
  const replay = createBoardReferenceSyncReplayService({
    sessions: accounts as never,
    pendingStore,
    markerClient,
    nowMs,
    getUserWriteContext: () =>
      usable && scope.userId
        ? ({ userId: scope.userId, client: {}, expectedAccountScope: { ...scope } } as never)
        : null,
    runWrite: ({ write }) => Promise.resolve(write({} as never)) as never,
    readShareMetadata: async (_client, rows) =>
      new Map((rows as { id: string }[]).map(({ id }) => [id, { ...shareState } as never])),
    localCache: { markBoardReferencesSyncedInSqlite: vi.fn().mockResolvedValue({ ok: true }) },
    sendToMainWindow: told,
  });
  const sync = (boardId = 'board-1', changes: object = {}) =>
    syncBoardReferencesWithRetry(
      { userId: USER, boardId, revision: 1, expectedUpdatedAt: UPDATED_AT, ...changes },
      {
        markerClient,
        pendingStore,
        accountScopeProvider: accounts as never,
        scheduleReplay: replay.scheduleBoardReferenceSyncReplay,
        nowMs,
        // A wait ends at once and only moves the clock, so a test can read the total waiting time
        // from time.
        sleep: async (ms) => {
          time += ms;
        },
      },
    );
  return { pendingStore, replay, sync };
}
/**
 * Reads the file itself and not the store, to see what a restart would find. A missing file makes
 * this throw, so an empty list means a file without records.
 */
const stored = () => JSON.parse(fs.readFileSync(file, 'utf8')).records;
const reports = () => vi.mocked(console.warn).mock.calls.map(([, context]) => context);

describe('right after a save', () => {
  it('repeats a quick failure with the same request and leaves nothing behind', async () => {
    request.mockRejectedValueOnce(refusal(503)).mockRejectedValueOnce(new TypeError('fetch failed'));
    const { sync } = createParts();
    expect(await sync()).toMatchObject({ ok: true, row: { references_synced_revision: 1 } });
    const bodies = request.mock.calls.map(([, { body }]) => body);
    expect(new Set(bodies.map((body) => JSON.stringify(body))).size).toBe(1);
    expect(bodies).toHaveLength(3);
    // The sum of the two waits between the three requests.
    expect(time).toBe(1_600);
    expect(stored()).toEqual([]);
  });

  // Each case names the failure, the number of requests and the number of records left. Only the
  // 503 is repeated at once. The two 409 answers differ by their code alone: a deleted object
  // leaves the record, a newer revision removes it.
  it.each([
    ['keeps the request for later after an outage', refusal(503), 3, 1],
    ['keeps a blocked request without an immediate retry', refusal(403), 1, 1],
    [
      'keeps the request for the replay if an object was deleted',
      refusal(409, 'board_reference_writer_v2_asset_not_live'),
      1,
      1,
    ],
    ['drops the request if there is a newer revision', refusal(409, 'board_reference_writer_v2_conflict'), 1, 0],
    ['drops the request if its data was refused', refusal(422, 'board_reference_writer_v2_data_rejected'), 1, 0],
  ])('%s', async (_case, failure, requests, kept) => {
    request.mockRejectedValue(failure);
    const { sync } = createParts();
    await expect(sync()).rejects.toBe(failure);
    expect(request).toHaveBeenCalledTimes(requests);
    expect(stored()).toHaveLength(kept);
    // attempts counts the whole call of sync, not its requests: it is 1 even after the three
    // requests of the 503 case.
    if (kept) expect(stored()[0]).toMatchObject({ attempts: 1, updatedAt: UPDATED_AT });
    else expect(reports()).toContainEqual(expect.objectContaining({ code: 'pending_record_dropped' }));
  });

  it('ignores an answer that arrives after an account change', async () => {
    request.mockImplementation((route, options) => {
      // The request still succeeds, but its account is no longer current. The answer is refused
      // without another request, and the record stays.
      scope = { userId: null, generation: 2 };
      return accept(route, options);
    });
    const { sync } = createParts();
    await expect(sync()).rejects.toThrow('auth_account_changed');
    expect(request).toHaveBeenCalledTimes(1);
    expect(stored()).toHaveLength(1);
  });
});

describe('the file of pending markers', () => {
  it('keeps the latest revision of each board, and removes the oldest board above the limit', async () => {
    const { pendingStore } = createParts();
    const entry = { accountUserId: USER, revision: 5, updatedAt: UPDATED_AT, referenceClaims: [] };
    // This records 201 boards with a limit of 200, so board-0 has to go.
    for (let index = 0; index <= 200; index += 1) {
      await pendingStore.recordPendingBoardReferenceSync({ ...entry, boardId: `board-${index}` });
    }
    expect(stored()).toHaveLength(200);
    expect(stored()[0].boardId).toBe('board-1');
    const older = await pendingStore.recordPendingBoardReferenceSync({ ...entry, boardId: 'board-1', revision: 4 });
    expect(older).toEqual({ ok: false, reason: 'pending_record_older_revision' });
  });

  it('renames a file of a newer version before it writes its own', async () => {
    fs.writeFileSync(file, '{"version":2,"records":["of a newer program"]}');
    // A 403 leaves a record behind, which forces the store to write its own file.
    request.mockRejectedValue(refusal(403));
    await createParts()
      .sync()
      .catch(() => {});
    expect(stored()).toHaveLength(1);
    const aside = fs.readdirSync(path.dirname(file)).find((name) => name.endsWith('.unreadable'));
    expect(fs.readFileSync(path.join(path.dirname(file), aside!), 'utf8')).toContain('newer program');
  });

  it('is not overwritten while it cannot be read', async () => {
    // A directory in place of the file makes reading fail for a reason other than bad content. The
    // save must succeed all the same, and the directory must stay where it is.
    fs.mkdirSync(file);
    const { pendingStore, sync } = createParts();
    expect(await sync()).toMatchObject({ ok: true });
    expect(await pendingStore.clearPendingBoardReferenceSync({ boardId: 'board-1' })).toMatchObject({ ok: false });
    expect(fs.statSync(file).isDirectory()).toBe(true);
  });
});

describe('the replay', () => {
  // Leaves a marker for each board through failing saves, then lets requests succeed again and
  // forgets the earlier calls. The added minute makes the markers due for the next pass.
  async function addPendingMarkers(...boardIds: string[]) {
    request.mockRejectedValue(refusal(503));
    const { sync } = createParts();
    for (const boardId of boardIds) await sync(boardId).catch(() => {});
    request.mockReset().mockImplementation(accept);
    time += MINUTE;
  }

  it('completes after a restart what a save could not, with the identical request', async () => {
    request.mockRejectedValue(refusal(503));
    await createParts()
      .sync()
      .catch(() => {});
    // Taken out before mockReset, which empties the list of calls.
    const [sent] = request.mock.calls;
    request.mockReset().mockImplementation(accept);
    time += MINUTE;

    const { replay } = createParts();
    expect(replay.startBoardReferenceSyncReplay()).toEqual({ started: true, startDelayMs: 5_000 });
    expect(replay.startBoardReferenceSyncReplay()).toEqual({ started: false, reason: 'already-started' });
    await vi.advanceTimersByTimeAsync(5_000);
    // The timer only starts the pass. Its asynchronous work may end later, so the result is
    // awaited.
    await vi.waitFor(() => expect(told).toHaveBeenCalledOnce());
    expect(told).toHaveBeenCalledWith({ boardId: 'board-1', revision: 1, accountUserId: USER });
    expect(request.mock.calls[0]![1].body).toEqual(sent![1].body);
    expect(stored()).toEqual([]);
  });

  it('sends five at a time and stops at an error that blocks them all', async () => {
    await addPendingMarkers('1', '2', '3', '4', '5', '6');
    const { replay } = createParts();
    expect(await replay.replayPendingBoardReferenceSyncs({ reason: 'test' })).toMatchObject({ due: 5 });
    expect(stored()).toHaveLength(1);
    await addPendingMarkers('7');
    request.mockRejectedValue(refusal(403));
    const pass = await createParts().replay.replayPendingBoardReferenceSyncs();
    // Two markers are waiting but there is one result, because the pass ends at the first 403. The
    // attempts of both stay at the 1 from their saves.
    expect(pass).toMatchObject({ results: [{ status: 'failed', failureClass: 'blocked' }] });
    expect(stored().map(({ attempts }: { attempts: number }) => attempts)).toEqual([1, 1]);
  });

  // The marker is dropped once the board is known to be shared or gone. While the state is
  // unavailable, it stays for a later pass.
  it.each([
    ['a shared board', { status: 'confirmed', sharingMode: 'shared' }, 'collaboration-authority', 0],
    ['a deleted board', { status: 'not_found', sharingMode: null }, 'board-absent', 0],
    ['an unanswered question', { status: 'unavailable', sharingMode: null }, 'authority-unconfirmed', 1],
  ])('sends nothing for %s', async (_case, state, status, kept) => {
    await addPendingMarkers('1');
    shareState = state;
    const pass = await createParts().replay.replayPendingBoardReferenceSyncs();
    expect(pass).toMatchObject({ results: [{ boardId: '1', status }] });
    expect(request).not.toHaveBeenCalled();
    expect(stored()).toHaveLength(kept);
  });

  it('still sends what is older than a day, and gives up after several failures', async () => {
    await addPendingMarkers('1', '2');
    // This adds 60 hours, so both markers are well over a day old.
    time += 60 * 60 * MINUTE; // The computer was asleep.
    request.mockImplementation((route, options) => {
      return options.body.boardId === '1' ? accept(route, options) : Promise.reject(refusal(503));
    });
    const { replay } = createParts();
    const statuses: string[][] = [];
    while (stored().length > 0 && statuses.length < 10) {
      const pass = await replay.replayPendingBoardReferenceSyncs();
      statuses.push(pass.ok ? pass.results.map(({ status }) => status) : []);
      time += 60 * MINUTE;
    }
    // Board 1 is done in the first pass. Board 2 fails in four passes and is given up in the
    // fifth, which empties the file and ends the loop. The limit of 10 only keeps a loop without
    // progress from running forever.
    expect(statuses).toEqual([['synced', 'failed'], ['failed'], ['failed'], ['failed'], ['gave-up']]);
  });

  it('is scheduled for the user who signed in during a pass', async () => {
    const other = '22222222-2222-4222-8222-222222222222';
    await addPendingMarkers('1');
    await createParts().pendingStore.recordPendingBoardReferenceSync({
      accountUserId: other,
      boardId: '2',
      revision: 1,
      updatedAt: UPDATED_AT,
      referenceClaims: [],
    });
    const { replay } = createParts();
    usable = false;
    replay.startBoardReferenceSyncReplay();
    usable = true;
    // The account changes while the first user's request is running, and the notice arrives before
    // the pass has ended. The marker of the new user must still get a pass.
    request.mockImplementationOnce(async () => {
      scope = { userId: other, generation: 2 };
      notify?.();
      throw refusal(409, 'auth_account_changed');
    });
    await replay.replayPendingBoardReferenceSyncs();
    await vi.advanceTimersByTimeAsync(15_000);
    await vi.waitFor(() => expect(told).toHaveBeenCalledWith(expect.objectContaining({ accountUserId: other })));
    // The first user's marker is kept, since its request failed only because of the account
    // change.
    expect(stored()).toMatchObject([{ boardId: '1' }]);
  });
});
