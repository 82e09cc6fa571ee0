/** Interrupts uploads at every step. In the end, each file must be stored exactly once, with nothing left over. */
import { spawn } from 'node:child_process';
import { createHash, randomUUID } from 'node:crypto';
import { once } from 'node:events';
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { afterAll, afterEach, beforeAll, describe, expect, it, onTestFinished, vi } from 'vitest';
import type { CloudControl, Fault } from '../cloud/contract.ts';
import { startCloud } from '../cloud/start.ts';
import type { AssetUploadInput } from '../src/main/services/file/assets/upload/assetUploadContract.ts';
import { createAssetUploadRecoveryJournal } from '../src/main/services/file/assets/upload/assetUploadRecoveryJournal.ts';
import { createAssetUploadServerExecution } from '../src/main/services/file/assets/upload/assetUploadServerExecution.ts';
import { finishInterruptedUploads } from '../src/main/services/file/assets/upload/interruptedUploads.ts';
import { authSessionProvider as provider } from '../src/main/supabase/auth/authSessionProvider.ts';
import { connectToCloud, signInAs } from './support/signedInAccount.ts';

const ACQUIRE = '/api/account/write-lease/acquire';
const BEGIN = '/api/assets/upload-session/begin';
const PUT = '/users/';
const FINALIZE = '/api/assets/upload-session/finalize';
const RELEASE = '/api/account/write-lease/release';
const HOUR = 3_600_000;

const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'asset-uploads-'));
const dataFolder = path.join(folder, 'data');
/**
 * Moves the time of the cloud and of the uploads together, since both call `now` again whenever
 * they need it. Tests that add to it do not set it back, so the clock stays ahead for the tests
 * after them. This does no harm because they depend on differences and not on a certain time.
 */
let clockAheadMs = 0;
const now = () => Date.now() + clockAheadMs;
let cloud: CloudControl;

beforeAll(async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  cloud = await startCloud({ folder: path.join(folder, 'cloud'), now });
  connectToCloud(cloud, dataFolder);
  await signInAs(cloud, 'user@example.com');
});
afterEach(() => cloud.clearFaults());
afterAll(async () => {
  await cloud.stop();
  fs.rmSync(folder, { recursive: true });
});

/** Simulates a program start with this data folder, which contains the saved files. */
function startOn(userDataFolder = dataFolder) {
  // Each call creates a new journal object and a new execution, so nothing is carried over in
  // memory. What an interrupted upload left behind can only be found in the folder or on the
  // server.
  const journal = createAssetUploadRecoveryJournal({ userDataDir: userDataFolder });
  // A recovery after the start has no caller that hands it the bytes, so it reads them from a file
  // that is named by the asset id without an extension. A test has to write this file before it
  // calls `finish`.
  const loadBuffer = async ({ assetId }: { assetId: string }) => fs.readFileSync(path.join(userDataFolder, assetId));
  const execution = createAssetUploadServerExecution({ journal, loadBuffer, now });
  const scope = provider.captureAccountScope();
  return {
    ...execution,
    // `more` replaces fields of the valid input, which lets tests pass callbacks and ids or make
    // the input invalid.
    save: (text: string, more?: Partial<AssetUploadInput>) => execution.upload({ ...assetOf(text), ...more }),
    /** Finishes interrupted uploads, as the program does after signing in. */
    finish: () => finishInterruptedUploads(scope, { journal, loadBuffer, ...execution }),
  };
}

function assetOf(text: string): AssetUploadInput {
  const expectedAccountScope = provider.captureAccountScope();
  const asset = { assetId: idOf(text), buffer: Buffer.from(text), mimeType: 'image/png', fileExt: 'png' };
  return { ...asset, expectedAccountScope, expectedUserId: expectedAccountScope.userId! };
}

/**
 * The id is the checksum of the content, so a different text in each test is enough to get a
 * separate image.
 */
function idOf(text: string): string {
  return createHash('sha256').update(text).digest('hex');
}

/** Expects exactly one stored object, and no remains of the upload on the computer or the server. */
async function expectStored(text: string, userDataFolder = dataFolder): Promise<void> {
  const { userId } = provider.captureAccountScope();
  // Compares the whole list, so a missing object fails as well as a second one for the same image.
  const stored = await cloud.sql('select object_key from api.asset_objects where asset_id = $1', [idOf(text)]);
  expect(stored).toEqual([{ object_key: `users/${userId}/assets/${idOf(text)}.png` }]);
  // The folder has to exist and be empty: `readdirSync` throws if no upload has ever created it.
  expect(fs.readdirSync(path.join(userDataFolder, 'asset-upload-recovery', userId!))).toEqual([]);
  // Counts the leases of the whole cloud. A lease that another test or a parallel upload holds
  // would fail this check too.
  expect(await openLeases()).toBe(0);
}

