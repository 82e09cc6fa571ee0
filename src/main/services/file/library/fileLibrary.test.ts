/*
 * Runs uploads, downloads and views of opened files against a simulated server, `remote`, with
 * real files in a temporary folder. Each test gets a new folder and server, but library instances
 * within one test share both, so a second instance finds the journal of the first as after a
 * restart. Tests steer the server through `remote.hooks` and follow progress by polling snapshots
 * until a row reaches a state. A part whose hook returns a promise that never settles keeps its
 * upload in motion, so such a hook has to be cleared before the step that should succeed.
 */
import { randomBytes, randomUUID } from 'node:crypto';
import { mkdirSync, writeFileSync } from 'node:fs';
import { mkdir, mkdtemp, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { Readable } from 'node:stream';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { DownloadRow, UploadRow } from '../../../../shared/channels/fileLibrary.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { PART_BYTES } from '../../../../shared/fileLibrary/transferParts.ts';
import { createUnfinishedFiles } from '../../storage/unfinishedFiles.ts';
import { createFileLibrary } from './fileLibrary.ts';
import { createFileViews } from './fileViews.ts';
import { createTestLibrary } from './testLibraryServer.ts';
import { createTransferJournal } from './transferJournal.ts';
import { openSource, sourceIdentity } from './uploadSource.ts';

/**
 * Target shared by the uploads here. Tests spread it first and then add paths, so a later
 * `categoryId` or `names` in the same object takes precedence.
 */
const PLACE = { boardId: 'board', boardName: 'House', categoryId: null };

/**
 * Reassigned before each test. Helpers below read both variables when they are called, so nothing
 * may capture them while the module loads.
 */
let folder: string;
let remote: ReturnType<typeof createTestLibrary>;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'file-library-'));
  remote = createTestLibrary();
});
// An upload can still save its state while the folder is removed.
afterEach(() => rm(folder, { recursive: true, maxRetries: 10 }));

/** Creates an instance. A second one with the same folder simulates the next start of the program. */
const start = (options: { maxRows?: number } = {}) =>
  createFileLibrary({
    ...remote,
    ...options,
    journal: createTransferJournal(join(folder, 'journal')),
    pollMs: 10,
    unfinished: createUnfinishedFiles(() => join(folder, 'unfinished')),
  });
type Library = ReturnType<typeof start>;

/**
 * Random content lets a test compare the stored object byte by byte, and a second file of equal
 * size still differs. A name that is already in use overwrites that file, which some tests do on
 * purpose to change a source.
 */
async function makeFile(name: string, sizeBytes: number): Promise<{ path: string; bytes: Buffer }> {
  const path = join(folder, name);
  const bytes = randomBytes(sizeBytes);
  await writeFile(path, bytes);
  return { path, bytes };
}

/**
 * Looks at the first row alone, so it suits tests whose upload of interest is at the top of the
 * list. The row is read again after the poll succeeds and can already have moved on, so wait for
 * states that last.
 */
async function uploadUntil(library: Library, state: UploadRow['state']): Promise<UploadRow> {
  const row = async () => (await library.snapshot(remote.userId, false)).transfers[0];
  await expect.poll(async () => (await row())?.state).toBe(state);
  return (await row()) as UploadRow;
}

/**
 * Same approach for downloads. A test that starts several must dismiss the finished row first, or
 * this keeps reading the old one.
 */
async function downloadUntil(library: Library, state: DownloadRow['state']): Promise<DownloadRow> {
  const row = async () => (await library.snapshot(remote.userId, false)).downloads[0];
  await expect.poll(async () => (await row())?.state).toBe(state);
  return (await row()) as DownloadRow;
}

/**
 * A function, because `folder` has no value until the setup before a test has run.
 */
const viewFolder = () => join(folder, 'view');
/**
 * Captures the session anew at each call, so an action after a suspended and restored session uses
 * the state of that moment.
 */
const scope = () => remote.server.capture(remote.userId);

