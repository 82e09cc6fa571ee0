/**
 * Uploads and downloads a large file through the file library, compared with only hashing and streaming the same file.
 */
import { fork } from 'node:child_process';
import { createHash, randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { createReadStream, createWriteStream, openAsBlob } from 'node:fs';
import { mkdir, open, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { makeTestFolder } from '../src/desktop/testFolders.ts';
import { createFileLibrary, type FileLibrary } from '../src/main/services/file/library/fileLibrary.ts';
import { createLibraryServer } from '../src/main/services/file/library/libraryServer.ts';
import type { HttpClient } from '../src/main/services/file/library/partUploads.ts';
import { createTransferJournal } from '../src/main/services/file/library/transferJournal.ts';
import { createUnfinishedFiles } from '../src/main/services/storage/unfinishedFiles.ts';
import { httpFetch } from '../src/main/utils/http.ts';
import { PART_BYTES, partCount, partOf } from '../src/shared/fileLibrary/transferParts.ts';
import { type Measured, median, timed } from './table.ts';
import { type Costs, watched } from './watched.ts';

const ROUNDS = 3;
const MEGABYTES = 1024;
const MOST_MEMORY_MB = 100;
const LONGEST_PAUSE_MS = 50;
const SENDERS = 2;
/** No request is sent here: `fetch` replaces this address with that of the local store. */
const STORE = 'https://bench.r2.cloudflarestorage.com';
const SCOPE = { userId: '00000000-0000-4000-8000-000000000001', generation: 1 };

export async function measureFileTransfers(): Promise<Measured[]> {
  const folder = makeTestFolder('tarvexbrd-transfers');
  const file = join(folder, 'film.mp4');
  const checksumSha256 = await writeRandomFile(file);
  const store = fork(join(import.meta.dirname, 'fileStore.ts'), [file]);
  const [port] = await once(store, 'message');
  const fetch: HttpClient = (url, init) => httpFetch(url.replace(STORE, `http://127.0.0.1:${port}`), init);
  const library = createFileLibrary({
    server: createLibraryServer({ accounts: signedIn, request: createFakeApi(checksumSha256) }),
    journal: createTransferJournal(join(folder, 'journal')),
    unfinished: createUnfinishedFiles(() => join(folder, 'unfinished')),
    fetch,
    pollMs: 10,
  });
  const target = join(folder, 'out');
  await mkdir(target);

  const rows = { upload: { ours: [], bare: [] }, download: { ours: [], bare: [] } } as Record<
    'upload' | 'download',
    { ours: number[]; bare: number[] }
  >;
  const costs: Costs[] = [];
  for (let round = 0; round < ROUNDS; round += 1) {
    rows.upload.ours.push(await timed(async () => costs.push(await watched(() => upload(library, file)))));
    rows.upload.bare.push(await timed(() => hashAndSend(file, fetch)));
    const destination = join(target, `${round}.mp4`);
    rows.download.ours.push(await timed(async () => costs.push(await watched(() => download(library, destination)))));
    await rm(destination);
    rows.download.bare.push(await timed(() => receiveAndHash(destination, fetch)));
    await rm(destination);
  }
  store.kill();
  const memoryMb = Math.max(...costs.map((cost) => cost.memoryMb));
  const pauseMs = Math.max(...costs.map((cost) => cost.pauseMs));
  const row = (what: string, { ours, bare }: { ours: number[]; bare: number[] }): Measured => ({
    what,
    ours: median(ours),
    bare: median(bare),
    unit: 'ms',
    goal: 1.25,
  });
  return [
    row('upload of 1 GiB', rows.upload),
    row('download of 1 GiB', rows.download),
    { what: 'extra memory, beside what is allowed', ours: memoryMb, bare: MOST_MEMORY_MB, unit: 'MB', goal: 1 },
    { what: 'longest pause, beside what is allowed', ours: pauseMs, bare: LONGEST_PAUSE_MS, unit: 'ms', goal: 1 },
  ];
}

const signedIn = {
  captureAccountScope: () => SCOPE,
  isAccountScopeCurrent: () => true,
  isCurrentSessionUsable: () => true,
  subscribeSessionChanges: () => () => true,
};

/** Returns the responses of the API server for transfers without errors. */
function createFakeApi(checksumSha256: string) {
  const transfers = new Map<string, object>();
  return async (path: string, { body }: { body?: unknown }): Promise<unknown> => {
    const request = body as { id: string; parts: { partNumber: number; contentMd5: string }[] };
    const action = path.split('/').at(-1);
    const sizeBytes = MEGABYTES * 1024 ** 2;
    if (action === 'active') return { uploads: [] };
    if (action === 'download') return { url: `${STORE}/file`, sizeBytes, checksumSha256 };
    if (action === 'parts') {
      const parts = request.parts.map(({ partNumber, contentMd5 }) => {
        const size = partOf(sizeBytes, partNumber)?.sizeBytes ?? 0;
        const headers = { 'content-md5': contentMd5, 'content-length': String(size) };
        return { partNumber, sizeBytes: size, url: `${STORE}/${partNumber}`, headers };
      });
      return { parts };
    }
    if (action === 'begin') transfers.set(request.id, { ...request, partBytes: PART_BYTES });
    return { ...transfers.get(request.id), state: action === 'complete' ? 'registered' : 'uploading' };
  };
}

async function upload(library: FileLibrary, path: string): Promise<void> {
  const [id = ''] = await library.enqueue(SCOPE, { boardId: 'board', categoryId: null, paths: [path] });
  await endOf(async () => (await library.snapshot(SCOPE.userId, false)).transfers.find((row) => row.id === id)?.state);
}

async function download(library: FileLibrary, destination: string): Promise<void> {
  const { ids } = library.downloads.download(SCOPE, [{ boardId: 'board', id: 'file', destination }]);
  await endOf(
    async () => (await library.snapshot(SCOPE.userId, false)).downloads.find((row) => row.id === ids[0])?.state,
  );
}

async function endOf(readState: () => Promise<string | undefined>): Promise<void> {
  for (;;) {
    const state = await readState();
    if (state === 'registered') return;
    if (state === 'failed') throw new Error('The transfer failed.');
    await new Promise((resolve) => setTimeout(resolve, 20));
  }
}

/** Reads the file twice, as the program does, because the checksums are needed before the first part can be sent. */
async function hashAndSend(path: string, fetch: HttpClient): Promise<void> {
  const [whole, parts] = [createHash('sha256'), createHash('md5')];
  for await (const block of createReadStream(path, { highWaterMark: 1024 ** 2 })) {
    whole.update(block);
    parts.update(block);
  }
  whole.digest();
  parts.digest();
  const file = await openAsBlob(path);
  const numbers = Array.from({ length: partCount(file.size) }, (_, index) => index).values();
  const send = async () => {
    for (const number of numbers) {
      const body = file.slice(number * PART_BYTES, (number + 1) * PART_BYTES);
      await (await fetch(`${STORE}/${number}`, { method: 'PUT', body })).arrayBuffer();
    }
  };
  await Promise.all(Array.from({ length: SENDERS }, send));
}

async function receiveAndHash(destination: string, fetch: HttpClient): Promise<void> {
  const { body } = await fetch(`${STORE}/file`, {});
  if (!body) throw new Error('The store sent nothing.');
  const whole = createHash('sha256');
  await pipeline(
    body,
    async function* (blocks: AsyncIterable<Uint8Array>) {
      for await (const block of blocks) {
        whole.update(block);
        yield block;
      }
    },
    createWriteStream(destination),
  );
  whole.digest();
  const handle = await open(destination, 'r+');
  await handle.sync().finally(() => handle.close());
}

async function writeRandomFile(path: string): Promise<string> {
  const handle = await open(path, 'w');
  const whole = createHash('sha256');
  for (let written = 0; written < MEGABYTES; written += 1) {
    const piece = randomBytes(1024 ** 2);
    whole.update(piece);
    await handle.writeFile(piece);
  }
  await handle.close();
  return whole.digest('hex');
}
