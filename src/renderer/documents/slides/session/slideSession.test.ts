import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { DrawingBackground } from '../../../../shared/drawing/drawingDocumentRepository.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { untilImported } from '../../../project/files/runningImports.ts';
import { noteClosingSlides, waitForClosingSlides } from './closingSlides.ts';
import { createSlideSession } from './slideSession.ts';

type Ask = Parameters<typeof createSlideSession>[1]['ask'];

const background = (color: string): DrawingBackground => ({ preset: 'solid', color, patternScale: 1 });

/** Replaces the size limit of a page. */
const MAX_OBJECTS = 4;

/** Behaves like the main process: it counts revisions and refuses outdated ones. */
function createStore() {
  const stored = {
    revision: 1,
    pageRevision: 1,
    masterRevision: 1,
    title: '평면도',
    overlayJson: {} as object,
    canvasBackground: background('#ffffff'),
    masterObjects: [] as object[],
    pages: [{ id: 'page_1', title: 'Page 1', thumbnailUrl: 'shown' }],
  };
  const calls: string[] = [];
  const created: Record<string, unknown>[] = [];
  const titles: Record<string, unknown> = {};
  const loading = { run: async (_request: Record<string, unknown>): Promise<void> => {} };
  const answer = (pageId: unknown = 'page_1') => ({
    previewError: null,
    status: { documentId: 'drawing_1', state: 'synced' },
    document: {
      ...stored,
      id: 'drawing_1',
      boardId: 'board',
      activePageId: pageId,
      recovered: false,
      page: {
        id: pageId,
        overlayJson: stored.overlayJson,
        canvasBackground: stored.canvasBackground,
        chromeOverrides: {},
      },
      masterPage: { revision: stored.masterRevision, overlayJson: { objects: stored.masterObjects } },
    },
  });
  const ask = async (channel: string, request: Record<string, unknown>) => {
    const { operation, expectedRevision, expectedPageRevision } = request;
    if (operation === 'create-page') created.push(request);
    calls.push(String(operation ?? channel.replace('drawing-document:', '')));
    if (channel === 'drawing-document:load') await loading.run(request);
    const { pageId = request.activePageId } = request;
    if (channel !== 'drawing-document:save') return answer(pageId ?? undefined);
    if (request.pageTitle) titles[String(pageId)] = request.pageTitle;
    const { objects = [] } = (request.overlayJson ?? {}) as { objects?: unknown[] };
    if (objects.length > MAX_OBJECTS) throw codedError('drawing_document_overlay_too_large');
    if (operation === 'save-page') {
      if (expectedPageRevision !== stored.pageRevision) throw codedError('drawing_document_page_revision_conflict');
      stored.pageRevision += 1;
      stored.overlayJson = request.overlayJson as object;
      if (request.canvasBackground) stored.canvasBackground = request.canvasBackground as DrawingBackground;
    } else if (operation !== 'save-preview') {
      if (expectedRevision !== stored.revision) throw codedError('drawing_document_revision_conflict');
      if (operation === 'save-master') {
        if (request.expectedMasterRevision !== stored.masterRevision)
          throw codedError('drawing_document_master_revision_conflict');
        stored.masterRevision += 1;
      }
      stored.revision += 1;
      stored.title = String(request.title);
    }
    return answer(pageId ?? undefined);
  };
  return { stored, calls, created, titles, loading, ask: ask as unknown as Ask };
}

