/*
 * Runs the lease execution against a test lease server, a journal in a temporary folder and the
 * shared session provider. The transport built in `startRun` applies the next entry of `faults`,
 * notes the call in `calls` and passes it to `server`. Tests then compare three views: what was
 * called, how the server closed its leases, and which records are left in the journal. Timers and
 * the clock are faked, so a test decides when an idle hold ends or a lease expires.
 */
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { json } from 'node:stream/consumers';
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { codedError } from '../../../shared/errors/codedError.ts';
import { authSessionProvider as provider } from '../../supabase/auth/authSessionProvider.ts';
import { startTestBackEnd, testSession } from '../../supabase/auth/testBackEnd.ts';
import { refusalFrom } from '../ai/server/serverRequestError.ts';
import { createAccountWriteLeaseClient } from './accountWriteLeaseClient.ts';
import { createAccountWriteLeaseExecution, type WriteLeaseExecutionOptions } from './accountWriteLeaseExecution.ts';
import {
  createAccountWriteLeaseRecoveryJournal,
  type WriteLeaseJournalRecord,
} from './accountWriteLeaseRecoveryJournal.ts';
import { createTestLeaseServer } from './testLeaseServer.ts';

const U = '11111111-1111-4111-8111-111111111111';
const V = '22222222-2222-4222-8222-222222222222';
/**
 * The write id of a lease from an earlier run. The shutdown tests reuse it as a request id.
 */
const LEFTOVER = '33333333-3333-4333-8333-333333333333';
const HOUR = 3_600_000;

let userDataDir: string;
let server: ReturnType<typeof createTestLeaseServer>;
/** The calls that reached the server, for example "acquire" and "release completed". */
let calls: string[];
/**
 * Faults for the next calls, in order. A lost answer is thrown after the server has acted, the others instead of it.
 */
let faults: ('lost answer' | 'unreachable' | 'refused' | null)[];
const warn = vi.fn();

beforeEach(() => {
  // Timers that are not listed, such as `setInterval` and `setImmediate`, stay real.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
  userDataDir = fs.mkdtempSync(path.join(os.tmpdir(), 'leases-'));
  server = createTestLeaseServer();
  calls = [];
  faults = [];
  // The provider is shared by the whole module, so each test signs in anew and `afterEach` signs
  // out again.
  provider.beginSessionIncarnation(testSession(U));
});
afterEach(() => {
  vi.useRealTimers();
  provider.clearCurrentSession();
  fs.rmSync(userDataDir, { recursive: true });
});

/**
 * Captured at the moment of the call, so after a change of account it gives the scope of the new
 * one.
 */
const scope = () => provider.captureAccountScope();
/**
 * Each call builds a separate journal over the same folder, which is how a later run finds the
 * records of an earlier one.
 */
const journal = () => createAccountWriteLeaseRecoveryJournal({ userDataDir });
const statesLeft = async (userId = U) => (await journal().list(userId)).map(({ state }) => state);

/** Creates the lease execution of one program run. */
function startRun(options: WriteLeaseExecutionOptions = {}) {
  const client = createAccountWriteLeaseClient({
    async requestJson(route, { body }) {
      // An empty list gives `undefined`, which lets the call through just as `null` does.
      const fault = faults.shift();
      // This fault and the next are thrown before the call is noted, so such attempts are missing
      // from `calls`.
      if (fault === 'unreachable') throw new TypeError('fetch failed');
      if (fault === 'refused') throw codedError('account_locked', { status: 423 });
      const { releaseReason } = body as { releaseReason?: string };
      // Only a release has a reason in its body, which is what tells the two calls apart.
      calls.push(releaseReason ? `release ${releaseReason}` : 'acquire');
      // Must come before the lost answer is thrown, because in that case the lease has really been
      // granted or released.
      const answer = server.answer(route, body);
      if (fault === 'lost answer') throw new TypeError('fetch failed');
      // Other statuses are turned into refusals, and a route that the server does not answer
      // counts as 404.
      if (answer?.status !== 200) throw refusalFrom(answer?.status ?? 404, answer?.body);
      return answer.body;
    },
  });
  // Only shown to work with "1": a later test sets "true" and expects the leases to be off.
  const env = { PROJECT_WRITE_LEASE_ENABLED: '1' };
  const processStartedAtMs = Date.now();
  return createAccountWriteLeaseExecution({
    env,
    client,
    journal: journal(),
    processStartedAtMs,
    logger: { warn },
    ...options,
  });
}

/**
 * `live` tells whether the lease was open on the server while the write was running, not merely
 * whether one was passed in.
 */
