/*
 * Checks how uploading a version copes with a network that fails: the answer to the creation is
 * lost, a signed URL expires, or a transfer stands still. Each test passes in its own fetch
 * function, which picks its answer by the URL, and two of them record the requests that reach it.
 * The helper at the end builds a one-byte creation around that function, so no test needs a real
 * server.
 */
import { expect, test, vi } from 'vitest';
import { codeOf } from '../../../shared/errors/codedError.ts';
import type { httpFetch } from '../../utils/http.ts';
import { createOfficeApi } from './officeFileApi.ts';
import { uploadVersion, type VersionUpload } from './officeFileUpload.ts';

const FILE = {
  id: 'office_1',
  boardId: 'board_1',
  kind: 'docx',
  title: 'Contract',
  version: 1,
  sizeBytes: 1,
  sha256: 'a',
};
const CREATED = JSON.stringify({ success: true, file: FILE });

/** Returns a response whose connection closes before the end. */
function brokenOff(): Response {
  // The first 20 characters end in the middle of the JSON, so this part alone cannot be parsed.
  const start = new TextEncoder().encode(CREATED.slice(0, 20));
  let isSent = false;
  return new Response(
    new ReadableStream({
      // The stream pulls again once the first chunk has been read. The reader therefore gets some
      // data first and the error second.
      pull(stream) {
        if (isSent) stream.error(new TypeError('terminated'));
        else stream.enqueue(start);
        isSent = true;
      },
    }),
  );
}

// The number is how many creation requests are expected: 2 where the outcome is uncertain, 1 where
// the server clearly refused.
test.each<[string, () => Response, number]>([
  ['breaks off', brokenOff, 2],
  ['is incomplete', () => new Response(CREATED.slice(0, 20)), 2],
  ['is lost by a gateway', () => new Response('Bad gateway', { status: 502 }), 2],
  ['is a refusal', () => Response.json({ success: false, error: 'team_storage_quota_exceeded' }, { status: 409 }), 1],
])('creates a file once when the first answer %s', async (_, firstAnswer, expected) => {
  const creations: string[] = [];
  const fetchImpl = async (url: string | URL | Request, init?: RequestInit) => {
    if (String(url).endsWith('/upload-url'))
      return Response.json({ success: true, puts: { file: { url: 'https://s/1' } } });
    // Storing the bytes succeeds with an empty response, so only the creation can fail here.
    if (!String(url).endsWith('/create')) return new Response();
    creations.push(String(init?.body));
    return creations.length === 1 ? firstAnswer() : new Response(CREATED);
  };
  const created = uploadVersion(upload(fetchImpl));
  if (expected === 1) await expect(created).rejects.toMatchObject({ code: 'team_storage_quota_exceeded' });
  else expect(await created).toMatchObject({ id: FILE.id });
  expect(creations).toHaveLength(expected);
  // One distinct body means that the repeated request was identical to the first.
  expect(new Set(creations).size).toBe(1);
});

test('asks for a new URL when the one for the preview has expired during the upload of a large file', async () => {
  const sent: string[] = [];
  let signed = 0;
  const fetchImpl = async (url: string | URL | Request) => {
    const path = new URL(String(url)).pathname;
    if (path.endsWith('/upload-url')) {
      // Numbering the URLs shows in the recorded paths which signing each upload used.
      signed += 1;
      const puts = { file: { url: `https://s/file${signed}` }, preview: { url: `https://s/preview${signed}` } };
      return Response.json({ success: true, puts });
    }
    sent.push(path);
    if (path === '/preview1') return new Response(null, { status: 403 });
    return path.endsWith('/create') ? new Response(CREATED) : new Response();
  };
  await uploadVersion({
    ...upload(fetchImpl),
    readPreview: async () => new Uint8Array(1),
  });
  // The file is not sent again. Only the preview is repeated, with the URL from the second
  // signing.
  expect(sent).toEqual(['/file1', '/preview1', '/preview2', '/api/office-files/create']);
});

test('aborts an upload that makes no progress, because later saves wait for it', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const sent = Promise.withResolvers<void>();
  const fetchImpl: typeof httpFetch = async (url, init) => {
    if (String(url).endsWith('/upload-url'))
      return Response.json({ success: true, puts: { file: { url: 'https://s/1' } } });
    sent.resolve();
    return new Promise((_resolve, reject) => {
      // This request ends only when its signal aborts, and it passes on the reason of the abort.
      init?.signal?.addEventListener('abort', () => reject(init.signal?.reason));
    });
  };
  // The handler is attached at once, so the rejection is caught even if it comes before the last
  // line awaits it.
  const outcome = uploadVersion(upload(fetchImpl)).catch(codeOf);
  await sent.promise;
  vi.advanceTimersByTime(90_000);
  vi.useRealTimers();
  expect(await outcome).toBe('office_file_timeout');
});

function upload(fetchImpl: typeof httpFetch): VersionUpload {
  const env = { PUBLIC_API_BASE_URL: 'https://api' };
  return {
    api: createOfficeApi({ fetchImpl, env, getAccessToken: async () => 't' }),
    fetchImpl,
    mode: 'create',
    fileId: FILE.id,
    kind: 'docx',
    bytes: new Uint8Array(1),
    extra: { boardId: FILE.boardId },
    readPreview: async () => null,
  };
}
