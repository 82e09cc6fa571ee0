import { beforeEach, expect, test } from 'vitest';
import { BOARD, openComputer, type TestComputer } from './testComputer.ts';
import { createTestServer, type TestServer } from './testServer.ts';

let server: TestServer;
let computer: TestComputer;
let id: string;

beforeEach(async () => {
  server = createTestServer();
  computer = openComputer(server);
  id = await computer.create();
  await computer.push(id);
});

/**
 * Deletes a document in the same way as the coordinator. Returns false if the document could not be restored from the
 * trash.
 */
async function remove({ sync, scoped, repository }: TestComputer, { onlyIfRestorable = false } = {}): Promise<boolean> {
  await sync.assertNotEdited(scoped, id);
  if (onlyIfRestorable) await sync.prepareTrash(scoped, id);
  const isRecorded = await sync.beforeLocalDelete(scoped, id, { onlyIfRestorable });
  if (onlyIfRestorable && !isRecorded) return false;
  await repository.remove(id);
  await sync.afterLocalDelete(scoped);
  return true;
}

const listed = async ({ sync, scoped }: TestComputer) =>
  (await sync.serverOnlyDocuments(scoped, new Set(), { boardId: null })).map((row) => row.id);

test('sends a deletion without a connection later, and hides the document until then', async () => {
  server.fault('rpc_', 'refuse', Infinity);
  await remove(computer);
  server.clearFaults();
  expect(server.documents.get(id)?.deleted).toBe(false);
  const restarted = openComputer(server, { rootDir: computer.rootDir });
  expect(await listed(restarted)).toEqual([]);
  expect(server.documents.get(id)?.deleted).toBe(true);
  expect(await restarted.sync.restoreFromTrash(restarted.scoped, id)).toEqual({ ok: true });
  expect(await listed(restarted)).toEqual([id]);
  await restarted.open(id);
  expect(await restarted.textOf(id)).toBe('first');
});

test('sends edits and deletions from an offline period after a restart, without a list', async () => {
  const edited = await computer.create('Offer');
  await computer.push(edited);
  const space = { kind: 'team', boardId: BOARD, storageKey: 'board' } as const;
  const scoped = { ...computer.scoped, scope: { ...computer.scoped.scope!, space } };
  server.fault('rpc_', 'refuse', Infinity);
  await computer.edit(edited, 'offline');
  await remove({ ...computer, scoped });
  const { sync, rootDir } = openComputer(server, { rootDir: computer.rootDir });
  expect(await sync.boardOfDeletions(rootDir)).toBe(BOARD);
  const unsent = new Set((await sync.unsentDocuments(rootDir)).map((document) => document.id));
  expect(await sync.sendUnsent(scoped, new Set())).toBe(false);
  server.clearFaults();
  expect(await sync.sendUnsent(scoped, unsent)).toBe(true);
  expect(server.documents.get(id)?.deleted).toBe(true);
  expect(await sync.boardOfDeletions(rootDir)).toBeNull();
  await sync.flush();
  expect(server.documents.get(edited)?.revision).toBe(2);
});

test('lists slides that were restored while the list was being read', async () => {
  await remove(computer);
  server.fault('documents_list', () => computer.sync.restoreFromTrash(computer.scoped, id));
  await listed(computer);
  expect(await listed(computer)).toEqual([id]);
});

test('lists slides that the server has copied after the list was read', async () => {
  const other = openComputer(server);
  expect(await listed(other)).toEqual([id]);
  const copy = await computer.create('Copy');
  await computer.push(copy);
  expect(await listed(other)).toEqual([id]);
  other.sync.forgetServerLists(other.scoped);
  expect((await listed(other)).toSorted()).toEqual([id, copy].toSorted());
});

test('does not delete slides that somebody else is editing', async () => {
  const other = openComputer(server, { email: 'colleague@example.com' });
  await other.open(id);
  await other.sync.holdLease(other.scoped, id);
  await other.write(id, 'typing');
  await other.push(id);
  await expect(remove(computer, { onlyIfRestorable: true })).rejects.toThrow('markup_edit_locked');
  await other.sync.dropLease(id);
  expect(await remove(computer, { onlyIfRestorable: true })).toBe(true);
  expect(server.documents.get(id)?.deleted).toBe(true);
});

test.each([
  ['drops', 'was edited', true],
  ['sends', 'was only open', false],
])('%s a deletion from an offline period if the document %s since', async (_, __, isEdited) => {
  const other = openComputer(server, { email: 'colleague@example.com' });
  await other.open(id);
  server.fault('rpc_', 'refuse', Infinity);
  await remove(computer);
  server.clearFaults();
  await other.sync.holdLease(other.scoped, id);
  if (isEdited) {
    await other.write(id, 'written meanwhile');
    await other.push(id);
  }
  expect(await listed(computer)).toEqual(isEdited ? [id] : []);
  await other.sync.dropLease(id);
  await computer.sync.afterLocalDelete(computer.scoped);
  expect(server.documents.get(id)?.deleted).toBe(!isEdited);
});