const write = vi.fn(async (lease?: { readonly releaseCapability: string }) => ({
  success: true,
  live: server.isLive(lease?.releaseCapability),
}));

describe('a leased write', () => {
  it('shares its lease with the next one of its kind', async () => {
    const run = startRun();
    expect(await run.runProjectWrite({ write, expectedAccountScope: scope() })).toEqual({ success: true, live: true });
    await vi.advanceTimersByTimeAsync(3_000);
    expect(await run.runProjectWrite({ write, expectedAccountScope: scope() })).toEqual({ success: true, live: true });
    // The hold starts again with each write. The second write is at 3,000 ms, so the lease is
    // still open at 10,999 ms and is released at 11,000 ms, 8,000 ms after the last write.
    await vi.advanceTimersByTimeAsync(7_999);
    expect(calls).toEqual(['acquire']);
    await vi.advanceTimersByTimeAsync(1);
    // Advancing the timers starts the release but does not wait for its file access, so the
    // journal has to be polled.
    await vi.waitFor(async () => expect(await statesLeft()).toEqual([]));
    expect(calls).toEqual(['acquire', 'release completed']);
  });

  it('releases the lease as failed when it fails, and rethrows its own error', async () => {
    const run = startRun();
    const failure = new Error('conflict');
    const refused = { success: false, error: 'board_conflict' };
    // A write can fail in two ways: by rejecting, or by resolving with `success: false`. Both
    // release the lease as failed, and the caller gets the same error or result object back. No
    // timer is advanced here, so a failed write is not followed by an idle hold.
    const outcomes = [
      run.runProjectWrite({ write: () => Promise.reject(failure), expectedAccountScope: scope() }),
      run.runHistoryWrite({ write: () => refused, expectedAccountScope: scope() }),
    ];
    await expect(outcomes[0]).rejects.toBe(failure);
    await expect(outcomes[1]).resolves.toBe(refused);
    expect(server.leases.map(({ releasedAs }) => releasedAs)).toEqual(['failed', 'failed']);
    expect(await statesLeft()).toEqual([]);
  });

  it('leaves no lease open when two writes of one kind end together', async () => {
    const run = startRun();
    const input = { write, expectedAccountScope: scope() };
    // The writes overlap, so none can take over the lease of another. The server grants three, and
    // each must be released, although only a single one would be needed for a following write.
    await Promise.all([run.runProjectWrite(input), run.runProjectWrite(input), run.runProjectWrite(input)]);
    await vi.advanceTimersByTimeAsync(8_000);
    await vi.waitFor(async () => expect(await statesLeft()).toEqual([]));
    expect(server.leases.map(({ releasedAs }) => releasedAs)).toEqual(['completed', 'completed', 'completed']);
  });

  it('is refused only as long as the journal cannot record an earlier lease', async () => {
    const run = startRun();
    const input = { write, expectedAccountScope: scope() };
    await run.runProjectWrite(input);
    const folder = path.join(userDataDir, 'account-write-lease-recovery', U);
    fs.renameSync(folder, `${folder}-away`);
    // An empty file in place of the account's folder makes the journal fail. When the hold ends,
    // the release cannot be recorded, and new writes are refused until the folder is back.
    fs.writeFileSync(folder, '');
    await vi.advanceTimersByTimeAsync(8_000);
    await expect(run.runProjectWrite(input)).rejects.toMatchObject({ code: 'account_write_lease_release_pending' });
    fs.rmSync(folder);
    fs.renameSync(`${folder}-away`, folder);
    expect(await run.runProjectWrite(input)).toEqual({ success: true, live: true });
    await vi.waitFor(() => expect(server.leases[0]?.releasedAs).toBe('completed'));
  });

  it('reports a full disk instead of a failed request', async () => {
    // Only this step fails; the rest of the journal works. The caller must see `ENOSPC` itself,
    // and not the general code for a failed acquire.
    const createPrepared = () => Promise.reject(codedError('ENOSPC'));
    const run = startRun({ journal: { ...journal(), createPrepared } });
    await expect(run.runProjectWrite({ write, expectedAccountScope: scope() })).rejects.toMatchObject({
      code: 'ENOSPC',
      accountWriteLeaseBoundary: true,
    });
  });

  it('runs without lease and journal while they are switched off', async () => {
    const run = startRun({ env: { PROJECT_WRITE_LEASE_ENABLED: 'true' } });
    await run.runAssetWrite({ write, expectedAccountScope: scope() });
    // Called with no argument at all, so a write can tell that it has no lease. The empty folder
    // below shows that the journal was not touched either.
    expect(write).toHaveBeenLastCalledWith();
    expect(await run.recoverAccountWrites(scope())).toEqual({ recovered: 0, pending: 0, skipped: true });
    expect([calls, fs.readdirSync(userDataDir)]).toEqual([[], []]);
  });
});

