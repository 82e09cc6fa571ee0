/*
 * Runs the outbox, the upload coordinator and the background pass together over a temporary folder
 * and a simulated server, and checks what a window receives and what stays recorded. The tests
 * build these objects with startRun. Calling it twice in one test stands for a restart, because
 * both runs share the folder and the server while their memory is separate. Results arrive through
 * the window's send function and collect in an array, which the tests wait on before they
 * acknowledge, retry or remove an image. The folder, server and account scope are module variables
 * that are renewed before each test.
 */
import { randomUUID } from 'node:crypto';
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { AssetLocalFirstResult } from '../../../../shared/channels/assetLocalFirst.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { createAssetLocalFirstOutbox } from './assetLocalFirstOutbox.ts';
import { createAssetLocalFirstUploadCoordinator } from './assetLocalFirstUploadCoordinator.ts';
import { createTestServer, sha256, USER } from './testUploads.ts';
import { createUnfinishedUploads } from './unfinishedUploads.ts';

const PLACE = { x: 0, y: 0, width: 100, height: 100 };
const UNCONFIRMED = 'asset_local_first_cleanup_unconfirmed';

let folder: string;
let images: string;
let scope: { userId: string; generation: number };
let server: ReturnType<typeof createTestServer>;
const scheduleCleanup = vi.fn();

beforeEach(() => {
  folder = fs.mkdtempSync(path.join(os.tmpdir(), 'tarvexbrd-local-first-'));
  images = path.join(folder, 'assets', 'images');
  fs.mkdirSync(images, { recursive: true });
  scope = { userId: USER, generation: 1 };
  server = createTestServer();
  // The mock is shared by all tests, so its calls and answers are reset first. Cleanup fails by
  // default, which keeps a removed image in the outbox until a test makes the cleanup succeed.
  scheduleCleanup.mockReset().mockRejectedValue(codedError(UNCONFIRMED));
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});
afterEach(() => {
  vi.restoreAllMocks();
  fs.rmSync(folder, { recursive: true, force: true });
});

/**
 * Reads the scope variable at the time of the call, so a test can switch the account under a
 * coordinator that already exists by assigning a new scope.
 */
const accounts = {
  isAccountScopeCurrent: (given: { userId: string | null; generation: number } | null | undefined) =>
    given?.userId === scope.userId && given.generation === scope.generation,
};

/** Simulates one run of the program with one window. */
function startRun(options: { maxPending?: number } = {}) {
  // The outbox gets the same folder in each run of a test, so a later run finds the records that
  // an earlier one left.
  const outbox = createAssetLocalFirstOutbox({ userDataDir: folder });
  const coordinator = createAssetLocalFirstUploadCoordinator({
    ...options,
    outbox,
    accounts,
    scheduleCleanup,
    processInstanceId: randomUUID(),
    uploadRemote: server.uploadRemote,
    settleRemote: server.settleRemote,
    // Keeps the order that the coordinator relies on: the hook, which creates the outbox record,
    // is awaited before the file is written. The asset id is the hash of the bytes, so the size
    // and hash check passes when the file is read again later.
    async prepareLocal({ sourceBytes, mimeType, beforeLocalPublish }) {
      const bytes = sourceBytes ?? Buffer.alloc(0);
      const assetId = sha256(bytes);
      const filePath = path.join(images, `${assetId}.png`);
      await beforeLocalPublish?.({ assetId, filePath, mimeType, fileExt: 'png', sizeBytes: bytes.length });
      fs.writeFileSync(filePath, bytes);
      return { localPrepareMs: 1 } as never;
    },
  });
  const results: AssetLocalFirstResult[] = [];
  const window = {
    processId: 1,
    routingId: 1,
    windowPageId: 1,
    // The push returns the new length, which is at least 1, so this reports true and the result
    // counts as delivered.
    send: (result: AssetLocalFirstResult) => !!results.push(result),
  };
  // The transfer id, the bytes and the node id all come from the name. The same name therefore
  // repeats a transfer, and different names give images with different asset ids.
  const start = (name: string) =>
    coordinator.start(
      {
        expectedUserId: USER,
        expectedAccountScope: { ...scope },
        transferId: name,
        bytes: Buffer.from(name),
        mimeType: 'image/png',
        boardId: 'board-1',
        nodeId: `node-${name}`,
        geometry: PLACE,
      },
      window,
    );
  // Copies the account scope at the time of the call. A request built before an account change
  // keeps naming the old account.
  const requestFor = ({ operationId, transferId }: { operationId: string; transferId: string }) => ({
    operationId,
    transferId,
    boardId: 'board-1',
    expectedUserId: USER,
    expectedAccountScope: { ...scope },
  });
  const list = () =>
    coordinator.listRecoverable({ boardId: 'board-1', expectedUserId: USER, expectedAccountScope: { ...scope } });
  // Waits for an exact number. The array only grows, so a surplus result makes the wait fail too.
  const told = (count: number) => vi.waitFor(() => expect(results).toHaveLength(count));
  // A result is sent before the write lease is released. Tests that read the released state, or
  // count uploads at the end, must wait for this as well as for the result.
  const idle = () => vi.waitFor(() => expect(coordinator.inspect().remote.active).toBe(0));
  const acknowledge = (answer: { operationId: string; transferId: string }, decision: 'committed' | 'rejected') =>
    coordinator.acknowledge({ ...answer, decision }, window);
  // The tests call pass by hand, so delays between attempts can be counted in passes instead of
  // time.
  const { pass } = createUnfinishedUploads({
    outbox,
    coordinator,
    sessions: {
      ...accounts,
      isCurrentSessionUsable: () => true,
      captureAccountScope: () => ({ ...scope }),
      getSessionIncarnation: () => 1,
    },
    finishInterrupted: vi.fn().mockResolvedValue({}),
  });
  return { outbox, coordinator, window, results, start, requestFor, list, told, idle, acknowledge, pass };
}