async function openSession() {
  const store = createStore();
  const place = { documentSpace: { kind: 'personal' }, id: 'drawing_1' } as const;
  const session = createSlideSession(place, { isReadOnly: false, ...(store.ask && { ask: store.ask }) });
  const drawn: { objects: (string | object)[] } = { objects: ['first'] };
  /** The version that the canvas shows. Null if it always shows the current one. */
  const canvas: { version: number | null } = { version: null };
  const inserts = { running: Promise.resolve() };
  const typing = { isOpen: true };
  session.connect({
    canvasVersion: () => canvas.version ?? session.store.getState().canvasVersion,
    settle() {
      typing.isOpen = false;
    },
    waitForInserts: () => inserts.running,
    preview: () => 'data:',
    savedOverlay: () => store.stored.overlayJson,
    content: () => ({
      overlayJson: { objects: [...drawn.objects] },
      measure: { mmPerPx: null, unit: 'mm', calibratedAt: null },
      viewport: { zoom: 1, panX: 0, panY: 0 },
    }),
  });
  await session.open();
  return { ...store, session, drawn, canvas, inserts, typing };
}

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('saves a change after a short delay, and before another page is opened', async () => {
  const { session, stored, drawn } = await openSession();
  drawn.objects.push('wall');
  session.changed();
  expect(session.store.getState().saveState).toBe('unsaved');
  await vi.advanceTimersByTimeAsync(400);
  expect(stored.overlayJson).toEqual({ objects: ['first', 'wall'] });
  expect(session.store.getState().saveState).toBe('saved');
  drawn.objects.push('door');
  session.changed();
  await session.openPage('page_1');
  expect(stored.overlayJson).toEqual({ objects: ['first', 'wall', 'door'] });
});

test('does not render the list of pages again for every typed letter', async () => {
  const { session } = await openSession();
  const render = vi.fn();
  session.store.subscribe(render);
  for (let letters = 0; letters < 4; letters += 1) session.changed();
  expect(render).toHaveBeenCalledTimes(1);
});

test('becomes editable when the user gets the right to edit', async () => {
  const store = createStore();
  const session = createSlideSession(
    { documentSpace: { kind: 'personal' }, id: 'drawing_1' },
    { isReadOnly: true, ...(store.ask && { ask: store.ask }) },
  );
  await session.open();
  expect(session.store.getState().access).toBe('readonly');
  await session.allowEditing();
  await session.allowEditing();
  expect(session.store.getState().access).toBe('editing');
  expect(store.calls.filter((call) => call === 'claim-edit')).toHaveLength(1);
});

test('becomes editable with the latest version after another window has closed the slides', async () => {
  const { ask, stored } = createStore();
  let isElsewhere = true;
  const askMain = (async (channel: string, request: never) => {
    if (channel === 'drawing-document:claim-edit' && isElsewhere) throw codedError('drawing_document_open_elsewhere');
    return ask?.(channel as never, request);
  }) as Ask;
  const place = { documentSpace: { kind: 'personal' }, id: 'drawing_1' } as const;
  const session = createSlideSession(place, { isReadOnly: false, ...(askMain && { ask: askMain }) });
  await session.open();
  expect(session.store.getState().access).toBe('elsewhere');
  isElsewhere = false;
  stored.pageRevision = 9;
  await session.claimAgain();
  expect(session.store.getState()).toMatchObject({ access: 'editing', document: { pageRevision: 9 } });
});

test.each([
  ['lists', () => waitForClosingSlides()],
  ['copies of the slides', () => untilImported('drawing_1')],
  ['copies of their project', () => untilImported('board')],
])('lets %s wait until the slides that the user has left are saved', async (_case, wait) => {
  vi.useRealTimers();
  const { session, stored, drawn } = await openSession();
  drawn.objects.push('wall');
  session.changed();
  void session.close();
  await wait();
  expect(stored.overlayJson).toEqual({ objects: ['first', 'wall'] });
});

test('opens slides again only after the photos that were being added are saved', async () => {
  const { session } = await openSession();
  const photos = Promise.withResolvers<void>();
  noteClosingSlides(session.id, photos.promise);
  const opening = session.open();
  await vi.advanceTimersByTimeAsync(10_000);
  expect(session.store.getState().status).toBe('loading');
  photos.resolve();
  await opening;
  expect(session.store.getState().status).toBe('ready');
});