test('sends only the missing parts after a restart', async () => {
  // Gives three parts: two full ones and a last one of 5 bytes.
  const { path, bytes } = await makeFile('house.skp', 2 * PART_BYTES + 5);
  const first = start();
  // Keys end with the part number. Holding back part 3 leaves the first instance stuck with parts
  // 1 and 2 delivered, as if the program had stopped there.
  remote.hooks.onPart = (key) => (key.endsWith('/3') ? new Promise(() => {}) : undefined);
  const [id] = await first.enqueue(scope(), { ...PLACE, paths: [path] });
  await expect.poll(() => remote.sent.length).toBe(2);
  expect(first.movingUploads()).toBe(1);

  // Has to come before the second instance starts, or its part 3 would hang as well.
  remote.hooks.onPart = undefined;
  await uploadUntil(start(), 'registered');
  // Parts may finish in any order, hence the sort. Each number appearing once proves that parts 1
  // and 2 were not sent a second time.
  expect(remote.sent.sort()).toEqual([1, 2, 3].map((part) => `${id}/${part}`));
  expect(remote.objects.get(id ?? '')?.equals(bytes)).toBe(true);
});

test('recognizes the source after its drive got another device number', async () => {
  const { path: sourcePath } = await makeFile('house.skp', 10);
  const status = await stat(sourcePath);
  // The file itself stays untouched and the stored identity alone gets another device number, so
  // opening succeeds only if that number is not decisive.
  const identity = sourceIdentity(Object.assign(status, { dev: status.dev + 1 }));
  const reading = openSource({ sourcePath, identity }).then((handle) => handle.close());
  await expect(reading).resolves.toBeUndefined();
});

test('stops when the source changes, and continues after the file was restored', async () => {
  const { path, bytes } = await makeFile('plan.dwg', 1000);
  const library = start();
  remote.hooks.beforeAnswer = (action) => {
    // Keeps the size at 1000 bytes, so a comparison of sizes can't notice the change. The
    // synchronous write is finished before the answer to `begin` goes on.
    if (action === 'begin') writeFileSync(path, randomBytes(1000));
  };
  const [id = ''] = await library.enqueue(scope(), { ...PLACE, paths: [path] });
  expect(await uploadUntil(library, 'failed')).toMatchObject({ errorCode: 'file_library_source_changed' });
  expect(remote.objects.size).toBe(0);

  // The server no longer interferes, but the altered content is still on the disk, so this resume
  // must fail for the same reason.
  remote.hooks.beforeAnswer = undefined;
  await library.action(scope(), id, 'resume', path);
  expect(await uploadUntil(library, 'failed')).toMatchObject({ errorCode: 'file_library_source_changed' });
  // Restores the original bytes but gives the file a new modification time. The resume must accept
  // that, so a newer time alone may not count as a change.
  await writeFile(path, bytes);
  await library.action(scope(), id, 'resume', path);
  await uploadUntil(library, 'registered');
});

test.each([
  ['the current version of a changed file', 'restart', 'plan.dwg', 'Hall - plan.dwg'],
  ['another file that the user has chosen', 'resume', 'plan-2.dwg', 'plan-2.dwg'],
] as const)('uploads %s in place of an upload that can’t continue', async (_case, action, name, fileName) => {
  // Both cases begin with this upload of 1000 bytes under a name given by the user. A restart
  // keeps that name, while choosing another file takes over the name of the chosen one.
  const { path } = await makeFile('plan.dwg', 1000);
  const library = start();
  remote.hooks.onPart = () => new Promise(() => {});
  const [id = ''] = await library.enqueue(scope(), { ...PLACE, paths: [path], names: { [path]: 'Hall - plan.dwg' } });
  await uploadUntil(library, 'uploading');
  await library.action(scope(), id, 'pause');
  remote.hooks.onPart = undefined;
  // In the restart case the name equals that of the source, so this overwrites it with 2000 bytes.
  // In the other case it creates a second file and leaves the first alone.
  const { path: current, bytes } = await makeFile(name, 2000);
  // A plain resume notices the changed source and fails. That is the state from which the restart
  // has to work.
  if (action === 'restart') await library.action(scope(), id, 'resume');
  if (action === 'restart') await uploadUntil(library, 'failed');

  await library.action(scope(), id, action, action === 'resume' ? current : undefined);
  expect(await uploadUntil(library, 'registered')).toMatchObject({ fileName, sizeBytes: 2000 });
  const { transfers } = await library.snapshot(remote.userId, false);
  // The new upload takes the place of the old row. Its id is read from the list because the one
  // returned by `enqueue` may no longer apply.
  expect(transfers).toHaveLength(1);
  expect(remote.objects.get(transfers[0]?.id ?? '')?.equals(bytes)).toBe(true);
});

