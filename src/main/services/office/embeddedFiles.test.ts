/*
 * Opens a document through createOpenOfficeFiles with an editor process that is only an event
 * emitter, and follows it from the download to the exit. The fakes for the lease, the API, the
 * download and the window calls answer at once. The process reports whether it could be embedded,
 * and the test checks what the caller learns and which bounds the editor is sent.
 */
import { EventEmitter } from 'node:events';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { writeDocx } from '../../../../server/shared/officeFormats/docxWrite.ts';
import { authSessionProvider } from '../../supabase/auth/authSessionProvider.ts';
import { testSession } from '../../supabase/auth/testBackEnd.ts';
import { bindAppPaths } from '../../utils/appPaths.ts';
import { sha256Of } from '../../utils/contentHash.ts';
import { openFileInOffice } from './editor/openFileInOffice.ts';
import { createOpenOfficeFiles } from './openOfficeFiles.ts';

const FILE_ID = `office_${'a'.repeat(24)}`;
let folder: string;

// The paths and the session are global state, so they are set before each test, and the session is
// cleared afterwards. The empty index.mjs takes the place of the docs editor's bundle below the
// root given to openFileInOffice. It is never run, since spawn is replaced.
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tarvexbrd-embed-'));
  bindAppPaths({ userDataFolder: join(folder, 'data'), packaged: false, platform: 'linux' });
  authSessionProvider.beginSessionIncarnation(testSession('ann'));
  mkdirSync(join(folder, 'apps/docs/out/main'), { recursive: true });
  writeFileSync(join(folder, 'apps/docs/out/main/index.mjs'), '');
});
afterEach(() => {
  authSessionProvider.clearCurrentSession();
  rmSync(folder, { recursive: true });
});

it.each([
  ['places an editor over the board that asked for it', true],
  ['leaves an editor in its own window if it can’t be placed', false],
])('%s', async (_case, embedded) => {
  const bytes = writeDocx({ title: 'Offer', blocks: [] });
  const file = { id: FILE_ID, boardId: 'board', kind: 'docx', title: 'Offer', version: 1, sizeBytes: bytes.length };
  // The hash belongs to the same bytes that fetchImpl returns, so record and download agree.
  const record = { ...file, sha256: await sha256Of(bytes) };
  const sent: object[] = [];
  const child = Object.assign(new EventEmitter(), {
    connected: true,
    unref() {},
    send: (message: object) => sent.push(message),
  });
  const page = { on: () => () => {}, destroyed: false, send: () => {} };
  const window = { page, destroyed: false, visible: true, minimized: false, once: () => () => {} };
  const application = { packaged: true, resourcesPath: folder, folder: () => folder };
  const openFiles = createOpenOfficeFiles({
    desktop: { application, shell: {}, windows: { fromPage: () => window } } as never,
    leases: {
      acquire: async () => ({ leaseToken: 't', expiresAt: '' }),
      renew: async () => ({ ok: true }),
      release: async () => ({ ok: true }),
    } as never,
    createApi: () => ({ post: async () => ({ file: record, download: { url: 'https://store/' } }) }) as never,
    fetchImpl: async () => new Response(bytes),
    readPreview: async () => null,
    onSignedOut: vi.fn(),
    // Stands in for Windows.
    windowCalls: {
      windowHandle: async () => 4711,
      contentBounds: () => ({ x: 100, y: 50, width: 1000, height: 800 }),
      zoomFactor: () => 1,
      onChanged: () => () => {},
    },
    openEditor: (options) =>
      openFileInOffice({
        ...options,
        root: folder,
        spawn: ((_program: string, args: string[]) => {
          // The owner is the handle that windowHandle gave, passed on as an argument of the
          // process.
          expect(args).toContain('--tarvexbrd-office-owner=4711');
          // Sent in a microtask, so that code running right after spawn returns can still attach
          // its listener.
          queueMicrotask(() => child.emit('message', { type: 'ready', embedded }));
          return child;
        }) as never,
      }),
  });

  const answer = await openFiles.openFile(FILE_ID, { page: page as never, embed: true });
  expect(answer).toMatchObject({ success: true, editing: 'editor' });
  // The key itself is missing when the editor keeps its own window, rather than being false.
  expect('embedded' in answer).toBe(embedded);
  const again = await openFiles.openFile(FILE_ID, { page: page as never, embed: true });
  expect(again).toMatchObject({ alreadyOpen: true, readOnly: false });
  const place = openFiles.embedOf(FILE_ID, page as never);
  // The rectangle is relative to the page, while the editor gets screen coordinates: with a zoom
  // of 1, y is 50 + 100 = 150.
  place?.embed.setRect({ x: 0, y: 100, width: 800, height: 600 });
  expect(sent.filter((message) => 'bounds' in message)).toEqual(
    embedded ? [{ type: 'bounds', bounds: { x: 100, y: 150, width: 800, height: 600 } }] : [],
  );
  // A copy with the same members is another page, so pages are told apart by identity.
  expect(openFiles.embedOf(FILE_ID, { ...page } as never), 'another window').toBeNull();
  child.emit('exit');
  await vi.waitFor(() => expect(openFiles.isAnyOpen()).toBe(false));
});