it('shows an image immediately, uploads it, and removes the record once the board has saved it', async () => {
  const run = startRun();
  const answer = await run.start('one');
  expect(answer).toMatchObject({ transferId: 'one', assetId: sha256(Buffer.from('one')), mimeType: 'image/png' });
  // A repeated start with the same content joins the first one. It adds neither a second result
  // nor a second upload, which the peak of 1 at the end confirms.
  expect(await run.start('one')).toEqual(answer);
  await run.told(1);
  expect(run.results[0]).toMatchObject({ status: 'succeeded', createdRemoteAsset: true, ...server.objects });
  await run.idle();
  expect((await run.list()).records).toMatchObject([{ state: 'succeeded_unacked', serverReleaseState: 'settled' }]);

  // The refused commit is not remembered as a decision, so the same acknowledgement can succeed
  // once the intent is recorded.
  await expect(run.acknowledge(answer, 'committed')).rejects.toThrow('asset_local_first_promotion_intent_required');
  await run.coordinator.markPromotionIntent(run.requestFor(answer));
  // Once the intent is recorded, the position is fixed, and even a move by 5 is refused.
  const moved = { ...run.requestFor(answer), geometry: { ...PLACE, x: 5 } };
  await expect(run.coordinator.updateGeometry(moved)).rejects.toThrow('asset_local_first_outbox_lineage_changed');
  expect(await run.acknowledge(answer, 'committed')).toMatchObject({ ok: true, duplicate: false });
  // The transfer and its record are gone by now. This answer comes from the remembered decisions,
  // which also reveal the contradiction in the next call.
  expect(await run.acknowledge(answer, 'committed')).toMatchObject({ duplicate: true });
  await expect(run.acknowledge(answer, 'rejected')).rejects.toThrow('asset_local_first_ack_conflict');
  expect(await run.list()).toEqual({ records: [], maintenance: [], issues: [] });
  expect(run.coordinator.inspect()).toMatchObject({ pending: 0, remote: { peak: 1 } });
});

it('uploads five at a time, and accepts the others without waiting', async () => {
  const run = startRun();
  const go = server.pause();
  const names = Array.from({ length: 12 }, (_, index) => `picture-${index}`);
  await Promise.all(names.map(run.start));
  // Starting resolves before the upload ends, so all 12 starts finish while the server is paused.
  // Five uploads hold the slots and 12 - 5 = 7 wait.
  expect(run.coordinator.inspect().remote).toMatchObject({ active: 5, queued: 7 });
  expect(run.results).toEqual([]);
  go();
  await run.told(12);
  expect(server.objects.size).toBe(12);
});