test('replaces finished uploads in a full list, and can still restart the others', async () => {
  const { path } = await makeFile('plan.dwg', 10);
  const library = start({ maxRows: 20 });
  // One file fills as many rows as needed, since the same path given several times is not merged
  // into one upload.
  const upload = (count: number) => library.enqueue(scope(), { ...PLACE, paths: Array<string>(count).fill(path) });
  await upload(1);
  const finished = await uploadUntil(library, 'registered');
  remote.hooks.onPart = () => new Promise(() => {});
  // One finished row and 20 new ones would make 21, over the limit of 20, so the finished row has
  // to give way.
  const [id = ''] = await upload(20);
  const { transfers } = await library.snapshot(remote.userId, false);
  expect(transfers).toHaveLength(20);
  expect(transfers).not.toContainEqual(expect.objectContaining({ id: finished.id }));
  // Now all 20 rows are unfinished and none may be dropped, so a single further upload is refused.
  await expect(upload(1)).rejects.toThrow('file_library_queue_full');
  // Searches by id, because the first row of a list of 20 need not be this upload.
  await expect
    .poll(async () => (await library.snapshot(remote.userId, false)).transfers.find((row) => row.id === id)?.state)
    .toBe('uploading');
  await library.action(scope(), id, 'pause');
  // The list is still full here, so a restart must reuse the room of its own row and not ask for a
  // 21st.
  await library.action(scope(), id, 'restart');
  expect(await library.prepareForShutdown(Date.now() + 60_000)).toEqual({ ready: true });
});

test('names the reason if the source can’t be read', async () => {
  const { path } = await makeFile('plan.dwg', 1000);
  const library = start();
  remote.hooks.onPart = () => new Promise(() => {});
  const [id = ''] = await library.enqueue(scope(), { ...PLACE, paths: [path] });
  await uploadUntil(library, 'uploading');
  await library.action(scope(), id, 'pause');
  // A folder at the same path means that something still exists there but can't be read as a file.
  // This gives the error for an invalid source, not the one for a changed source.
  await rm(path);
  await mkdir(path);
  await library.action(scope(), id, 'resume');
  expect(await uploadUntil(library, 'failed')).toMatchObject({ errorCode: 'file_library_source_invalid' });
});

test('keeps a paused upload paused after a restart', async () => {
  const { path } = await makeFile('house.skp', 100);
  const first = start();
  remote.hooks.onPart = () => new Promise(() => {});
  const [id = ''] = await first.enqueue(scope(), { ...PLACE, paths: [path] });
  await uploadUntil(first, 'uploading');
  await first.action(scope(), id, 'pause');
  // Shares nothing with the first instance but the journal and the server, so the paused state
  // must have been saved. Parts are still held back here, so an upload continued by mistake would
  // not slip through to the end before the check.
  const next = start();
  expect(await uploadUntil(next, 'paused')).toMatchObject({ canResume: true });
  remote.hooks.onPart = undefined;
  await next.action(scope(), id, 'resume');
  await uploadUntil(next, 'registered');
});

test('keeps the order of waiting uploads after a restart', async () => {
  // Neither ascending nor descending, so a list sorted by name would fail the test. The files are
  // also written in parallel, so their times on disk give no reliable order either.
  const names = ['e.skp', 'b.skp', 'd.skp', 'a.skp', 'f.skp', 'c.skp'];
  const files = await Promise.all(names.map((name) => makeFile(name, 100)));
  remote.hooks.onPart = () => new Promise(() => {});
  await start().enqueue(scope(), { ...PLACE, paths: files.map(({ path }) => path) });
  const { transfers } = await start().snapshot(remote.userId, false);
  expect(transfers.map(({ fileName }) => fileName)).toEqual(names);
});