async function openLeases(): Promise<number> {
  // The expiry is compared with the shifted clock and not with the database's own, so a lease that
  // is over after a jump in time no longer counts as open.
  const open = 'select 1 from api.write_leases where released_reason is null and expires_at > $1';
  return (await cloud.sql(open, [new Date(now())])).length;
}

describe('an upload with network errors', () => {
  const effects: Omit<Fault, 'path'>[] = [
    { effect: 'refuse' },
    { effect: 'drop-answer' },
    { effect: 'status', status: 503 },
  ];
  // Combines the five routes with the three effects into 15 cases, which both tests below use.
  const faults = [ACQUIRE, BEGIN, PUT, FINALIZE, RELEASE].flatMap((route) =>
    effects.map((effect) => ({ ...effect, path: route })),
  );

  it.each(faults)('continues after a single $effect of $path', async (fault) => {
    const text = `once ${fault.path} ${fault.effect}`;
    // One failure must be overcome within the same save, without an error for the caller.
    await cloud.fault({ ...fault, times: 1 });
    expect(await startOn().save(text)).toMatchObject({ ok: true, assetObject: { asset_id: idOf(text) } });
    await expectStored(text);
  });

  it.each(faults)('is finished by the next save after a permanent $effect of $path', async (fault) => {
    const text = `lasting ${fault.path} ${fault.effect}`;
    // Without `times`, the fault lasts until it is cleared, so retries within the save can't
    // succeed.
    await cloud.fault(fault);
    // The error must say that the outcome is uncertain, even if the last step alone failed and the
    // image is already stored. The next save, with a new execution, has to find out and complete
    // what is left.
    await expect(startOn().save(text)).rejects.toMatchObject({ mutationUncertain: true });
    await cloud.clearFaults();
    await startOn().save(text);
    await expectStored(text);
  });
});

describe('a program that is killed during an upload', () => {
  // The number of points at which the process can be killed. It has to change when an upload gets
  // more or fewer steps, otherwise the exit codes below no longer match.
  const STEPS = 15;

  async function runUntil(step: number) {
    const text = `killed before step ${step}`;
    // Each run has its own data folder and its own image, so the processes can run in parallel
    // without finding each other's journals.
    const data = path.join(folder, `run-${step}`);
    fs.mkdirSync(data);
    fs.writeFileSync(path.join(data, idOf(text)), text);
    const program = path.join(import.meta.dirname, 'support/interruptedUploadProcess.ts');
    // A real process is needed, because an exception in this one would still run cleanup code. The
    // session is passed in the environment, so all runs use the account that is signed in here.
    const run = spawn(process.execPath, [program, data, text, String(step)], {
      stdio: 'inherit',
      env: { ...process.env, TEST_SESSION: JSON.stringify(provider.getCurrentSession()) },
    });
    // Node reports the exit code null for a process that was ended by a signal, which tells a
    // killed run from one that finished or failed by itself.
    const [code] = await once(run, 'exit');
    return { text, data, code };
  }

  it('finishes the upload after the next start or with the next save, whichever step was interrupted', async () => {
    // Starts 16 runs for steps 1 to 16. The first 15 are killed, while the last one never reaches
    // its step and exits with 0, which proves that `STEPS` covers the whole upload.
    const runs = await Promise.all(Array.from({ length: STEPS + 1 }, (_, index) => runUntil(index + 1)));
    expect(runs.map(({ code }) => code)).toEqual([...Array(STEPS).fill(null), 0]);
    for (const [index, { text, data }] of runs.entries()) {
      // Before the first step nothing was logged, so only the next save can upload the image.
      if (index % 2 === 1)
        expect(await startOn(data).finish()).toMatchObject({ finished: index < STEPS ? 1 : 0, pending: 0 });
      else await startOn(data).save(text);
    }
    // Needs a loop of its own, because `expectStored` accepts no open lease at all, and the runs
    // that are not yet recovered may still hold some.
    for (const { text, data } of runs) await expectStored(text, data);
  });
});

