import { expect, test } from 'vitest';
import { createOfficeApi } from './officeFileApi.ts';
import { uploadVersion } from './officeFileUpload.ts';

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
  const start = new TextEncoder().encode(CREATED.slice(0, 20));
  let isSent = false;
  return new Response(
    new ReadableStream({
      pull(stream) {
        if (isSent) stream.error(new TypeError('terminated'));
        else stream.enqueue(start);
        isSent = true;
      },
    }),
  );
}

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
    if (!String(url).endsWith('/create')) return new Response();
    creations.push(String(init?.body));
    return creations.length === 1 ? firstAnswer() : new Response(CREATED);
  };
  const env = { PUBLIC_API_BASE_URL: 'https://api' };
  const upload = uploadVersion({
    api: createOfficeApi({ fetchImpl, env, getAccessToken: () => 't' }),
    fetchImpl,
    mode: 'create',
    fileId: FILE.id,
    kind: 'docx',
    bytes: new Uint8Array(1),
    extra: { boardId: FILE.boardId },
    readPreview: async () => null,
  });
  if (expected === 1) await expect(upload).rejects.toMatchObject({ code: 'team_storage_quota_exceeded' });
  else expect(await upload).toMatchObject({ id: FILE.id });
  expect(creations).toHaveLength(expected);
  expect(new Set(creations).size).toBe(1);
});
