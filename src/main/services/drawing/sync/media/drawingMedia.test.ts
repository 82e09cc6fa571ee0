/*
 * Follows images from one computer through a test server to others, while uploads, calls or files
 * fail on purpose. Each test starts with a new server, one computer and one document, held in
 * shared variables that the helpers read when they are called. Faults are set before a push, and
 * the fake clock then moves past retry times and deadlines. The results are read from the server's
 * `mediaIds`, from the reported statuses, or by reading the image on a second computer.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { testPicture } from '../../testDocuments.ts';
import { BOARD, openComputer, type TestComputer, until } from '../testComputer.ts';
import { createTestServer, type TestServer } from '../testServer.ts';

/**
 * Some tests assign another computer or document here. `addPicture` and `showPicture` then work on
 * the new one.
 */
let server: TestServer;
let computer: TestComputer;
let id: string;

beforeEach(async () => {
  // Only the listed functions are faked; others, such as `setImmediate`, keep running for real.
  // This must come before `openComputer`, so that timers started there are faked as well.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date', 'performance'] });
  server = createTestServer();
  computer = openComputer(server);
  id = await computer.create();
});
afterEach(() => vi.useRealTimers());

async function addPicture(background: string): Promise<string> {
  // Loaded anew for each import, so that a second image in the same test is added to the revision
  // that the first one left.
  const { revision } = await computer.repository.load(id);
  const input = { id, expectedRevision: revision };
  const { media } = await computer.repository.importOverlayMedia(input, await testPicture(background));
  return media.id;
}

/**
 * Replaces the overlay of the active page with a single object that refers to the image. The tests
 * that clone a document use it, so that the copy refers to the image too.
 */
async function showPicture(sornDrawingMediaId: string): Promise<void> {
  const document = await computer.repository.load(id);
  await computer.repository.savePage({
    ...document,
    pageId: document.activePageId,
    expectedPageRevision: document.pageRevision,
    overlayJson: { schemaVersion: 1, objects: [{ type: 'sorn-drawing-image', sornDrawingMediaId }] },
  });
}

/**
 * Rejects while the image cannot be read. Tests that wait for a download turn this into null and
 * let `until` ask again.
 */
const read = ({ repository }: TestComputer, mediaId: string) => repository.readOverlayMedia({ id, mediaId });

test('sends the other images when one fails, and that one later', async () => {
  const pictures = [await addPicture('#111'), await addPicture('#222')];
  computer.failUploads(1);
  expect(await computer.push(id)).toMatchObject({ ok: true });
  // The document counts as synced although an image is missing on the server; `mediaIssue` alone
  // reports it.
  expect(computer.statuses.at(-1)).toMatchObject({ state: 'synced', mediaIssue: 'markup_media_upload_failed' });
  expect(server.documents.get(id)?.mediaIds).toHaveLength(1);
  expect(await computer.sync.unsentDocuments(computer.rootDir)).toEqual([{ id, boardId: BOARD }]);
  // No further push is made here: the passing of ten seconds is enough for the failed image to be
  // sent.
  await vi.advanceTimersByTimeAsync(10_000);
  await until(() => server.documents.get(id)?.mediaIds.length === 2);

  // An id on the server does not prove that the image itself arrived, so another computer has to
  // read both.
  const other = openComputer(server);
  await other.open(id);
  for (const picture of pictures) await until(() => read(other, picture).catch(() => null));
});