it('runs one upload per image at a time, but uploads different images in parallel', async () => {
  const { save } = startOn();
  // One of the saves is expected to fail, so `Promise.all` would hide the outcome of the others.
  const outcomes = await Promise.allSettled([save('one'), save('one'), save('two'), save('three')]);
  // The upload that reads its file first continues.
  const refused = outcomes.flatMap((outcome, index) => (outcome.status === 'rejected' ? [{ ...outcome, index }] : []));
  expect(refused).toMatchObject([{ reason: { code: 'asset_upload_server_already_running' } }]);
  // Which of the two saves of `one` wins is not fixed, so the refused one may have index 0 or 1.
  expect(refused[0]?.index).toBeLessThan(2);
  // After the first upload has ended, the same image is accepted again and found on the server,
  // without being stored twice.
  expect(await save('one')).toMatchObject({ existingAsset: true, upload: { idempotent: true } });
  await expectStored('one');
});

it('asks for a new URL when the one for the bytes has expired', async () => {
  // Storage answers 403 for a URL that is no longer valid. Here this must lead to another attempt
  // and not count as a final refusal.
  await cloud.fault({ path: PUT, method: 'PUT', effect: 'status', status: 403, times: 1 });
  await startOn().save('slow connection');
  await expectStored('slow connection');
});

it('uploads again when the lease has expired in the meantime', async () => {
  await cloud.fault({ path: FINALIZE, effect: 'refuse' });
  await expect(startOn().save('late')).rejects.toMatchObject({ code: 'asset_upload_finalize_uncertain' });
  await cloud.clearFaults();
  // Eleven minutes have to be longer than a lease lasts. The second save finds an upload in the
  // journal that it can't continue with the old lease.
  clockAheadMs += 11 * 60_000;
  await startOn().save('late');
  await expectStored('late');
});

it('uploads again after the next start, too, when the lease has expired in the meantime', async () => {
  await cloud.fault({ path: BEGIN, effect: 'refuse' });
  await expect(startOn().save('overnight')).rejects.toMatchObject({ mutationUncertain: true });
  await cloud.clearFaults();
  clockAheadMs += 11 * 60_000;
  // `finish` gets no bytes from a caller, so the image has to be on the disk, as it would be after
  // a normal save.
  fs.writeFileSync(path.join(dataFolder, idOf('overnight')), 'overnight');
  // The start after that has no connection either.
  await cloud.fault({ path: RELEASE, effect: 'refuse' });
  // The failed attempt must keep the upload as pending. If it dropped the entry, the next start
  // would have nothing to finish.
  expect(await startOn().finish()).toMatchObject({ finished: 0, pending: 1 });
  await cloud.clearFaults();
  expect(await startOn().finish()).toMatchObject({ finished: 1, pending: 0 });
  await expectStored('overnight');
});

it('uploads although the clock of this computer is an hour ahead', async () => {
  // Only `Date` is replaced, so timers and network requests go on working. As `now` is based on
  // `Date`, the hour is subtracted again below, which leaves the cloud at the correct time while
  // the program's clock is ahead.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + HOUR });
  clockAheadMs -= HOUR;
  // Registered before the upload starts, so the clock is also restored if the test fails. Both
  // changes must be undone together.
  onTestFinished(() => {
    vi.useRealTimers();
    clockAheadMs += HOUR;
  });
  vi.spyOn(console, 'error').mockImplementation(() => {}); // The session logs that this environment can't store secrets.
  // Gets no `now`, unlike the executions of `startOn`, so it is not given the corrected time.
  await createAssetUploadServerExecution().upload(assetOf('fast clock'));
  await expectStored('fast clock');
});

it('waits until a lease expires if the server refuses to release it', async () => {
  const refusal = { status: 403, body: { error: 'account_write_lease_capability_forbidden' } };
  await cloud.fault({ path: RELEASE, effect: 'status', ...refusal });
  const retryAt = expect.any(String);
  const pending = { code: 'asset_upload_server_recovery_pending', retryAt };
  // In contrast to a network error, the server has clearly refused, so trying at once is
  // pointless. The error tells the caller when to try again, and an earlier save gets the same
  // answer.
  await expect(startOn().save('refused')).rejects.toMatchObject(pending);
  await expect(startOn().save('refused')).rejects.toMatchObject(pending);
  clockAheadMs += 11 * 60_000;
  await cloud.clearFaults();
  // The lease has now expired, so one more refusal to release must not stop the save.
  await cloud.fault({ path: RELEASE, effect: 'status', ...refusal, times: 1 });
  await startOn().save('refused');
  await expectStored('refused');
});

it('reports a refusal of the server and leaves no open upload', async () => {
  await cloud.fault({ path: BEGIN, effect: 'status', status: 403, body: { error: 'quota_exceeded' } });
  // This refusal is a definite answer: the caller gets the server's own code and status. `finish`
  // then finds nothing to repeat, so a full account does not lead to a new attempt at each start.
  await expect(startOn().save('too much')).rejects.toMatchObject({ code: 'quota_exceeded', status: 403 });
  expect(await startOn().finish()).toMatchObject({ finished: 0, pending: 0 });
});