test('resumes an upload although its paused attempt has not ended yet', async () => {
  const { path } = await makeFile('house.skp', 100);
  const library = start();
  remote.hooks.onPart = () => new Promise(() => {});
  const [id = ''] = await library.enqueue(scope(), { ...PLACE, paths: [path] });
  await uploadUntil(library, 'uploading');
  // The attempt in progress keeps waiting for its old promise, while the part of a new attempt now
  // goes through.
  remote.hooks.onPart = undefined;
  // Deliberately not awaited, so that the resume arrives while the pause is still being carried
  // out. Awaiting it afterwards makes a failed pause fail the test.
  const pausing = library.action(scope(), id, 'pause');
  await library.action(scope(), id, 'resume');
  await pausing;
  await uploadUntil(library, 'registered');
});

test('continues uploads when the session is usable again, but not those that the user has paused', async () => {
  const library = start();
  remote.hooks.onPart = () => new Promise(() => {});
  const paths = [(await makeFile('house.skp', 100)).path, (await makeFile('plan.dwg', 100)).path];
  // Ids come back in the order of the paths, so the first belongs to house.skp and the second to
  // plan.dwg.
  const [running = '', paused = ''] = await library.enqueue(scope(), { ...PLACE, paths });
  const states = async () => {
    const { transfers } = await library.snapshot(remote.userId, false);
    // Returns the states in a fixed order, whatever the order of the rows, so both can be checked
    // in one comparison.
    return [running, paused].map((id) => transfers.find((row) => row.id === id)?.state);
  };
  await expect.poll(states).toEqual(['uploading', 'uploading']);
  await library.action(scope(), paused, 'pause');
  remote.suspendSession();
  // Cleared while the session is suspended, so that the upload continued by `restoreSession` can
  // deliver its part at once.
  remote.hooks.onPart = undefined;
  remote.restoreSession();
  await expect.poll(states).toEqual(['registered', 'paused']);
});

/**
 * Moves the fake clock by 10 seconds and lets promise callbacks run in between. The wait before an
 * automatic retry has to fit into that time.
 */
const afterAWhile = () => vi.advanceTimersByTimeAsync(10_000);
test.each([
  ['after a lost connection', new TypeError('fetch failed'), afterAWhile],
  ['after an outage of the storage', codedError('file_library_storage_unavailable'), afterAWhile],
  [
    'when a session that expired meanwhile is usable again',
    new TypeError('fetch failed'),
    () => {
      remote.suspendSession();
      remote.restoreSession();
    },
  ],
])('retries an upload by itself %s', async (_case, failure, reconnect) => {
  // Fakes just these two timers, so file access and other timing go on as usual while the retry
  // delay can be skipped.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  // Also runs when an assertion fails, which keeps the fake timers from leaking into the tests
  // that follow.
  onTestFinished(() => void vi.useRealTimers());
  const { path } = await makeFile('house.skp', 100);
  const library = start();
  remote.hooks.beforeAnswer = (action) => {
    if (action === 'begin') throw failure;
  };
  await library.enqueue(scope(), { ...PLACE, paths: [path] });
  const upload = async () => (await library.snapshot(remote.userId, false)).transfers[0];
  // Its text doesn't ask the user to try again.
  const failed = { state: 'failed', errorCode: 'file_library_retrying' };
  await vi.waitFor(async () => expect(await upload()).toMatchObject(failed));
  // Must precede `reconnect`, because the retry it triggers would otherwise meet the same failure
  // again.
  remote.hooks.beforeAnswer = undefined;
  await reconnect();
  await vi.waitFor(async () => expect(await upload()).toMatchObject({ state: 'registered', errorCode: null }));
});

