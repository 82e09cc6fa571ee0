/*
 * Calls the drawing document channels through fake channels and fake windows, with real files in
 * one folder. The setup binds the app paths and a signed-in user before it registers the service,
 * and the tests then send requests as a page would. The fake dialog answers with whatever `chosen`
 * holds at that moment, so the order of the steps in the image test matters.
 */
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { Desktop } from '../../../desktop/contract.ts';
import type { PublicDrawingDocument } from '../../../shared/drawing/drawingDocument.ts';
import { type AuthSession, authSessionProvider } from '../../supabase/auth/authSessionProvider.ts';
import { bindAppPaths } from '../../utils/appPaths.ts';
import { createFakeChannels, createFakeWindow } from '../window/fakeWindow.ts';
import { createDrawingDocumentService } from './drawingDocumentService.ts';
import { newRoot, testPicture } from './testDocuments.ts';

const userDataFolder = newRoot();
const { channels, call } = createFakeChannels();
/**
 * Read anew each time the dialog opens, so a test can replace it between two requests. Empty means
 * that the user cancelled.
 */
let chosen: string[] = [];
beforeAll(() => {
  bindAppPaths({ userDataFolder, packaged: false, platform: process.platform });
  authSessionProvider.beginSessionIncarnation({ user: { id: 'user_1' } } as AuthSession);
  createDrawingDocumentService({
    windows: { all: () => [], fromPage: () => null } as unknown as Desktop['windows'],
    schemes: { publishFile: (file: string) => file } as Desktop['schemes'],
    dialogs: { open: async () => chosen } as unknown as Desktop['dialogs'],
  }).register(channels);
});
afterAll(() => rmSync(userDataFolder, { recursive: true }));

async function createDocument(): Promise<PublicDrawingDocument> {
  const answer = await call(
    'drawing-document:create',
    { documentSpace: { kind: 'personal' } },
    createFakeWindow().page,
  );
  return (answer as { document: PublicDrawingDocument }).document;
}

test('releases the documents of a window that reloads or closes', async () => {
  const { id } = await createDocument();
  // The service tells windows apart by the id of their page, so the two need different ids to
  // compete for a document.
  const [first, second] = [createFakeWindow(), createFakeWindow()].map((window, index) =>
    Object.assign(window, { page: Object.assign(window.page, { id: index + 1 }) }),
  );
  const claim = (window: typeof first) =>
    call('drawing-document:claim-edit', { documentSpace: { kind: 'personal' }, id }, window?.page);
  const elsewhere = { ok: false, error: 'drawing_document_open_elsewhere' };
  // In each round, the event must free the first window's claim, or the second claim would fail.
  for (const event of ['did-navigate', 'gone', 'destroyed']) {
    expect(await claim(first)).toEqual({ ok: true });
    expect(await claim(second)).toEqual(elsewhere);
    first?.emitFromPage(event);
    expect(await claim(second)).toEqual({ ok: true });
    // Frees the document again, so that the first window can claim it in the next round.
    second?.emitFromPage('did-navigate');
  }
});

test('takes an image from the request or from a dialog', async () => {
  const { id } = await createDocument();
  const add = (given: object = {}) => {
    const request = { documentSpace: { kind: 'personal' }, id, expectedRevision: 1, ...given };
    return call('drawing-document:import-overlay-media', request, createFakeWindow().page);
  };
  // An empty buffer counts as no image, so the dialog opens. Nothing is chosen yet, hence the
  // cancelled answer, and the document stays at revision 1.
  expect(await add({ buffer: new Uint8Array() })).toEqual({ ok: true, canceled: true });
  // The name passes for a picture, but the path is a folder, which the service must refuse before
  // reading it.
  const folder = join(userDataFolder, 'folder.png');
  mkdirSync(folder);
  chosen = [folder];
  expect(await add()).toEqual({ ok: false, error: 'drawing_document_source_invalid' });
  chosen = [join(userDataFolder, 'oak.png')];
  writeFileSync(chosen[0] ?? '', await testPicture('#a9794b'));
  // The import raises the revision from 1 to 2, so the next request must expect 2 and ends at 3.
  expect(await add()).toMatchObject({ ok: true, media: { width: 60 }, document: { revision: 2 } });
  const buffer = await testPicture('#345');
  expect(await add({ buffer, expectedRevision: 2 })).toMatchObject({ ok: true, document: { revision: 3 } });
});