test('does not save the content of the previous page to a page that is still loading', async () => {
  const { session, stored, canvas } = await openSession();
  canvas.version = session.store.getState().canvasVersion;
  await session.openPage('page_1');
  stored.overlayJson = { objects: ['of the new page'] };
  session.changed();
  await session.flush({ withPreview: true });
  await vi.advanceTimersByTimeAsync(60_000);
  expect(stored.overlayJson).toEqual({ objects: ['of the new page'] });
});

test('accepts no changes while a page is loading, and stays on the master page if that fails', async () => {
  const { session, loading } = await openSession();
  await session.openMaster(true);
  const { promise, reject } = Promise.withResolvers<void>();
  loading.run = () => promise;
  const opened = session.openPage('page_1');
  expect(session.store.getState().isChanging).toBe(true);
  reject(codedError('drawing_document_page_not_found'));
  await opened;
  expect(session.store.getState()).toMatchObject({ isMasterOpen: true, isChanging: false });
});

test('saves images that are still being inserted before another page is opened', async () => {
  const { session, inserts, drawn, stored } = await openSession();
  const { promise, resolve } = Promise.withResolvers<void>();
  inserts.running = promise.then(() => {
    drawn.objects.push('photo');
    session.changed();
  });
  const opened = session.openPage('page_1');
  // Each image is stored while the page waits for it.
  await session.importPicture(new Uint8Array()).catch(() => {});
  resolve();
  await opened;
  expect(stored.overlayJson).toEqual({ objects: ['first', 'photo'] });
});

test('leaves a text open while an image is added to the page', async () => {
  const { session, typing } = await openSession();
  await session.importPicture(new Uint8Array()).catch(() => {});
  expect(typing.isOpen).toBe(true);
  await session.flush();
  expect(typing.isOpen).toBe(false);
});

test('saves for a user who switches to another program without ending the text or answering a conflict', async () => {
  const { session, typing, stored, drawn, created } = await openSession();
  drawn.objects.push('text');
  session.changed();
  expect(await session.saveDrawn({ withPreview: true })).toBe(true);
  expect(stored.overlayJson).toEqual({ objects: ['first', 'text'] });
  stored.pageRevision = 9;
  session.changed();
  expect(await session.saveDrawn({ withPreview: true })).toBe(false);
  expect([typing.isOpen, session.store.getState().saveState, created]).toEqual([true, 'conflict', []]);
});

test('shows the first page if another user has deleted the open one', async () => {
  const { session, loading, calls } = await openSession();
  const { canvasVersion } = session.store.getState();
  loading.run = async ({ pageId }) => {
    if (pageId) throw codedError('drawing_document_page_not_found');
  };
  await session.reload();
  expect(session.store.getState()).toMatchObject({ saveState: 'saved', canvasVersion: canvasVersion + 1 });
  await session.open('page_of_an_old_link');
  expect(session.store.getState()).toMatchObject({ status: 'ready', error: null });
  loading.run = () => Promise.reject(codedError('drawing_document_page_not_found'));
  calls.length = 0;
  await session.open();
  expect(calls.filter((call) => call === 'load')).toHaveLength(1);
});

test('shows the next page if another user has deleted the open one, and the previous page after the last one', async () => {
  const { session, stored, loading } = await openSession();
  stored.pages = ['plan', 'hall', 'kitchen', 'bath'].map((id) => ({ id, title: id, thumbnailUrl: 'shown' }));
  loading.run = async ({ pageId }) => {
    if (pageId && !stored.pages.some(({ id }) => id === pageId)) throw codedError('drawing_document_page_not_found');
  };
  await session.openPage('hall');
  const shown = [];
  for (const remaining of [['plan', 'bath'], ['plan']]) {
    stored.pages = stored.pages.filter(({ id }) => remaining.includes(id));
    await session.reload();
    shown.push(session.store.getState().document?.activePageId);
  }
  expect(shown).toEqual(['bath', 'plan']);
});

test('retries a new title with the latest revision if the server has a newer version', async () => {
  const { session, stored, calls } = await openSession();
  stored.revision = 5;
  calls.length = 0;
  await session.updateDocument({ title: '입면도' });
  expect(calls).toEqual(['update-document', 'load', 'update-document']);
  expect(stored.title).toBe('입면도');
});

