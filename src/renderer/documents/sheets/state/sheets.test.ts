/*
 * Runs the editing session and the lists of sheets together against a fake `invoke`, to check how
 * saving, leases, reloading and listing affect each other. The fake server is a plain object or
 * array in each test, and one answer often carries the fields of several channels at once. Time is
 * faked, so periodic checks and delayed saves only happen when a test advances the clock. Where
 * the order of answers matters, a test holds one back with a promise and resolves it by hand.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { setCurrentAccount } from '../../../bridge/account.ts';
import type { InvokeMain } from '../../../bridge/index.ts';
import { createDrafts } from '../../../platform/drafts/drafts.ts';
import { createSheets } from './index.ts';

beforeEach(() => {
  vi.useFakeTimers();
  setCurrentAccount({ userId: 'user', sessionIncarnation: 1 });
});
// The clock and the account are shared by all tests here, so both are put back after each one.
afterEach(() => {
  vi.useRealTimers();
  setCurrentAccount({ userId: null, sessionIncarnation: 0 });
});

/**
 * Drafts that keep nothing. Opened sheets therefore get their content only from the fake server,
 * never from an earlier test.
 */
const noDrafts = () =>
  createDrafts('sheet', {
    read: async () => undefined,
    write: async () => {},
    remove: async () => {},
    removeAllOf: async () => {},
  });

test('shows the changes of others even if the list of sheets could not be read at first', async () => {
  const sheet = { id: 's', boardId: 'b', title: 'Costs', revision: 1, updatedAt: 'monday' };
  let isListed = false;
  const invoke = async (channel: string) => {
    // While `isListed` is false, `load` stores the error and no rows, although the answer contains
    // the sheet. Opening the sheet still succeeds, so its time is known without a row in the list.
    if (channel === 'sheets:list') return { success: isListed, error: 'offline', sheets: [sheet], more: false };
    return {
      success: true,
      locked: false,
      sheet: { ...sheet, snapshot: { sheetOrder: [sheet.updatedAt], sheets: {} } },
    };
  };
  const { session, lists } = createSheets({ invoke: invoke as unknown as InvokeMain, drafts: noDrafts() });
  const stop = session.watch();
  await Promise.all([lists.load('b'), session.openDocument('s')]);
  // The session still holds revision 1 and "monday". Only the reloaded list, with "tuesday", can
  // reveal that there is something newer to read.
  Object.assign(sheet, { revision: 2, updatedAt: 'tuesday', title: 'Prices' });
  isListed = true;
  await vi.advanceTimersByTimeAsync(60_000);
  // The fake server puts the time of the change into `sheetOrder`, so "tuesday" proves that the
  // content was read again, and "Prices" that the list was too.
  expect([session.content()?.sheetOrder, lists.find('s')?.title]).toEqual([['tuesday'], 'Prices']);
  stop();
});

test('sends a sheet that is too large only once, and lets others edit it after a pause', async () => {
  const snapshot = { sheetOrder: [], sheets: {} };
  const sheet = { id: 's', boardId: 'b', title: 'Costs', revision: 1, updatedAt: null, snapshot };
  const server = { saves: 0, isLocked: false };
  // Acquiring and releasing the lease only flips `isLocked`, and each attempt to save is counted
  // before it is refused.
  const invoke = async (channel: string) => {
    if (channel === 'sheets:acquire-edit') server.isLocked = true;
    if (channel === 'sheets:release-edit') server.isLocked = false;
    if (channel !== 'sheets:save') return { success: true, granted: true, locked: false, error: null, sheet };
    server.saves += 1;
    return { success: false, error: 'sheet_too_large' };
  };
  const { session, store } = createSheets({ invoke: invoke as unknown as InvokeMain, drafts: noDrafts() });
  const stop = session.watch();
  await session.openDocument('s');
  session.change({ sheetOrder: ['large'], sheets: {} });
  await vi.advanceTimersByTimeAsync(60_000);
  // After one minute, the refused content was not sent again, but the lease is still held, so the
  // user could shorten the sheet.
  expect(server).toEqual({ saves: 1, isLocked: true });
  await vi.advanceTimersByTimeAsync(120_000);
  // Two minutes later, the lease has been given back without another attempt to save. The error
  // stays visible.
  expect(server).toEqual({ saves: 1, isLocked: false });
  expect(store.getState().contentSaveError).toBe('sheet_too_large');
  stop();
});