describe('an acquire', () => {
  // Without an argument every call is a run of its own. Tests about a following write have to pass
  // the same run.
  const runAsset = (run = startRun()) => run.runAssetWrite({ write, expectedAccountScope: scope() });

  it('is sent again for the same lease when its answer was lost', async () => {
    faults = ['lost answer'];
    expect(await runAsset()).toEqual({ success: true, live: true });
    // The first attempt had already created the lease. A single entry proves that the second
    // attempt used the same write id.
    expect(server.leases).toHaveLength(1);
  });

  it('that stays uncertain cancels the write, and the next write resolves it', async () => {
    const run = startRun();
    write.mockClear();
    // The first attempt creates a lease whose answer is lost, and the second does not reach the
    // server. The journal therefore keeps a `prepared` record without a capability.
    faults = ['lost answer', 'unreachable'];
    await expect(runAsset(run)).rejects.toMatchObject({
      code: 'account_write_lease_acquire_failed',
      accountWriteLeaseBoundary: true,
      cause: { mutationUncertain: true },
    });
    expect(write).not.toHaveBeenCalled();
    expect(await statesLeft()).toEqual(['prepared']);

    await runAsset(run);
    // The first entry is the lost attempt. The next write acquires again to learn the capability
    // of that lease, releases it as failed because its write never ran, and then acquires and
    // releases its own.
    expect(calls).toEqual(['acquire', 'acquire', 'release failed', 'acquire', 'release completed']);
    expect(await statesLeft()).toEqual([]);
  });

  it('that is definitely refused is requested again by every later write', async () => {
    // One fault per write: a definite refusal is not repeated within the same write, or the first
    // write would use up both. The first refusal arrives as a cause, the second as the error
    // itself.
    faults = ['refused', 'refused'];
    const run = startRun();
    await expect(runAsset(run)).rejects.toMatchObject({ cause: { code: 'account_locked' } });
    await expect(runAsset(run)).rejects.toMatchObject({ code: 'account_locked' });
    expect(await runAsset(run)).toEqual({ success: true, live: true });
  });
});