test('cancels a transfer when the answer to its admission was lost', async () => {
  const { path } = await makeFile('house.skp', 100);
  const library = start();
  remote.hooks.beforeAnswer = (action) => {
    if (action === 'begin') throw new Error('fetch failed');
  };
  const [id = ''] = await library.enqueue(scope(), { ...PLACE, paths: [path] });
  await uploadUntil(library, 'failed');
  remote.hooks.beforeAnswer = undefined;
  await library.action(scope(), id, 'cancel');
  await uploadUntil(library, 'cancelled');
  // After a lost answer the library can't know whether the server admitted the transfer. It
  // therefore asks for the status first and cancels afterwards, and the order of the last two
  // requests shows this.
  expect(remote.asked.slice(-2)).toEqual(['status', 'cancel']);
  await library.action(scope(), id, 'dismiss');
  expect((await library.snapshot(remote.userId, false)).transfers).toEqual([]);
});

test('says that only the cancellation is retried if the connection is lost meanwhile', async () => {
  const { path } = await makeFile('house.skp', 100);
  const library = start();
  remote.hooks.onPart = () => new Promise(() => {});
  const [id = ''] = await library.enqueue(scope(), { ...PLACE, paths: [path] });
  await uploadUntil(library, 'uploading');
  // Fails every request from now on, not one action, so the cancellation can't reach the server by
  // any route.
  remote.hooks.beforeAnswer = () => {
    throw new TypeError('fetch failed');
  };
  await library.action(scope(), id, 'cancel');
  // The user asked to cancel, so the row must not announce a retry of the upload. Its code
  // therefore differs from the `file_library_retrying` of an interrupted upload.
  expect(await uploadUntil(library, 'failed')).toMatchObject({ errorCode: 'file_library_cancel_retrying' });
});

test('can cancel or repeat an upload that expired on the server before it was complete', async () => {
  const { path } = await makeFile('house.skp', 100);
  const library = start();
  remote.hooks.beforeAnswer = (action) => {
    if (action === 'complete') throw new Error('fetch failed');
    if (action === 'status') throw codedError('file_library_upload_not_found');
  };
  const [id = ''] = await library.enqueue(scope(), { ...PLACE, paths: [path] });
  // The answer to `complete` was lost, so the file may already be registered and cancelling is not
  // offered.
  expect(await uploadUntil(library, 'failed')).toMatchObject({ canCancel: false });
  await library.action(scope(), id, 'resume');
  // This resume learns from the status that the server doesn't know the upload. The doubt is gone,
  // so the row can be cancelled as well as repeated.
  expect(await uploadUntil(library, 'failed')).toMatchObject({ canCancel: true });
  await library.action(scope(), id, 'resume');
  await uploadUntil(library, 'registered');
});

test('uploads a file without its category if that was deleted meanwhile', async () => {
  const { path } = await makeFile('house.skp', 100);
  const library = start();
  remote.hooks.beforeAnswer = (action) => {
    if (action !== 'begin') return;
    // Removes itself before it throws, so the first `begin` is refused and the repeated one gets a
    // normal answer.
    remote.hooks.beforeAnswer = undefined;
    throw codedError('file_library_category_removed');
  };
  // A well-formed id is needed here, because a malformed one is already refused when the upload is
  // enqueued.
  await library.enqueue(scope(), { ...PLACE, categoryId: randomUUID(), paths: [path] });
  await uploadUntil(library, 'registered');
  // One request with the category and, after its refusal, one without. More would mean that the
  // upload was repeated needlessly.
  expect(remote.asked.filter((action) => action === 'begin')).toHaveLength(2);
});

test('uploads a file whose long Korean name comes from a Mac', async () => {
  // The longest such name that fits the usual limit of 255 bytes on disk. Decomposed, each
  // syllable becomes three letters of 3 bytes: 27 × 9 + 4 = 247, and a 28th syllable would give
  // 256. The row must show the composed form, which has 27 × 3 + 4 = 85 bytes.
  const fileName = `${'강'.repeat(27)}.dwg`;
  const { path } = await makeFile(fileName.normalize('NFD'), 100);
  const library = start();
  await library.enqueue(scope(), { ...PLACE, paths: [path] });
  expect(await uploadUntil(library, 'registered')).toMatchObject({ fileName });
});