test('saves a sheet at once after it was shortened, also if a colleague was editing when it became too large', async () => {
  // The sheet starts with one entry in `sheetOrder`. The fake server refuses more than one, so
  // ["too", "large"] fails and ["small"] passes.
  const sheet = { id: 's', boardId: 'b', title: 'Costs', revision: 1, updatedAt: null, snapshot: { sheetOrder: [''] } };
  const server = { isLocked: true };
  const invoke = async (channel: string, { snapshot }: Partial<typeof sheet>) => {
    if (snapshot && snapshot.sheetOrder.length > 1) return { success: false, error: 'sheet_too_large' };
    if (snapshot) Object.assign(sheet, { snapshot, revision: 2 });
    const { isLocked: locked } = server;
    // The lease is granted only if it is asked for while no colleague holds it.
    return { success: true, granted: channel === 'sheets:acquire-edit' && !locked, locked, error: null, sheet };
  };
  const { session, store } = createSheets({ invoke: invoke as unknown as InvokeMain, drafts: noDrafts() });
  const stop = session.watch();
  await session.openDocument('s');
  session.change({ sheetOrder: ['too', 'large'], sheets: {} });
  // The colleague still holds the lease, so the size of the sheet can't be known yet. The first
  // error is about the lock.
  await vi.advanceTimersByTimeAsync(10_000);
  expect(store.getState().contentSaveError).toBe('sheet_edit_locked');
  server.isLocked = false;
  // Now that the lease is free, the waiting change is sent and refused for its size, which
  // replaces the earlier error.
  await vi.advanceTimersByTimeAsync(10_000);
  expect(store.getState().contentSaveError).toBe('sheet_too_large');
  session.change({ sheetOrder: ['small'], sheets: {} });
  // Two seconds have to be enough: the shortened content must not wait because the one before it
  // was refused.
  await vi.advanceTimersByTimeAsync(2_000);
  expect(sheet.snapshot.sheetOrder).toEqual(['small']);
  stop();
});

test('saves the last entry although the editor is disposed as soon as the user leaves the sheet', async () => {
  const sheet = { id: 's', boardId: 'b', title: 'Costs', revision: 1, snapshot: { sheetOrder: [''], sheets: {} } };
  const invoke = async (_: string, input: Partial<typeof sheet>) => {
    if (input.snapshot) Object.assign(sheet, { snapshot: input.snapshot, revision: 2 });
    return { success: true, granted: true, locked: false, sheet };
  };
  const { session } = createSheets({ invoke: invoke as unknown as InvokeMain, drafts: noDrafts() });
  await session.openDocument('s');
  let isDisposed = false;
  // The session gets a function instead of the content, and calls it when it needs the content.
  // This one throws once the editor is gone.
  session.changeLater(() => {
    if (isDisposed) throw new Error('The editor is disposed.');
    return { sheetOrder: ['last entry'], sheets: {} };
  });
  // `isDisposed` is set right after this call returns its promise. The session must therefore
  // fetch the content before it waits for anything.
  const closed = session.closeDocument();
  isDisposed = true;
  expect(await closed).toEqual({ success: true });
  expect(sheet.snapshot.sheetOrder).toEqual(['last entry']);
});

test('can be finished although the editor changes the sheet after each save', async () => {
  const sheet = { id: 's', boardId: 'b', title: 'Costs', revision: 1, snapshot: { sheetOrder: [''], sheets: {} } };
  const invoke = async (channel: string) => {
    // The first save sends ["#"], and the sheet becomes ["#", "#"] while it is running. A second
    // save would set equal content in a new array, so `flush` must not take each call of `change`
    // as a reason to save again.
    if (channel === 'sheets:save') session.change({ sheetOrder: ['#', '#'], sheets: {} });
    return { success: true, granted: true, locked: false, sheet };
  };
  const { session } = createSheets({ invoke: invoke as unknown as InvokeMain, drafts: noDrafts() });
  await session.openDocument('s');
  session.change({ sheetOrder: ['#'], sheets: {} });
  expect(await session.flush()).toEqual({ success: true });
});