it('accepts new images although many stored ones wait for their board, for example after an undo', async () => {
  const run = startRun({ maxPending: 1 });
  const first = await run.start('one');
  // This wait matters. Until its upload has succeeded, the first image counts towards the limit of
  // 1, and the second start would be refused.
  await run.told(1);
  await run.start('two');
  await run.told(2);
  await run.coordinator.markPromotionIntent(run.requestFor(first));
  expect(await run.acknowledge(first, 'committed')).toMatchObject({ ok: true });
});

describe('a failed upload', () => {
  // A refusal is a definite answer, so the retry takes new ids. After a lost answer the server may
  // have stored the image, so the retry must repeat the old ids to be recognized as the same
  // write.
  it.each([
    ['refused', 'asset_local_first_remote_failed', false],
    ['lost', 'asset_local_first_remote_uncertain', true],
  ] as const)('that was %s is retried with the right ids', async (fault, errorCode, keepsIds) => {
    const run = startRun();
    server.faults.push(fault);
    const answer = await run.start('one');
    await run.told(1);
    expect(run.results[0]).toMatchObject({ status: 'failed', errorCode });
    // Rejecting a failed upload ends the live transfer but keeps its record, which the retry below
    // needs.
    expect(await run.acknowledge(answer, 'rejected')).toMatchObject({ retainedForRetry: true });
    const retried = await run.coordinator.retry(run.requestFor(answer), run.window);
    expect(retried.bytes).toEqual(Buffer.from('one'));
    await run.told(2);
    expect(run.results[1]).toMatchObject({ status: 'succeeded' });
    const [first, second] = server.uploads.map(({ recoveryIdentity }) => recoveryIdentity?.writeId);
    expect(first === second).toBe(keepsIds);
    await run.idle();
    await expect(run.coordinator.retry(run.requestFor(answer), run.window)).rejects.toThrow('retry_invalid');
  });

  // The lease is released after the upload itself, so a failure there must not turn a stored image
  // into a failed one. The record still ends as settled.
  it('counts as successful if only releasing its lease failed', async () => {
    const run = startRun();
    server.faults.push('release');
    await run.start('one');
    await run.idle();
    expect(run.results).toMatchObject([{ status: 'succeeded' }]);
    expect((await run.list()).records).toMatchObject([{ serverReleaseState: 'settled' }]);
  });
});

