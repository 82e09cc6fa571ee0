/*
 * Calls the handlers of the office file service against a fake server that holds one file, while
 * saving to real files in a temporary folder. Before each test, the application paths are bound to
 * a new folder and a session begins. The start helper collects the handlers as the service
 * registers them, and the tests then call them by channel name. Starting twice in one test
 * imitates a restart, because the second service works on the same folder.
 */
import { linkSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { authSessionProvider } from '../../supabase/auth/authSessionProvider.ts';
import { testSession } from '../../supabase/auth/testBackEnd.ts';
import { bindAppPaths } from '../../utils/appPaths.ts';
import { sha256Of } from '../../utils/contentHash.ts';
import { createOfficeFilesService } from './officeFilesService.ts';

/**
 * These bytes are only the signature of a PNG. That is enough here, because the test compares
 * bytes and shows no picture.
 */
const PNG = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a]);

let folder: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tarvexbrd-office-'));
  // Must come before a service is started, so that what it keeps lands in the temporary folder.
  bindAppPaths({ userDataFolder: join(folder, 'data'), packaged: false, platform: 'linux' });
  authSessionProvider.beginSessionIncarnation(testSession('ann'));
  vi.stubEnv('PUBLIC_API_BASE_URL', 'https://api.example');
});
afterEach(() => {
  vi.unstubAllEnvs();
  authSessionProvider.clearCurrentSession();
  rmSync(folder, { recursive: true });
});

const fileId = `office_${'a'.repeat(24)}`;

/** Starts the service with a server that has one file. */
async function start({ kind, bytes, target = '' }: { kind: string; bytes: Buffer<ArrayBuffer>; target?: string }) {
  const file = { id: fileId, boardId: 'board', kind, title: 'Contract', version: 2, sizeBytes: bytes.length };
  const answer = {
    success: true,
    file: { ...file, sha256: await sha256Of(bytes) },
    download: { url: 'https://store/' },
  };
  const service = createOfficeFilesService({
    desktop: {
      application: { on: () => {} },
      dialogs: { save: async () => target },
      windows: { fromPage: () => null },
    } as never,
    convertSheet: vi.fn(),
    sheetPreview: async () => PNG,
    // URLs of the store return the bytes of the file, and all other requests get the same JSON.
    // Its download has no preview URL, so the service has to fall back on a picture of its own.
    fetchImpl: async (url) => (String(url).startsWith('https://store') ? new Response(bytes) : Response.json(answer)),
  });
  const handlers = new Map<string, (request: object, event: object) => Promise<unknown>>();
  service.register({ handle: (name: string, handler: never) => handlers.set(name, handler) } as never);
  // A name without a handler gives undefined instead of an error, so the expectation on the answer
  // fails.
  return (name: string, request: object) => handlers.get(name)?.(request, {});
}

it('replaces an existing file with a download only when the download is complete', async () => {
  const target = join(folder, 'Contract.docx');
  const call = await start({ kind: 'docx', bytes: Buffer.from('new'), target });
  writeFileSync(target, 'old');
  // A second name of the old file. Writing into this file would destroy it if the disk is full.
  linkSync(target, join(folder, 'old file'));
  expect(await call('office-files:download', { fileId })).toEqual({ success: true });
  expect(readFileSync(target, 'utf8')).toBe('new');
  // Both names pointed to the same data. If the old text survives here, the target was replaced by
  // a new file and not overwritten in place.
  expect(readFileSync(join(folder, 'old file'), 'utf8')).toBe('old');
});

it('draws the preview of a spreadsheet that the server has without one, and keeps it for the next start', async () => {
  const spreadsheet = { kind: 'xlsx', bytes: Buffer.from('cells') };
  let call = await start(spreadsheet);
  const previewOf = async (request: object) => await call('office-files:preview', { fileId, ...request });
  // Without the request to draw, a missing picture is reported as null and nothing is drawn.
  expect(await previewOf({})).toMatchObject({ previewDataUrl: null });
  const previewDataUrl = `data:image/png;base64,${PNG.toString('base64')}`;
  expect(await previewOf({ draw: true })).toMatchObject({ success: true, previewDataUrl });
  // The bytes are the same, so their hash leads the new service to the picture that the first one
  // kept.
  call = await start(spreadsheet);
  expect(await previewOf({})).toMatchObject({ success: true, previewDataUrl });
});