test.each([
  ['when the user tries again', () => computer.push(id)],
  [
    'after half an hour',
    async () => {
      // Shortly after the refusal the document is accepted for sending, but the image is not tried
      // again: `mediaIds` is still empty ten seconds later. Only the call after another 30 minutes
      // sends it.
      expect(await computer.sync.sendUnsent(computer.scoped, new Set([id]))).toBe(true);
      await vi.advanceTimersByTimeAsync(10_000);
      expect(server.documents.get(id)?.mediaIds).toEqual([]);
      await vi.advanceTimersByTimeAsync(30 * 60_000);
      await computer.sync.sendUnsent(computer.scoped, new Set([id]));
      // Moving the clock by 0 runs the timers that are already due.
      await vi.advanceTimersByTimeAsync(0);
    },
  ],
])('sends an image that a full team storage has refused %s', async (_time, retry) => {
  // Replaces the computer and document from `beforeEach`, because the refusal is reported
  // differently in a team: as `markup_media_team_unshared` instead of
  // `markup_media_upload_failed`.
  computer = openComputer(server, { isTeam: true });
  id = await computer.create();
  await addPicture('#888');
  computer.failUploads(1);
  await computer.push(id);
  expect(computer.statuses.at(-1)).toMatchObject({ state: 'synced', mediaIssue: 'markup_media_team_unshared' });
  await retry();
  await until(() => server.documents.get(id)?.mediaIds.length === 1);
});

test('shows colleagues an image that was refused at first, and keeps it when they add another one', async () => {
  computer = openComputer(server, { isTeam: true });
  id = await computer.create();
  const picture = await addPicture('#aaa');
  computer.failUploads(1);
  await computer.push(id);
  const [reader, editor] = [openComputer(server, { isTeam: true }), openComputer(server, { isTeam: true })];
  // Both open the document while its image is not on the server yet. The push after this adds the
  // image without any edit to the document.
  await Promise.all([reader.open(id), editor.open(id)]);
  await computer.push(id);
  await until(() => server.documents.get(id)?.mediaIds.length === 1);

  computer = editor;
  await addPicture('#bbb');
  await computer.push(id);
  // The editor opened the document before the first image was on the server. Its push must add its
  // own image to the list, not replace the list with what it knew.
  expect(server.documents.get(id)?.mediaIds).toHaveLength(2);
  expect(computer.statuses.at(-1)).not.toHaveProperty('mediaIssue');
  await reader.open(id);
  await until(() => read(reader, picture).catch(() => null));
});

test('sends a refused image after a restart if the user tried again without a connection', async () => {
  computer = openComputer(server, { isTeam: true });
  id = await computer.create();
  await addPicture('#999');
  computer.failUploads(1);
  await computer.push(id);
  // The user's second attempt fails as well, but it must be remembered: it is the reason to send
  // the image again without waiting half an hour.
  server.fault('rpc', 'refuse', 100);
  expect(await computer.push(id)).toMatchObject({ ok: false });
  server.clearFaults();
  // The same folder with a new computer object: only what was written to disk survives.
  const restarted = openComputer(server, { isTeam: true, rootDir: computer.rootDir });
  await restarted.sync.sendUnsent(restarted.scoped, new Set([id]));
  await vi.advanceTimersByTimeAsync(0);
  await until(() => server.documents.get(id)?.mediaIds.length === 1);
});

test('downloads a missing image again when the document is opened', async () => {
  const picture = await addPicture('#333');
  await computer.push(id);
  const [[assetId, bytes] = ['', new Uint8Array()]] = server.assets;
  // These three bytes are not the picture, so the other computer cannot get a readable image from
  // the server until the original bytes are put back.
  server.assets.set(assetId, new Uint8Array([1, 2, 3]));
  const other = openComputer(server);
  await other.open(id);
  await expect(read(other, picture)).rejects.toThrow();
  // The server keeps the reference to the image meanwhile.
  await other.write(id, 'edited without it');
  await other.push(id);
  expect(server.documents.get(id)?.mediaIds).toEqual([assetId]);
  server.assets.set(assetId, bytes);
  await other.open(id);
  await until(() => read(other, picture).catch(() => null));
});