describe('after a restart', () => {
  // Leaves a run in the middle of its uploads. It waits until the admissions are in the outbox,
  // because the next run sees only what was stored, and then lets the server drop the old clients.
  async function crashDuring(...names: string[]) {
    const run = startRun();
    server.pause();
    const answers = await Promise.all(names.map(run.start));
    // At most five uploads run at once. With seven names, five records get an admission and two
    // stay without one.
    const admitted = Math.min(names.length, 5);
    const admissions = async () => (await run.outbox.list(USER)).records.filter(({ admission }) => admission);
    await vi.waitFor(async () => expect(await admissions()).toHaveLength(admitted));
    server.forgetClients();
    return answers;
  }

  it('lets a window take over its images with their bytes, and receive the results', async () => {
    const [answer] = await crashDuring('one');
    const run = startRun();
    const listed = await run.list();
    expect(listed.records).toMatchObject([{ state: 'uploading', geometry: PLACE, serverReleaseState: 'none' }]);
    // The record contains the path of the local file, but the list given to a window must not
    // reveal it.
    expect(JSON.stringify(listed)).not.toContain(folder);
    const request = run.requestFor(answer!);
    // Two simultaneous requests must share one takeover: both get the same answer, and a single
    // result follows.
    const [first, second] = await Promise.all([
      run.coordinator.resume(request, run.window),
      run.coordinator.resume(request, run.window),
    ]);
    expect(first).toEqual(second);
    expect(first).toMatchObject({ recovered: true, bytes: Buffer.from('one') });
    await run.told(1);
    expect(run.results[0]).toMatchObject({ status: 'succeeded' });
    const foreign = { ...request, boardId: 'board-2' };
    await expect(run.coordinator.resume(foreign, run.window)).rejects.toThrow('asset_local_first_account_changed');
  });

  it('marks an image without a file as failed instead of losing it silently', async () => {
    const [answer] = await crashDuring('one');
    // Without the file the bytes can't be sent again. The record has to stay in the list with its
    // error, so that the window can still tell the user about it.
    fs.rmSync(path.join(images, `${answer!.assetId}.png`));
    const run = startRun();
    const failure = 'asset_local_first_local_file_unavailable';
    await expect(run.coordinator.resume(run.requestFor(answer!), run.window)).rejects.toThrow(failure);
    expect((await run.list()).records).toMatchObject([{ state: 'failed', errorCode: failure }]);
  });

  it('continues every upload without its window, also after an outage, and lets a late retry join it', async () => {
    const answers = await crashDuring('one', 'two', 'three', 'four', 'five', 'six', 'seven');
    const run = startRun();
    // Each upload takes one entry, and null means no fault. The first upload succeeds, the second
    // loses its answer, and the pass stops there with 2 uploads. The next pass sends the lost one
    // again and the 5 others, so 2 + 6 = 8 uploads store 7 objects.
    server.faults.push(null, 'lost');
    await run.pass();
    expect(server.uploads).toHaveLength(2);
    await run.pass();
    expect(server.objects.size).toBe(7);
    expect(new Set((await run.list()).records.map(({ state }) => state))).toEqual(new Set(['succeeded_unacked']));
    expect(run.coordinator.inspect().pending).toBe(0);

    const joined = await run.coordinator.retry(run.requestFor(answers[1]!), run.window);
    expect(joined).toMatchObject({ terminal: { status: 'succeeded' } });
    await run.told(1);
    expect(run.results[0]).toMatchObject({ status: 'succeeded', recovered: true });
    // Neither the late retry nor another pass uploads anything again, so the count stays at 8.
    await run.pass();
    expect(server.uploads).toHaveLength(8);
  });

  it('retries a refused upload with increasing delays, and never abandons it', async () => {
    await crashDuring('one');
    const run = startRun();
    // Eight refusals are followed by a success, which makes nine attempts. The gaps between them
    // are 1, 2, 4, 8, 16 and 32 passes and then stay at 60, so the last attempts fall on passes
    // 64, 124 and 184.
    server.faults.push(...Array(8).fill('refused'));
    const triedIn: number[] = [];
    for (let pass = 1; pass <= 200; pass += 1) {
      await run.pass();
      if (server.uploads.length > triedIn.length) triedIn.push(pass);
    }
    expect(triedIn).toEqual([1, 2, 4, 8, 16, 32, 64, 124, 184]);
    expect((await run.list()).records).toMatchObject([{ state: 'succeeded_unacked' }]);
  });

  it('uploads the other images while one never gets an answer', async () => {
    await crashDuring('one', 'two');
    const { uploadRemote } = server;
    let unanswered: string | undefined;
    // Replaced before startRun, because the coordinator takes over the function when it is
    // created. The first hash seen is kept, and a lost answer is queued right before each upload
    // of it, so the fault hits that image and not the other.
    server.uploadRemote = (upload) => {
      unanswered ??= upload.hash;
      if (upload.hash === unanswered) server.faults.push('lost');
      return uploadRemote(upload);
    };
    const run = startRun();
    await run.pass();
    // A lost answer ends a pass, so the second pass must begin with the other image for it to be
    // stored.
    await run.pass();
    expect(server.objects.size).toBe(1);
  });

  it.each([
    ['had run out', 'asset_upload_server_recovery_completed_without_result'],
    ['is granted again although it has run out', 'asset_upload_server_lease_expired'],
    ['runs out on the way', 'account_write_lease_expired'],
    ['was handed back right before the crash', 'account_write_lease_already_released'],
  ])('restarts an upload whose lease %s', async (_case, code) => {
    const [answer] = await crashDuring('one');
    const { uploadRemote } = server;
    // Only the first call fails with the given code. The second reaches the simulated server.
    server.uploadRemote = vi.fn().mockRejectedValueOnce(codedError(code)).mockImplementation(uploadRemote);
    const run = startRun();
    await run.coordinator.resume(run.requestFor(answer!), run.window);
    await run.told(1);
    expect(run.results[0]).toMatchObject({ status: 'succeeded' });
    const ids = vi.mocked(server.uploadRemote).mock.calls.map(([{ recoveryIdentity }]) => recoveryIdentity?.writeId);
    // Two different write ids show that the upload was restarted with new ids. Repeating the old
    // ones would leave a set of one.
    expect(new Set(ids).size).toBe(2);
  });
});