test('shows a new title on the page if the master page contains it', async () => {
  const { session, stored } = await openSession();
  const { canvasVersion } = session.store.getState();
  stored.masterObjects = [{ type: 'i-text', sornMasterBinding: 'document-title' }];
  await session.updateDocument({ title: '입면도' });
  expect(session.store.getState().canvasVersion).toBe(canvasVersion + 1);
});

test('overwrites a page that was changed elsewhere only after the user has decided to', async () => {
  const { session, stored, drawn } = await openSession();
  stored.pageRevision = 9;
  stored.overlayJson = { objects: ['theirs'] };
  drawn.objects.push('mine');
  session.changed();
  expect(await session.flush()).toBe(false);
  expect(session.store.getState().saveState).toBe('conflict');
  expect(stored.overlayJson).toEqual({ objects: ['theirs'] });
  await session.settleConflict('mine');
  expect(stored.overlayJson).toEqual({ objects: ['first', 'mine'] });
  expect(session.store.getState().saveState).toBe('saved');
});

test.each(['close', 'saveBeforeLeaving'] as const)(
  'keeps both versions of a page if the user leaves without choosing one: %s',
  async (leave) => {
    const { session, stored, drawn, calls } = await openSession();
    stored.pageRevision = 9;
    stored.overlayJson = { objects: ['theirs'] };
    drawn.objects.push('mine');
    session.changed();
    expect(await session[leave]()).toBe(true);
    expect(calls).toContain('create-page');
    expect(stored.overlayJson).toEqual({ objects: ['theirs'] });
    // If another document prevents the window from closing, the question must not appear again.
    expect(session.store.getState().saveState).toBe('saved');
  },
);

test('moves unsaved objects to a new page if the user leaves a page that is too large', async () => {
  const { session, stored, drawn, created } = await openSession();
  const objects = ['wall', 'door', 'sofa', 'lamp'].map((id) => ({ id, left: 0 }));
  drawn.objects = objects;
  session.changed();
  expect(await session.flush()).toBe(true);
  drawn.objects = [{ id: 'wall', left: 5 }, ...objects.slice(1), { id: 'rug', left: 0 }];
  session.changed();
  expect(await session.saveBeforeLeaving()).toBe(true);
  expect(created).toMatchObject([{ overlayJson: { objects: [{ id: 'wall', left: 5 }, { id: 'rug' }] } }]);
  expect(stored.overlayJson).toEqual({ objects });
  expect(session.store.getState().saveState).toBe('saved');
});

test('loads a page that was replaced below the canvas instead of taking over only its revision', async () => {
  const { session, stored, drawn } = await openSession();
  const { canvasVersion } = session.store.getState();
  Object.assign(stored, { revision: 5, pageRevision: 9, overlayJson: { objects: ['theirs'] } });
  await session.updateDocument({ title: '입면도' });
  await vi.advanceTimersByTimeAsync(10);
  expect(session.store.getState()).toMatchObject({ canvasVersion: canvasVersion + 1, document: { pageRevision: 9 } });

  stored.pageRevision = 12;
  drawn.objects.push('mine');
  session.changed();
  await session.updateDocument({ title: '단면도' });
  await vi.advanceTimersByTimeAsync(400);
  expect(stored.overlayJson).toEqual({ objects: ['theirs'] });
  expect(session.store.getState().saveState).toBe('conflict');
});

test('saves the master page after the slides were renamed elsewhere, but asks if it was changed elsewhere', async () => {
  const { session, stored, drawn } = await openSession();
  await session.openMaster(true);
  stored.revision = 5;
  drawn.objects.push({ type: 'i-text', sornMasterBinding: 'page-number', text: 'page-number' });
  session.changed();
  expect(await session.flush()).toBe(true);
  stored.revision = 9;
  stored.masterRevision = 9;
  session.changed();
  expect(await session.flush()).toBe(false);
  expect(session.store.getState().saveState).toBe('conflict');
  await session.settleConflict('mine');
  expect(stored.masterRevision).toBe(10);
  expect(session.store.getState().saveState).toBe('saved');
});