describe('a lease of an earlier run', () => {
  /** Creates a lease that the server has granted, with the journal record of an earlier run in the given state. */
  async function leave(state: WriteLeaseJournalRecord['state'], operation: 'project_write' | 'history_write') {
    const identity = {
      version: 1,
      userId: U,
      writeId: LEFTOVER,
      operation,
      createdAt: new Date().toISOString(),
    } as const;
    // The record passes through the states in order: `prepared`, then `acquired`, then
    // `releasing`. With `prepared` the server has granted the lease, but the journal does not yet
    // know its capability.
    await journal().createPrepared({ ...identity, state: 'prepared' });
    server.answer('/write-lease/acquire', identity);
    const [{ releaseCapability, expiresAt }] = server.leases as [(typeof server.leases)[0]];
    const acquired = { ...identity, releaseCapability, expiresAt };
    if (state !== 'prepared') await journal().promoteAcquired({ ...acquired, state: 'acquired' });
    if (state === 'releasing') {
      await journal().markReleasing({ ...acquired, state: 'releasing', releaseReason: 'completed' });
    }
    // A run started after this has a `processStartedAtMs` one second later than the record's
    // `createdAt`.
    vi.setSystemTime(Date.now() + 1_000);
  }

  // A `prepared` record holds no reason and is released as failed. A `releasing` record keeps the
  // reason that was stored, here "completed".
  it.each([
    ['prepared', 'history_write', 'failed'],
    ['releasing', 'history_write', 'completed'],
    ['releasing', 'project_write', 'completed'],
  ] as const)('%s %s is released immediately', async (state, operation, releasedAs) => {
    await leave(state, operation);
    expect(await startRun().recoverAccountWrites(scope())).toEqual({ recovered: 1, pending: 0, skipped: false });
    expect(server.leases[0]?.releasedAs).toBe(releasedAs);
    expect(await statesLeft()).toEqual([]);
  });

  // An `acquired` record does not tell how its write ended. History writes wait until the lease
  // has expired, and the error names that time in `retryAt`.
  it('delays history writes until it has expired', async () => {
    await leave('acquired', 'history_write');
    const run = startRun();
    const input = { write, expectedAccountScope: scope() };
    const retryAt = server.leases[0]?.expiresAt;
    await expect(run.runHistoryWrite(input)).rejects.toMatchObject({
      code: 'account_write_lease_recovery_pending',
      retryAt,
    });
    vi.setSystemTime(Date.now() + HOUR);
    expect(await run.runHistoryWrite(input)).toEqual({ success: true, live: true });
    expect(server.leases[0]?.releasedAs).toBe('failed');
  });

  it('does not delay project writes, and stays open until it has expired', async () => {
    await leave('acquired', 'project_write');
    // Without an idle hold the new lease is released at once. The leftover one, the `null` below,
    // can then be seen to stay open beside it.
    const run = startRun({ holdIdleMs: 0 });
    const input = { write, expectedAccountScope: scope() };
    expect(await run.runProjectWrite(input)).toEqual({ success: true, live: true });
    expect(server.leases.map(({ releasedAs }) => releasedAs)).toEqual([null, 'completed']);
    vi.setSystemTime(Date.now() + HOUR);
    await run.recoverProjectWrites(scope());
    expect(server.leases[0]?.releasedAs).toBe('failed');
  });

  it('is dropped once the server rejects its capability and its lease has expired', async () => {
    await leave('releasing', 'history_write');
    // The server no longer knows the capability and refuses it. Before the expiry that is not
    // enough to drop the record; afterwards it is dropped and counted as recovered.
    server.leases.length = 0;
    const run = startRun();
    await expect(run.recoverHistoryWrites(scope())).rejects.toMatchObject({
      code: 'account_write_lease_recovery_pending',
      cause: { code: 'account_write_lease_capability_forbidden' },
    });
    vi.setSystemTime(Date.now() + HOUR);
    expect(await run.recoverHistoryWrites(scope())).toEqual({ recovered: 1, skipped: false });
    expect(await statesLeft()).toEqual([]);
  });

  it('is dropped when the server had closed it already', async () => {
    await leave('prepared', 'history_write');
    // The journal still says `prepared`, but the server has closed the lease. The record must go,
    // or it would hold up history writes for nothing.
    server.leases[0]!.releasedAs = 'failed';
    expect(await startRun().recoverHistoryWrites(scope())).toEqual({ recovered: 1, skipped: false });
    expect(await statesLeft()).toEqual([]);
  });
});

it('is kept for the next sign-in when the account has signed out', async () => {
  const run = startRun();
  await run.runProjectWrite({ write, expectedAccountScope: scope() });
  // The first account still has a held lease when the second signs in. When the hold ends, its
  // release can only be written to the journal, while the lease of the second account is released
  // normally.
  provider.beginSessionIncarnation(testSession(V));
  await run.runProjectWrite({ write, expectedAccountScope: scope() });
  await vi.advanceTimersByTimeAsync(8_000);
  await vi.waitFor(async () => expect(await statesLeft(V)).toEqual([]));
  expect(await statesLeft(U)).toEqual(['releasing']);
  expect(server.leases.map(({ releasedAs }) => releasedAs)).toEqual([null, 'completed']);

  provider.beginSessionIncarnation(testSession(U));
  expect(await run.recoverAccountWrites(scope())).toMatchObject({ recovered: 1 });
  // The reason was stored with the `releasing` record, so the release after the new sign-in still
  // says "completed".
  expect(server.leases[0]?.releasedAs).toBe('completed');
});