test('shows what a colleague has saved just before this window has renamed the sheet', async () => {
  const sheet = { id: 's', boardId: 'b', title: 'Costs', revision: 1, updatedAt: 'monday' };
  const invoke = async (channel: string, { title }: { title?: string }) => {
    // The row is a copy. Otherwise, the later changes to `sheet` would show up in the list without
    // any reading.
    if (channel === 'sheets:list') return { success: true, sheets: [{ ...sheet }], more: false };
    if (channel === 'sheets:rename') Object.assign(sheet, { title, updatedAt: 'wednesday' });
    const snapshot = { sheetOrder: [`revision ${sheet.revision}`], sheets: {} };
    return { success: true, granted: true, locked: false, sheet: { ...sheet, snapshot } };
  };
  const { session, lists } = createSheets({ invoke: invoke as unknown as InvokeMain, drafts: noDrafts() });
  const stop = session.watch();
  await Promise.all([lists.load('b'), session.openDocument('s')]);
  // The colleague's save makes it revision 2. The new title then moves the time to "wednesday"
  // both in the list and in the remembered entry, so the times agree and only the comparison of
  // revisions, 2 with 1, reveals the missing content.
  Object.assign(sheet, { revision: 2, updatedAt: 'tuesday' });
  session.changeTitle('Prices');
  await session.flush();
  await session.endEditing();
  await vi.advanceTimersByTimeAsync(10_000);
  expect([session.content()?.sheetOrder, lists.find('s')?.title]).toEqual([['revision 2'], 'Prices']);
  stop();
});

test('the end of editing a sheet does not end that of the sheet opened next', async () => {
  const sheet = { boardId: 'b', title: 'Costs', revision: 1, updatedAt: 'monday', snapshot: null };
  const late = Promise.withResolvers<void>();
  const invoke = async (channel: string, { sheetId }: { sheetId: string }) => {
    // Keeps the save of the first sheet unanswered until the next one is being edited.
    if (channel === 'sheets:save') await late.promise;
    return { success: true, granted: true, locked: false, sheet: { ...sheet, id: sheetId } };
  };
  const { session, store } = createSheets({ invoke: invoke as unknown as InvokeMain, drafts: noDrafts() });
  await session.openDocument('first');
  session.change({ sheetOrder: ['new'], sheets: {} });
  const finishing = session.finishEditing();
  void session.openDocument('next');
  // Advancing by zero runs the callbacks that are already due, so that the next sheet can open
  // before it is edited.
  await vi.advanceTimersByTimeAsync(0);
  await session.edit();
  late.resolve();
  await finishing;
  // The late end of the first sheet must not reset the status, which by now belongs to the next
  // one.
  expect(store.getState().editLeaseStatus).toBe('editing');
});

test('the end of a conflict does not reload the sheet opened next', async () => {
  const sheet = { boardId: 'b', title: 'Costs', revision: 1, updatedAt: 'monday', snapshot: null };
  // Already resolved at first, so opening the first sheet doesn't wait. It is replaced before the
  // conflict is resolved, which holds back only the second reading of that sheet.
  let answer = Promise.resolve();
  const invoke = async (channel: string, { sheetId }: { sheetId: string }) => {
    if (channel === 'sheets:save') return { success: false, error: 'sheet_revision_conflict' };
    if (channel === 'sheets:get' && sheetId === 'first') await answer;
    return { success: true, granted: true, locked: false, sheet: { ...sheet, id: sheetId } };
  };
  const { session, store } = createSheets({ invoke: invoke as unknown as InvokeMain, drafts: noDrafts() });
  await session.openDocument('first');
  session.change({ sheetOrder: ['new'], sheets: {} });
  sheet.revision = 2;
  await session.flush();
  expect(store.getState().contentSaveStatus).toBe('conflict');
  const late = Promise.withResolvers<void>();
  answer = late.promise;
  const resolving = session.resolveConflict('theirs');
  void session.openDocument('next');
  await vi.advanceTimersByTimeAsync(0);
  // The token is noted once the next sheet is open. If the late answer for the first sheet changed
  // it, the wrong sheet would be reloaded.
  const { contentReloadToken } = store.getState();
  late.resolve();
  await resolving;
  expect(store.getState().contentReloadToken).toBe(contentReloadToken);
});