test('withdraws an unsent deletion when the document is restored', async () => {
  server.fault('rpc_', 'refuse', Infinity);
  await remove(computer);
  expect(await computer.sync.restoreFromTrash(computer.scoped, id)).toEqual({ ok: true });
  server.clearFaults();
  expect(await listed(computer)).toEqual([id]);
  expect(server.documents.get(id)?.deleted).toBe(false);
});

test('keeps a document whose folder still exists after a crash', async () => {
  await computer.sync.beforeLocalDelete(computer.scoped, id, { onlyIfRestorable: false });
  const restarted = openComputer(server, { rootDir: computer.rootDir });
  await listed(restarted);
  expect(server.documents.get(id)?.deleted).toBe(false);
  expect(await restarted.push(id)).toMatchObject({ ok: true });
});

test.each([
  ['opened again', async (other: TestComputer) => void (await other.open(id))],
  ['linked with the button', async (other: TestComputer) => void (await other.push(id))],
  [
    'open all the time',
    async (other: TestComputer) => {
      await other.sync.holdLease(other.scoped, id);
      expect(other.statuses.at(-1)).toMatchObject({ reload: true });
      await other.open(id);
    },
  ],
])('shows the newest version of restored slides on a computer that had noticed the deletion: %s', async (_, look) => {
  const other = openComputer(server);
  await other.open(id);
  await computer.write(id, 'newest');
  await remove(computer, { onlyIfRestorable: true });
  await other.open(id);
  expect(await other.sync.serverStatus(other.scoped, id)).toMatchObject({ state: 'local' });
  await computer.sync.restoreFromTrash(computer.scoped, id);
  await look(other);
  expect(await other.documents()).toEqual({ Plan: 'newest' });
  expect(await other.sync.serverStatus(other.scoped, id)).toMatchObject({ state: 'synced' });
  await other.write(id, 'and later');
  expect(await other.push(id)).toMatchObject({ ok: true });
  expect(JSON.stringify([...(server.documents.get(id)?.pages ?? [])])).toContain('and later');
});

test('restores slides that are still in the trash when a user wants to sync them again', async () => {
  const other = openComputer(server);
  await other.open(id);
  await remove(computer, { onlyIfRestorable: true });
  await other.open(id);
  await other.edit(id, 'written meanwhile');
  expect(await other.push(id)).toMatchObject({ ok: true });
  expect([server.documents.size, server.documents.get(id)?.deleted]).toEqual([1, false]);
  expect(JSON.stringify([...(server.documents.get(id)?.pages ?? [])])).toContain('written meanwhile');
});

test.each([true, false])(
  'copying leaves the original in the trash: the deletion was noticed before: %s',
  async (isNoticed) => {
    const other = openComputer(server);
    await other.open(id);
    if (!isNoticed) await other.write(id, 'unsent');
    await remove(computer, { onlyIfRestorable: true });
    if (isNoticed) await other.open(id);
    expect(await other.sync.sendChanges(other.scoped, id)).toEqual({ ok: true });
    expect([server.documents.size, server.documents.get(id)?.deleted]).toEqual([1, true]);
  },
);

test('moves a document to the trash only if the server has all of it', async () => {
  await computer.write(id, 'unsent');
  server.fault('document_save', 'refuse', Infinity);
  expect(await remove(computer, { onlyIfRestorable: true })).toBe(false);
  expect(await computer.textOf(id)).toBe('unsent');
  server.clearFaults();
  expect(await remove(computer, { onlyIfRestorable: true })).toBe(true);
  expect(JSON.stringify([...(server.documents.get(id)?.pages ?? [])])).toContain('unsent');
});

test('lists documents with the name that another computer gave them, until it deletes them', async () => {
  const other = openComputer(server);
  await other.open(id);
  const titles = async () => {
    const restarted = openComputer(server, { rootDir: other.rootDir }); // Its lists are not cached yet.
    const local = await restarted.repository.list();
    const options = { boardId: BOARD };
    await restarted.sync.serverOnlyDocuments(restarted.scoped, new Set(local.map((row) => row.id)), options);
    return (await restarted.sync.withServerChanges(restarted.scoped, local, options)).map(({ title }) => title);
  };
  const { revision } = await computer.repository.load(id);
  await computer.sync.noteLocalWrite(computer.scoped, id);
  await computer.repository.updateDocument({ id, title: 'Final plan', expectedRevision: revision });
  await computer.push(id);
  expect(await titles()).toEqual(['Final plan']);

  const edited = await computer.create('Edited on both');
  await computer.push(edited);
  await other.open(edited);
  await other.edit(edited, 'not sent yet');
  for (const deleted of [id, edited]) Object.assign(server.documents.get(deleted) ?? {}, { deleted: true });
  expect(await titles()).toEqual(['Edited on both']);

  Object.assign(server.documents.get(id) ?? {}, { deleted: false });
  expect(await titles()).toContain('Final plan');
});

test('reports edits that were made after another computer had deleted the slides as unsent', async () => {
  const other = openComputer(server);
  await other.open(id);
  await remove(computer, { onlyIfRestorable: true });
  await other.open(id);
  expect(await other.sync.unsentDocuments(other.rootDir)).toEqual([]);
  await other.edit(id, 'written after the deletion');
  expect(await other.sync.unsentDocuments(other.rootDir)).toEqual([{ id, boardId: BOARD }]);
});