test.each([
  ['was deleted', 'file_library_board_not_found'],
  ['became read-only', 'file_library_access_denied'],
])('cancels an upload whose project %s', async (_, refusal) => {
  const { path } = await makeFile('house.skp', 100);
  const library = start();
  remote.hooks.onPart = () => new Promise(() => {});
  const [id = ''] = await library.enqueue(scope(), { ...PLACE, paths: [path] });
  await uploadUntil(library, 'uploading');
  // The server neither knows the upload nor admits it again, so both ways of reaching it are
  // closed. The cancellation must still end as done, or the row could never be cleared.
  remote.hooks.beforeAnswer = (action) => {
    if (action === 'status') throw codedError('file_library_upload_not_found');
    if (action === 'begin') throw codedError(refusal);
  };
  await library.action(scope(), id, 'cancel');
  await uploadUntil(library, 'cancelled');
});

test('cancels an upload whose last part arrives while the cancellation is saved', async () => {
  const { path } = await makeFile('house.skp', 100);
  // Lets the test decide when the part ends, unlike the promises elsewhere that never settle.
  const part = Promise.withResolvers<void>();
  remote.hooks.onPart = () => part.promise;
  const journal = createTransferJournal(join(folder, 'journal'));
  // Built without `start`, because that helper creates its own journal and this test needs to
  // intercept the saving.
  const library = createFileLibrary({
    ...remote,
    pollMs: 10,
    unfinished: createUnfinishedFiles(() => join(folder, 'unfinished')),
    journal: {
      ...journal,
      async put(record) {
        // Releases the last part as soon as the cancellation is about to be saved, then delays the
        // real write by 50 ms. In that gap the upload has all its parts and could go on to
        // `complete`.
        if (record.intent === 'cancel') {
          part.resolve();
          await new Promise((resolve) => setTimeout(resolve, 50));
        }
        await journal.put(record);
      },
    },
  });
  const [id = ''] = await library.enqueue(scope(), { ...PLACE, paths: [path] });
  await uploadUntil(library, 'uploading');
  await library.action(scope(), id, 'cancel');
  await uploadUntil(library, 'cancelled');
  // Proves that the cancellation takes effect before its record is on disk. If the upload waited
  // for the save, it would complete in the gap.
  expect(remote.asked).not.toContain('complete');
});

test('does not block closing with an upload whose record was refused', async () => {
  const { path } = await makeFile('house.skp', 100);
  const library = start();
  // The malformed category id makes `enqueue` reject. An upload left behind in memory would then
  // count as unfinished and could hold up the shutdown check below.
  const files = { ...PLACE, categoryId: 'not an id', paths: [path] };
  await expect(library.enqueue(scope(), files)).rejects.toThrow();
  expect(await library.prepareForShutdown(Date.now() + 60_000)).toEqual({ ready: true });
});

test('stops uploads when the program closes, and continues them at the next start', async () => {
  const { path } = await makeFile('house.skp', 100);
  const library = start();
  remote.hooks.onPart = () => new Promise(() => {});
  await library.enqueue(scope(), { ...PLACE, paths: [path] });
  await uploadUntil(library, 'uploading');
  remote.hooks.onPart = undefined;
  // The current attempt waits for a part that never ends, so shutting down must abandon it and not
  // wait for its result.
  expect(await library.prepareForShutdown(Date.now() + 60_000)).toEqual({ ready: true });
  expect(library.movingUploads()).toBe(0);
  // No resume is called: an upload stopped by closing continues by itself, unlike one that the
  // user has paused.
  await uploadUntil(start(), 'registered');
});