// The second column overrides fields of each answer, the third says whether the user has the sheet
// open, and the last is the time expected both on the server and in the list.
test.each([
  ['lists the new version', {}, false, 'tuesday'],
  ['leaves the sheet alone if somebody is editing it', { locked: true, granted: false }, false, 'monday'],
  ['leaves the sheet alone if the user has opened it', {}, true, 'monday'],
])('saves new results of a closed sheet: %s', async (_name, lease, isOpen, updatedAt) => {
  const sheet = { id: 's', boardId: 'b', title: 'Costs', revision: 0, updatedAt: 'monday', snapshotBytes: 0 };
  const invoke = async (channel: string) => {
    if (channel === 'sheets:save') Object.assign(sheet, { revision: 1, updatedAt: 'tuesday' });
    // `lease` comes last, so it wins over the granted lease before it. The listed row is a copy,
    // so "tuesday" can only get there if `saveResults` adopts the saved sheet.
    return { success: true, granted: true, locked: false, sheet, sheets: [{ ...sheet }], more: false, ...lease };
  };
  const { lists } = createSheets({ invoke: invoke as unknown as InvokeMain, drafts: noDrafts() });
  await lists.load('b');
  await lists.saveResults({ ...sheet }, { sheetOrder: [], sheets: {} }, () => isOpen);
  expect([sheet.updatedAt, lists.find('s')?.updatedAt]).toEqual([updatedAt, updatedAt]);
});

test('lists a restored sheet although the list was already being read', async () => {
  const rows = [{ id: 'kept', boardId: 'b' }];
  const late = Promise.withResolvers<void>();
  const invoke = async (channel: string) => {
    // Copied before the wait, so the held answer lacks the restored sheet even though it arrives
    // after the restoration.
    const sheets = [...rows];
    if (channel === 'sheets:list' && rows.length === 1) await late.promise;
    if (channel === 'item-trash:restore') rows.push({ id: 'restored', boardId: 'b' });
    return { success: true, sheets, more: false };
  };
  const { lists } = createSheets({ invoke: invoke as unknown as InvokeMain, drafts: noDrafts() });
  const reading = lists.load('b');
  const restoring = lists.restore({ id: 'restored', boardId: 'b' } as never);
  // Lets the restoration reach the server while the first reading is still waiting. Joining that
  // reading alone would leave the sheet out of the list.
  await vi.advanceTimersByTimeAsync(0);
  late.resolve();
  await Promise.all([reading, restoring]);
  expect(lists.find('restored')).toBeDefined();
});

test('lists a sheet that was pasted after the list was read', async () => {
  const sheets: object[] = [];
  const invoke = vi.fn(async (channel: string) =>
    channel === 'sheets:states'
      ? { success: true, states: [{ id: 's', deleted: false }] }
      : { success: true, sheets: [...sheets], more: false },
  );
  const { lists } = createSheets({ invoke: invoke as unknown as InvokeMain, drafts: noDrafts() });
  await lists.load('b');
  sheets.push({ id: 's', boardId: 'b', title: 'Costs', updatedAt: 'monday' });
  expect(await lists.isDeleted('s', ['b'])).toBe(false);
  // `isDeleted` starts reloading the list without waiting for it, so the row appears a little
  // later.
  await vi.waitFor(() => expect(lists.find('s')?.title).toBe('Costs'));
  invoke.mockClear();
  await lists.isDeleted('s', ['b']);
  // Now that the sheet is listed, asking again must not reload the list.
  expect(invoke.mock.calls.map(([channel]) => channel)).toEqual(['sheets:states']);
});