// In the second case the server already has the copy when the first push fails, so the next push
// must carry on with it.
test.each([
  ['answers', null],
  ['creates the copy, but its answer is lost', 'drop-answer'],
] as const)('downloads the missing images of the original for its copy, if the server %s', async (_case, fault) => {
  const picture = await addPicture('#555');
  await showPicture(picture);
  await computer.push(id);
  const [[assetId, bytes] = ['', new Uint8Array()]] = server.assets;
  server.assets.set(assetId, new Uint8Array([1, 2, 3]));
  const other = openComputer(server);
  await other.open(id);
  const copy = await other.repository.cloneDocument({
    cloneDocumentFromId: id,
    boardId: BOARD,
    skipMissingImages: true,
  });
  // The last argument names the original. This computer lacks the image file, so the copy can only
  // refer to the image that the server has for the original.
  await other.sync.afterLocalCreate(other.scoped, copy.id, BOARD, id);
  if (fault) server.fault('document_create', fault);
  if (fault) await other.push(copy.id);
  await other.push(copy.id);
  expect(server.documents.get(copy.id)?.mediaIds).toEqual([assetId]);
  server.assets.set(assetId, bytes);
  await other.open(copy.id);
  await until(() => other.repository.readOverlayMedia({ id: copy.id, mediaId: picture }).catch(() => null));
});

test('sends the images of a copy again if the connection failed after the copy was created on the server', async () => {
  await showPicture(await addPicture('#777'));
  await computer.push(id);
  const copy = await computer.repository.cloneDocument({ cloneDocumentFromId: id, boardId: BOARD });
  await computer.sync.afterLocalCreate(computer.scoped, copy.id, BOARD, id);
  // The fault hits the step after the creation. The second push must not take the existing copy as
  // proof that its images were sent.
  server.fault('media_sync', 'refuse');
  expect(await computer.push(copy.id)).toMatchObject({ ok: false });
  expect(await computer.push(copy.id)).toMatchObject({ ok: true });
  expect(server.documents.get(copy.id)?.mediaIds).toEqual([...server.assets.keys()]);
});

test('does not replace an intact image on the server with a damaged file', async () => {
  const picture = await addPicture('#666');
  await computer.push(id);
  const [assetId] = server.assets.keys();
  const other = openComputer(server);
  await other.open(id);
  await until(() => read(other, picture).catch(() => null));
  const { media } = await read(other, picture);
  // Overwrites the file behind the repository's back. The edit that follows gives the next push
  // something to send.
  writeFileSync(join(other.rootDir, id, 'assets', media.fileName), 'damaged');
  await other.write(id, 'edited');
  await other.push(id);
  expect(server.documents.get(id)?.mediaIds).toEqual([assetId]);
});

test('does not delay later edits when an image cannot be sent', async () => {
  await addPicture('#444');
  // No upload ever succeeds in this test, so the edit can only arrive if it does not wait for the
  // image.
  computer.failUploads(Infinity);
  await computer.push(id);
  await computer.write(id, 'edited meanwhile');
  // Well below the ten seconds after which the first test expects a failed image to be sent again.
  await vi.advanceTimersByTimeAsync(1_500);
  await until(() => JSON.stringify([...(server.documents.get(id)?.pages ?? [])]).includes('edited meanwhile'));
});

test('allows changing pages while images are being sent to the server', async () => {
  const page = await computer.addPage(id, 'second');
  await computer.push(id);
  await computer.sync.holdLease(computer.scoped, id);
  await addPicture('#555');
  // The server does not answer this call, so the push stays in the middle of sending images.
  server.fault('media_sync', 'silence');
  const push = computer.push(id);
  // Waits until the push has reached that call; opening the page earlier would not test the
  // overlap.
  await until(() => server.calls.at(-1)?.procedure === 'rpc_markup_media_sync');
  expect(await computer.open(id, page)).toEqual({ ok: true });
  // Passes the deadline of the silent call, so that the push ends with a failure instead of
  // running on after the test.
  await vi.advanceTimersByTimeAsync(10_000);
  expect(await push).toMatchObject({ ok: false });
});