describe('a shutdown', () => {
  // A valid shutdown request with a deadline ten seconds away. `changes` replaces fields of the
  // fence only.
  const close = (changes = {}) => ({
    requestId: LEFTOVER,
    mainLeaseFence: {
      kind: 'board-session-renderer-ready-v1' as const,
      accountUserId: U,
      accountGeneration: 7,
      sessionIncarnation: provider.getSessionIncarnation(),
      deadlineAt: Date.now() + 10_000,
      sessions: [],
      ...changes,
    },
  });
  const runProject = (run: ReturnType<typeof startRun>) =>
    run.runProjectWrite({ write, expectedAccountScope: scope() });

  it.each([
    ['of another sign-in', { sessionIncarnation: 99 }, 'account_write_lease_renderer_fence_stale'],
    ['of another account', { accountUserId: V }, 'account_write_lease_renderer_fence_stale'],
    ['that came too late', { deadlineAt: 1 }, 'account_write_lease_renderer_deadline_exceeded'],
  ])('%s is refused, and writing continues', async (_case, changes, error) => {
    const run = startRun();
    await runProject(run);
    // The held lease is counted as pending but not given up, and the run stays open for the write
    // that follows.
    expect(await run.prepareForShutdown(close(changes))).toEqual({
      ready: false,
      pendingReleases: 1,
      skipped: false,
      error,
    });
    expect(await runProject(run)).toEqual({ success: true, live: true });
  });

  it('releases every held lease and then accepts no more writes', async () => {
    const run = startRun();
    await runProject(run);
    await run.runHistoryWrite({ write, expectedAccountScope: scope() });
    // No timer is advanced, so a shutdown does not wait for the idle hold to end.
    expect(await run.prepareForShutdown(close())).toEqual({ ready: true, pendingReleases: 0, skipped: false });
    expect(server.leases.map(({ releasedAs }) => releasedAs)).toEqual(['completed', 'completed']);
    await expect(runProject(run)).rejects.toMatchObject({ code: 'account_write_lease_shutdown_pending' });
  });

  it('does not wait long for an unreachable server; the next run releases the leases', async () => {
    const run = startRun();
    await runProject(run);
    faults = ['unreachable', 'unreachable'];
    const result = await run.prepareForShutdown(close());
    // Ready despite the open release: the journal already has the record as `releasing`, so the
    // next run can finish it.
    expect(result).toEqual({ ready: true, pendingReleases: 1, skipped: false });
    expect(await statesLeft()).toEqual(['releasing']);
    expect(await startRun().recoverAccountWrites(scope())).toMatchObject({ recovered: 1 });
  });

  it('waits for a running write up to the deadline', async () => {
    const run = startRun();
    const saving = Promise.withResolvers<{ success: boolean }>();
    const slow = run.runProjectWrite({ write: () => saving.promise, expectedAccountScope: scope() });
    // Not awaited yet, because the clock must first be moved by 50 ms to reach the deadline while
    // the write is still running.
    const result = run.prepareForShutdown(close({ deadlineAt: Date.now() + 50 }));
    await vi.advanceTimersByTimeAsync(50);
    expect(await result).toMatchObject({ error: 'account_write_lease_shutdown_write_pending', pendingReleases: 1 });
    saving.resolve({ success: true });
    await slow;
    // Running into the deadline is not final. Once the write has ended, a new request succeeds
    // with the same run.
    expect(await run.prepareForShutdown(close())).toEqual({ ready: true, pendingReleases: 0, skipped: false });
  });

  it('is not stopped by a full disk, and leaves the lease to the next run', async () => {
    const run = startRun();
    await runProject(run);
    const folder = path.join(userDataDir, 'account-write-lease-recovery', U);
    fs.renameSync(folder, `${folder}-away`);
    fs.writeFileSync(folder, '');
    expect(await run.prepareForShutdown(close())).toEqual({ ready: true, pendingReleases: 1, skipped: false });
    fs.rmSync(folder);
    fs.renameSync(`${folder}-away`, folder);
    // The release could not be recorded, so the record is still `acquired`. A later run treats it
    // as a lease whose outcome is unknown.
    expect(await statesLeft()).toEqual(['acquired']);
  });

  it('that is forced only writes the journal', async () => {
    const run = startRun();
    await runProject(run);
    // Forgets the acquire, so the empty list below proves that the forced exit sent nothing.
    calls = [];
    expect(await run.markHeldLeasesReleasingForForcedExit()).toEqual({ marked: 1, pending: 0, skipped: false });
    expect([calls, await statesLeft()]).toEqual([[], ['releasing']]);
  });

  it("follows writes that succeed although this computer's clock is an hour ahead", async () => {
    const backEnd = await startTestBackEnd();
    onTestFinished(backEnd.close);
    backEnd.clockAheadMs = -HOUR;
    // The lease server works an hour behind this process, so its expiry times lie an hour earlier
    // than the local clock would give.
    server = createTestLeaseServer({ now: () => Date.now() - HOUR });
    backEnd.handle = async (request, response) => {
      const answer = server.answer(request.url ?? '', await json(request));
      response.writeHead(answer?.status ?? 404).end(JSON.stringify(answer?.body));
    };
    vi.stubEnv('PAID_AI_SERVER_BASE_URL', backEnd.url);
    // This client uses the default transport and real HTTP requests to the address set above. The
    // `calls` and `faults` of `startRun` have no effect here.
    const run = startRun({ client: createAccountWriteLeaseClient() });
    expect(await runProject(run)).toEqual({ success: true, live: true });
    expect(await run.prepareForShutdown(close())).toMatchObject({ ready: true });
  });
});