describe('a caller that stores the ids of its upload', () => {
  const identity = () => ({ writeId: randomUUID(), beginRequestId: randomUUID(), finalizeRequestId: randomUUID() });

  it('is notified of each step, and can finish an upload whose progress it failed to store', async () => {
    // The same three ids have to be used for the save and for `settle`, since they are how the
    // upload is found again.
    const recoveryIdentity = identity();
    const phases: string[] = [];
    const onProgress = ({ phase }: { phase: string }) => {
      phases.push(phase);
      // Fails at the last notification, when the image is already stored. The save must reject all
      // the same, because the caller has not recorded the end and has to ask again with the same
      // ids.
      if (phase === 'terminal') throw new Error('disk full');
    };
    await expect(startOn().save('noted', { recoveryIdentity, onProgress })).rejects.toMatchObject({
      code: 'asset_upload_server_progress_persist_failed',
      retryWithSameRequestId: true,
    });
    expect(phases).toEqual(['admitted', 'terminal']);

    // The size belongs to the text: `noted` has 5 bytes.
    const { buffer, ...asset } = { ...assetOf('noted'), recoveryIdentity, sizeBytes: 5 };
    const settle = (changes: object = {}) => startOn().settle({ ...asset, buffer, ...changes });
    // The ids belong to one particular upload. Using them with another extension is a conflict and
    // must not change the upload.
    await expect(settle({ fileExt: 'jpg' })).rejects.toMatchObject({
      code: 'asset_upload_server_recovery_identity_conflict',
    });
    expect(await settle()).toMatchObject({
      alreadyReleased: false,
      result: { assetObject: { asset_id: idOf('noted') } },
    });
    // Settling again is allowed, but the result is handed out only once: after the release, the
    // answer is null.
    expect(await settle()).toEqual({ settled: true, alreadyReleased: true, result: null });
    await expectStored('noted');
  });

  it('is told when only the lease had to be released', async () => {
    const recoveryIdentity = identity();
    await cloud.fault({ path: RELEASE, effect: 'refuse' });
    await expect(startOn().save('only a lease', { recoveryIdentity })).rejects.toMatchObject({
      recoveryOperation: 'release',
    });
    await cloud.clearFaults();
    // Fails although the image is stored: the recovery had nothing to do but release the lease, so
    // it has no upload result to return. The special code lets the caller tell this from a real
    // failure.
    await expect(startOn().save('only a lease', { recoveryIdentity })).rejects.toMatchObject({
      code: 'asset_upload_server_recovery_completed_without_result',
    });
    await expectStored('only a lease');
  });
});

it('stops when the account signs out, and continues after it signs in again', async () => {
  // Kept before the upload, because signing out removes the current session and the test needs it
  // to sign in again.
  const session = provider.getCurrentSession()!;
  // Signs out at the first notification, when the upload has already been admitted but is not
  // finished. The journal entry must survive this until the account returns.
  const onProgress = () => void provider.clearCurrentSession();
  await expect(startOn().save('left behind', { onProgress })).rejects.toMatchObject({
    code: 'asset_upload_server_account_changed',
    mutationUncertain: true,
  });
  provider.beginSessionIncarnation(session);
  await startOn().save('left behind');
  await expectStored('left behind');
});

it.each([
  ['content that does not match its id', { buffer: Buffer.from('x') }, 'asset_upload_server_checksum_mismatch'],
  ['an empty image', { buffer: Buffer.alloc(0) }, 'asset_upload_server_input_invalid'],
  ['a path as the extension', { fileExt: '../png' }, 'asset_upload_server_input_invalid'],
  [
    'another account',
    { expectedAccountScope: { userId: randomUUID(), generation: 1 } },
    'asset_upload_server_account_changed',
  ],
])('refuses %s before anything is sent', async (_case, change, code) => {
  // Compares the number of all requests, so a lease that was acquired before the input was checked
  // would be noticed as well.
  const before = (await cloud.requests()).length;
  await expect(startOn().save('refused input', change)).rejects.toMatchObject({ code });
  expect(await cloud.requests()).toHaveLength(before);
});

it('is disabled unless its setting is exactly "1"', async () => {
  const { upload } = createAssetUploadServerExecution({ env: { ASSET_UPLOAD_SERVER_CUTOVER_ENABLED: 'true' } });
  // The empty input would be invalid, but the error is about the setting, so the setting has to be
  // checked first.
  await expect(upload({} as AssetUploadInput)).rejects.toMatchObject({ code: 'asset_upload_server_cutover_disabled' });
});