test('saves a new background without filling the canvas again, which would end its undo steps', async () => {
  const { session, stored } = await openSession();
  const { canvasVersion } = session.store.getState();
  for (const color of ['#ff0000', '#0000ff']) {
    session.changeBackground(background(color));
    expect(session.store.getState().document?.page.canvasBackground.color).toBe(color);
    await vi.advanceTimersByTimeAsync(400);
    expect(stored.canvasBackground.color).toBe(color);
  }
  expect(session.store.getState()).toMatchObject({ saveState: 'saved', canvasVersion });
});

test('saves the last stroke before the page is shown as locked by another user', async () => {
  const { session, stored, drawn } = await openSession();
  const { canvasVersion } = session.store.getState();
  drawn.objects.push('last');
  session.changed();
  session.followServer({ documentId: 'drawing_1', state: 'locked', holder: null } as never);
  await vi.advanceTimersByTimeAsync(10);
  expect(stored.overlayJson).toEqual({ objects: ['first', 'last'] });
  expect(session.store.getState()).toMatchObject({ access: 'locked', canvasVersion: canvasVersion + 1 });
});

test('stays editable under the lock of a colleague until the user has chosen one of two versions', async () => {
  const { session, stored, drawn } = await openSession();
  stored.pageRevision = 9;
  drawn.objects.push('mine');
  session.changed();
  session.followServer({ documentId: 'drawing_1', state: 'locked', holder: null } as never);
  await vi.advanceTimersByTimeAsync(10);
  expect(session.store.getState()).toMatchObject({ access: 'editing', saveState: 'conflict' });
  await session.settleConflict('mine');
  await vi.advanceTimersByTimeAsync(10);
  expect(stored.overlayJson).toEqual({ objects: ['first', 'mine'] });
  expect(session.store.getState()).toMatchObject({ access: 'locked', saveState: 'saved' });
});

test('does not refill the canvas while it contains changes that could not be saved', async () => {
  const { session, stored, drawn } = await openSession();
  stored.pageRevision = 9;
  drawn.objects.push('mine');
  session.changed();
  const { canvasVersion } = session.store.getState();
  await expect(session.updatePage({ pageTitle: '거실' })).rejects.toThrow('revision_conflict');
  expect(session.store.getState()).toMatchObject({ canvasVersion, isChanging: false });
});

test('opens slides with their last changes although they are still being saved', async () => {
  const { session, stored, drawn, calls, ask } = await openSession();
  drawn.objects.push('last');
  session.changed();
  calls.length = 0;
  void session.close();
  const again = createSlideSession({ documentSpace: { kind: 'personal' }, id: 'drawing_1' }, { isReadOnly: true, ask });
  await again.open();
  expect(stored.overlayJson).toEqual({ objects: ['first', 'last'] });
  expect(calls.indexOf('save-page')).toBeLessThan(calls.indexOf('load'));
});

test('does not load a newer version over changes that could not be saved', async () => {
  const { session, stored, drawn, calls } = await openSession();
  const { canvasVersion } = session.store.getState();
  vi.spyOn(stored, 'pageRevision', 'get').mockImplementation(() => {
    throw codedError('drawing_document_page_too_large');
  });
  drawn.objects.push('mine');
  session.changed();
  calls.length = 0;
  await session.reload();
  await session.claimAgain();
  expect(calls).not.toContain('load');
  expect(session.store.getState()).toMatchObject({ canvasVersion, saveState: 'failed' });
});