test('never leaves a damaged or canceled download with its final name', async () => {
  const library = start();
  const out = join(folder, 'out');
  const destination = join(out, 'plan.pdf');
  const id = randomUUID();
  remote.objects.set(id, randomBytes(500));
  // By default a file at the destination is replaced. With `keepExisting` the download has to find
  // another name.
  const download = (keepExisting = false) =>
    library.downloads.download(scope(), [{ boardId: 'board', id, destination, keepExisting }]);

  download();
  expect(await downloadUntil(library, 'registered')).toMatchObject({ canShow: true });
  const [done = ''] = (await library.snapshot(remote.userId, false)).downloads.map((row) => row.id);
  await library.action(scope(), done, 'dismiss');

  // Colleagues must be able to read files in a shared folder.
  expect((await stat(destination)).mode & 0o777).toBe(0o666 & ~process.umask());
  const kept = await readFile(destination);
  // Swaps the object for other bytes of the same length when a request is answered, so the size
  // still fits and the checksum alone reveals the damage.
  remote.hooks.beforeAnswer = () => void remote.objects.set(id, randomBytes(500));
  const [damaged = ''] = download().ids;
  expect(await downloadUntil(library, 'failed')).toMatchObject({ errorCode: 'file_library_checksum_mismatch' });
  // The earlier file must survive a failed replacement, so new bytes may not go to the final name
  // before they are checked.
  expect((await readFile(destination)).equals(kept)).toBe(true);
  await library.action(scope(), damaged, 'dismiss');

  remote.hooks.beforeAnswer = undefined;
  const [cancelled = ''] = download().ids;
  // No `await` lies between this and the start, so the download has to be counted at once.
  expect(library.movingDownloads()).toBe(1);
  await library.action(scope(), cancelled, 'cancel');
  await downloadUntil(library, 'cancelled');
  expect(library.movingDownloads()).toBe(0);
  await library.action(scope(), cancelled, 'dismiss');
  // Also rules out partial files left beside the destination by the damaged and the cancelled
  // download.
  expect(await readdir(out)).toEqual(['plan.pdf']);

  download(true);
  expect(await downloadUntil(library, 'registered')).toMatchObject({ fileName: 'plan (1).pdf' });
  expect((await readdir(out)).sort()).toEqual(['plan (1).pdf', 'plan.pdf']);
});

test('goes on with downloads while the session can’t be refreshed', async () => {
  const id = randomUUID();
  remote.objects.set(id, randomBytes(100));
  const library = createFileLibrary({
    ...remote,
    // Suspends the session at the moment the content is requested, so the transfer has to finish
    // without a usable session.
    fetch: (url, init) => {
      remote.suspendSession();
      return remote.fetch(url, init);
    },
    journal: createTransferJournal(join(folder, 'journal')),
    unfinished: createUnfinishedFiles(() => join(folder, 'unfinished')),
  });
  const destination = join(folder, 'house.skp');
  library.downloads.download(scope(), [{ boardId: 'board', id, destination }]);
  // Watches the file itself. Reading fails until it exists, and the `null` turns that into another
  // round of the poll.
  await expect.poll(() => readFile(destination).catch(() => null)).toEqual(remote.objects.get(id));
});

test('continues a download after the connection was lost', async () => {
  const id = randomUUID();
  const content = randomBytes(1000);
  remote.objects.set(id, content);
  const ranges: (string | null)[] = [];
  const library = createFileLibrary({
    ...remote,
    async fetch(_url, { headers }) {
      const range = new Headers(headers).get('range');
      ranges.push(range);
      // Answers with the remaining 600 bytes. The status 206 marks them as a part, to be appended
      // to the 400 already received.
      if (range) return new Response(content.subarray(400), { status: 206 });
      const body = Readable.from(
        (async function* () {
          yield content.subarray(0, 400);
          // Breaks the stream after 400 of 1000 bytes, with the kind of error that `fetch` gives
          // when a connection ends within the body.
          throw new TypeError('terminated');
        })(),
      );
      return new Response(Readable.toWeb(body) as ReadableStream<Uint8Array>);
    },
    journal: createTransferJournal(join(folder, 'journal')),
    unfinished: createUnfinishedFiles(() => join(folder, 'unfinished')),
  });
  const destination = join(folder, 'house.skp');
  library.downloads.download(scope(), [{ boardId: 'board', id, destination }]);
  expect(await downloadUntil(library, 'registered')).toMatchObject({ bytes: 1000 });
  expect(await readFile(destination)).toEqual(content);
  // The first request asks for the whole file, and the second starts at offset 400, the first byte
  // still lacking. A restart from zero would show `null` twice.
  expect(ranges).toEqual([null, 'bytes=400-']);
});