describe('an image that the user has removed', () => {
  it('before its upload leaves nothing behind', async () => {
    const run = startRun();
    const go = server.pause();
    // These five occupy all the slots, so the sixth image is still waiting when it is removed. Its
    // record can be deleted at once, and the server never hears of it.
    await Promise.all(['1', '2', '3', '4', '5'].map(run.start));
    const queued = await run.start('queued');
    expect(await run.coordinator.tombstone(run.requestFor(queued))).toEqual({
      ok: true,
      duplicate: false,
      removed: true,
    });
    await expect(run.coordinator.tombstone(run.requestFor(queued))).rejects.toThrow('operation_not_found');
    go();
    await run.told(5);
    await run.idle();
    expect(server.uploads).toHaveLength(5);
  });

  it('during its upload is cleaned up on the server, and no result is sent', async () => {
    const run = startRun();
    const go = server.pause();
    const answer = await run.start('one');
    // The upload is already on its way, so the record can't be deleted yet and the answer lacks
    // the removed flag. The cleanup follows when the upload ends.
    expect(await run.coordinator.tombstone(run.requestFor(answer))).toEqual({ ok: true, duplicate: false });
    go();
    await run.idle();
    expect(run.results).toEqual([]);
    expect(scheduleCleanup).toHaveBeenCalledOnce();
    // The cleanup was tried once and failed, so the record remains as maintenance, apart from the
    // images that a window may still show.
    expect(await run.list()).toMatchObject({ records: [], maintenance: [{ state: 'cleanup_pending' }] });
    expect(await run.coordinator.tombstone(run.requestFor(answer))).toEqual({ ok: true, duplicate: true });
    expect(run.coordinator.inspect().pending).toBe(0);
  });

  it('after its upload is deleted on the server, unless it existed before', async () => {
    const run = startRun();
    // The server already has this object, so the upload doesn't create it. Rejecting the image
    // must then leave the object alone, because something else may use it.
    server.objects.set(sha256(Buffer.from('found')), randomUUID());
    const found = await run.start('found');
    const made = await run.start('made');
    await run.told(2);
    expect(await run.acknowledge(found, 'rejected')).toMatchObject({ cleanupScheduled: false });
    // A rejection whose cleanup fails is not remembered, so the window can send the same decision
    // again, as it does below.
    await expect(run.acknowledge(made, 'rejected')).rejects.toThrow(UNCONFIRMED);
    scheduleCleanup.mockResolvedValue({ ok: true, scheduled: 1 });
    expect(await run.acknowledge(made, 'rejected')).toMatchObject({ cleanupScheduled: true });
    expect(await run.list()).toMatchObject({ records: [], maintenance: [] });
  });

  it('after an uncertain error is completed with its own ids', async () => {
    const run = startRun();
    server.faults.push('kept');
    const answer = await run.start('one');
    await run.told(1);
    // The record survives this rejection, so the removal that follows can still find the upload
    // and the ids it used.
    await run.acknowledge(answer, 'rejected');
    expect(await run.coordinator.tombstone(run.requestFor(answer))).toEqual({ ok: true, duplicate: false });
    await run.idle();
    expect(await run.list()).toMatchObject({ records: [], maintenance: [] });
  });
});

it('refuses results for another frame or another account', async () => {
  const run = startRun();
  const answer = await run.start('one');
  await run.told(1);
  // The same page and process but another frame. The transfer belongs to the frame that started
  // it, so this one is told that it doesn't exist.
  const other = { ...run.window, routingId: 2 };
  await expect(run.coordinator.acknowledge({ ...answer, decision: 'rejected' }, other)).rejects.toThrow('not_found');
  // Built before the account changes, so that the request still names the old scope.
  const request = run.requestFor(answer);
  scope = { userId: '22222222-2222-4222-8222-222222222222', generation: 2 };
  await expect(run.acknowledge(answer, 'committed')).rejects.toThrow('asset_local_first_account_changed');
  await expect(run.coordinator.resume(request, run.window)).rejects.toThrow('asset_local_first_account_changed');
});