test('saves again after a failure, without another change', async () => {
  const { session, stored, drawn } = await openSession();
  const full = vi.spyOn(stored, 'pageRevision', 'get').mockImplementation(() => {
    throw codedError('ENOSPC');
  });
  drawn.objects.push('wall');
  session.changed();
  expect(await session.flush()).toBe(false);
  full.mockRestore();
  await vi.advanceTimersByTimeAsync(2_000);
  expect(session.store.getState().saveState).toBe('saved');
  expect(stored.overlayJson).toEqual({ objects: ['first', 'wall'] });
});

test('closes slides only when their last changes fit on the disk', async () => {
  const { session, stored, drawn, calls } = await openSession();
  const full = vi.spyOn(stored, 'pageRevision', 'get').mockImplementation(() => {
    throw codedError('ENOSPC');
  });
  drawn.objects.push('wall');
  session.changed();
  const notify = vi.fn();
  const closed = session.close(notify);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(notify).toHaveBeenCalledOnce();
  expect(calls).not.toContain('release-edit');
  full.mockRestore();
  await vi.advanceTimersByTimeAsync(30_000);
  expect(await closed).toBe(true);
  expect(stored.overlayJson).toEqual({ objects: ['first', 'wall'] });
});

test('keeps an edited master page as an additional page if the user leaves without choosing a version', async () => {
  const { session, stored, drawn, created } = await openSession();
  await session.openMaster(true);
  stored.masterRevision += 1;
  drawn.objects.push({ type: 'i-text', sornMasterBinding: 'page-number', text: 'page-number' });
  session.changed();
  expect(await session.flush()).toBe(false);
  expect(session.store.getState().saveState).toBe('conflict');
  expect(await session.saveBeforeLeaving()).toBe(true);
  expect(created).toMatchObject([{ overlayJson: { objects: [{ text: '1' }] } }]);
});

test('allows edits again as soon as the server does', async () => {
  const { session } = await openSession();
  for (const [state, access] of [
    ['readonly', 'readonly'],
    ['synced', 'editing'],
    ['locked', 'locked'],
    ['pending', 'editing'],
  ]) {
    session.followServer({ documentId: 'drawing_1', state } as never);
    await vi.advanceTimersByTimeAsync(10);
    expect(session.store.getState().access).toBe(access);
  }
});

test('saves a new preview without changing the date of the slides', async () => {
  const { session, calls } = await openSession();
  session.renewPreview();
  await vi.advanceTimersByTimeAsync(60_000);
  await session.close();
  expect(calls.filter((call) => call.startsWith('save'))).toEqual(['save-preview']);
});

test('saves the preview of an edited page before another page is added', async () => {
  const { session, calls, drawn } = await openSession();
  drawn.objects.push('wall');
  session.changed();
  await vi.advanceTimersByTimeAsync(400);
  await session.changePages({ operation: 'create-page' }, 'page_2');
  expect(calls.filter((call) => call.startsWith('save'))).toEqual(['save-page', 'save-preview']);
});

test('renames a page although the user goes on typing while its last letters are saved', async () => {
  const { session, drawn, titles } = await openSession();
  session.changed();
  Object.defineProperty(drawn, 'objects', {
    get() {
      queueMicrotask(session.changed);
      return ['Oak'];
    },
  });
  await session.updatePage({ pageTitle: 'Plan' });
  expect(titles).toEqual({ page_1: 'Plan' });
});

test('gives a new title to its own page if the user opens another one at the same time', async () => {
  const { session, titles } = await openSession();
  const opened = session.openPage('page_2');
  await Promise.all([opened, session.updatePage({ pageTitle: '거실' })]);
  expect(titles).toEqual({ page_1: '거실' });
  expect(session.store.getState().document?.activePageId).toBe('page_2');
});

test('tells the canvas that an added page is another one, so that it has no undo steps', async () => {
  const { session } = await openSession();
  const turns: unknown[] = [];
  session.store.subscribe(({ canvasVersion, document }, before) => {
    if (canvasVersion !== before.canvasVersion) turns.push([before.document?.activePageId, document?.activePageId]);
  });
  await session.changePages({ operation: 'create-page' }, 'page_2');
  expect(turns).toEqual([['page_1', 'page_2']]);
});