test('serves a viewed file in ranges and without scripts, until the account changes', async () => {
  const id = randomUUID();
  remote.objects.set(id, Buffer.from('<svg xmlns="http://www.w3.org/2000/svg"><script/></svg>'));
  const { downloads } = start();
  const views = createFileViews({
    ...remote,
    downloads,
    folder: viewFolder(),
    addressOf: (key) => `v://file/${key}`,
  });
  const { viewId } = views.start(scope(), { boardId: 'board', id, fileName: 'logo.svg', fillPreview: false });
  // `vi.waitFor` returns the value of its callback, so the address can be taken from the same
  // status that was found ready.
  const { url } = await vi.waitFor(() => {
    const view = views.status(scope(), viewId);
    expect(view.state).toBe('ready');
    return view;
  });
  // Both ends of a range are inclusive, so 0-3 asks for four bytes, which are `<svg` in this file.
  const ask = () => views.handle({ url: url ?? '', method: 'GET', headers: { range: 'bytes=0-3' } });
  const answer = await ask();
  expect(answer).toMatchObject({ status: 206, headers: { 'Content-Range': expect.stringMatching(/^bytes 0-3\//) } });
  expect(answer.headers?.['Content-Security-Policy']).toContain("default-src 'none'");
  for await (const bytes of answer.body as AsyncIterable<Uint8Array>) expect(String(bytes)).toBe('<svg');
  remote.suspendSession();
  // A suspended session still belongs to the same account, so the view stays available. Signing
  // out ends that, and the same address then gives 404.
  expect(await views.handle({ url: url ?? '', method: 'HEAD', headers: {} })).toMatchObject({ status: 200 });
  remote.signOut();
  expect(await ask()).toMatchObject({ status: 404 });
});

test('allows two windows to open the same file at once', async () => {
  const id = randomUUID();
  remote.objects.set(id, randomBytes(100));
  const { downloads } = start();
  const views = createFileViews({
    ...remote,
    downloads,
    folder: viewFolder(),
    addressOf: (key) => `v://file/${key}`,
  });
  const request = { boardId: 'board', id, fileName: 'tour.mp4', fillPreview: false };
  // Both views start in the same turn, before either can have finished its download, so they
  // compete for the same file.
  const opened = [1, 2].map(() => views.start(scope(), request).viewId);
  const urlOf = (viewId: string) => views.status(scope(), viewId).url ?? '';
  // `urlOf` gives an empty string while there is no address, which counts as false, so the poll
  // waits for both views.
  await expect.poll(() => opened.every(urlOf)).toBe(true);
  for (const url of opened.map(urlOf)) {
    expect(await views.handle({ url, method: 'HEAD', headers: {} })).toMatchObject({ status: 200 });
  }
  // Both windows are served from one entry on disk, not from a copy each.
  expect(await readdir(join(folder, 'view'))).toHaveLength(1);
});

test('deletes the viewed files of an earlier run, but not those that are opened meanwhile', async () => {
  const abandoned = join(viewFolder(), randomUUID());
  // Must exist before `createFileViews` runs, so that it looks like a leftover of an earlier run.
  mkdirSync(abandoned, { recursive: true });
  const id = randomUUID();
  remote.objects.set(id, randomBytes(100));
  const views = createFileViews({
    ...remote,
    downloads: start().downloads,
    folder: viewFolder(),
    addressOf: String,
  });
  // Follows without an `await`, so the new file is opened while the clean-up may still be under
  // way.
  const { viewId } = views.start(scope(), { boardId: 'board', id, fileName: 'tour.mp4', fillPreview: false });
  await expect.poll(() => views.status(scope(), viewId).state).toBe('ready');
  // Exactly one entry remains and it isn't the old one: the leftover is gone and the file just
  // opened was spared.
  expect(await readdir(viewFolder())).toEqual([expect.not.stringContaining(basename(abandoned))]);
});
