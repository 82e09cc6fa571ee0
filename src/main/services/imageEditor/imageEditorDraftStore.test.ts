/*
 * Runs the draft store on real files in a temporary folder, with a fake account that the tests can
 * switch or sign out. Opening a second store on the same folder stands for a restart: files
 * survive, while the discard limits held in memory are lost. The tests damage files or make single
 * file operations fail between writes, then read the draft back to see which copy the store picks.
 */
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { codedError } from '../../../shared/errors/codedError.ts';
import { createImageEditorDraftStore } from './imageEditorDraftStore.ts';

let rootDir: string;
/**
 * The fake account provider reads this at each call, so a test changes the account by assigning
 * it.
 */
let signedIn: string | null;
beforeEach(() => {
  rootDir = fs.mkdtempSync(path.join(os.tmpdir(), 'tarvexbrd-drafts-'));
  signedIn = 'user';
  onTestFinished(() => fs.rmSync(rootDir, { recursive: true }));
});

const account = { expectedAccountUserId: 'user' };
const open = () =>
  createImageEditorDraftStore({
    rootDir,
    accountScopeProvider: {
      captureAccountScope: () => ({ userId: signedIn, generation: 1 }) as never,
      // A scope captured before a change of signedIn is no longer current after it.
      isAccountScopeCurrent: (scope) => scope.userId === signedIn,
    },
  });
type Store = ReturnType<typeof open>;

const doc = { docId: 'doc', width: 10, height: 10, layers: [] };
const file = (name: string, text: string) => ({ name, bytes: new TextEncoder().encode(text) });
const write = (store: Store, draftSeq: number, more: object = {}) =>
  store.write({ ...account, docId: 'doc', draftSeq, doc, fileName: `copy ${draftSeq}`, ...more } as never);
const nameIn = async (store: Store) => {
  const answer = await store.read({ ...account, docId: 'doc' });
  return answer.ok ? answer.draft.fileName : answer.error;
};
/**
 * The account folder has a derived name, so it is looked up. This works as long as a test writes
 * for a single account.
 */
const folder = () => path.join(rootDir, 'accounts', fs.readdirSync(path.join(rootDir, 'accounts'))[0] ?? '', 'doc');

it('keeps the latest draft, and refuses outdated ones', async () => {
  const store = open();
  expect(await write(store, 2)).toMatchObject({ ok: true, draftSeq: 2 });
  expect(await write(store, 2)).toEqual({ ok: false, error: 'image_editor_draft_stale' });
  expect(await write(store, 3)).toMatchObject({ ok: true });
  expect(await nameIn(open())).toBe('copy 3');

  // The stored draft has number 3, but the limit rises to 12 as requested. Write 12 is then
  // refused although no draft is left, and 13 passes.
  await store.discard({ ...account, docId: 'doc', upToSeq: 12 });
  expect(await write(store, 12)).toEqual({ ok: false, error: 'image_editor_draft_discarded' });
  expect(await nameIn(store)).toBe('image_editor_draft_missing');
  expect(await write(store, 13)).toMatchObject({ ok: true });
});

// Draft 2 has become the current record and draft 1 the backup. Moving the current record back to
// "doc.json.next" leaves draft 2 complete, so it wins. A damaged record or an empty file of pixels
// makes draft 2 unusable, and draft 1 is found because its own file was kept.
it.each([
  [
    'before the new record takes its place',
    () => fs.renameSync(`${folder()}/doc.json`, `${folder()}/doc.json.next`),
    'copy 2',
  ],
  ['with a damaged record', () => fs.writeFileSync(`${folder()}/doc.json`, '{'), 'copy 1'],
  ['with an empty file of pixels', () => fs.writeFileSync(`${folder()}/files/b.png`, ''), 'copy 1'],
])('finds a complete draft after a crash %s', async (_when, crash, expected) => {
  const store = open();
  await write(store, 1, { surfaces: { 'layer:canvas': 'a.png' }, files: [file('a.png', 'first')] });
  await write(store, 2, { surfaces: { 'layer:canvas': 'b.png' }, files: [file('b.png', 'second')] });
  crash();
  expect(await nameIn(open())).toBe(expected);
  expect(await write(open(), 3)).toMatchObject({ ok: true });
  expect(await nameIn(open())).toBe('copy 3');
});

// Each round lets a different call to open fail: the first, then the second, and so on. The loop
// ends with the round in which the save needs fewer calls than the failing number, so that every
// call has had its turn.
it('keeps a saved draft if any of its files is unreadable for a moment', async () => {
  const openFile = fs.promises.open;
  const opening = vi.spyOn(fs.promises, 'open');
  onTestFinished(() => opening.mockRestore());
  const save = (draftSeq: number, name: string) =>
    write(open(), draftSeq, { surfaces: { 'layer:canvas': name }, files: [file(name, 'pixels')] });
  let hasFailed = true;
  for (let failing = 1; hasFailed; failing += 1) {
    // This store is dropped at once, and its discard limit with it. With one shared store, the
    // next write of draft 1 would be refused as discarded.
    await open().discard({ ...account, docId: 'doc' });
    await save(1, 'a.png');
    let opened = 0;
    opening.mockImplementation(async (...given) => {
      opened += 1;
      if (opened === failing) throw codedError('EMFILE');
      return openFile(...given);
    });
    const isSaved = await save(2, 'b.png').then(
      ({ ok }) => ok,
      () => false,
    );
    hasFailed = opened >= failing;
    opening.mockImplementation(openFile);
    // A save that reported success must be readable. After a failed one, either draft will do, but
    // one must be there.
    expect(await nameIn(open()), `failed at file ${failing}`).toMatch(isSaved ? 'copy 2' : /^copy [12]$/);
  }
});

it('requires all files of a draft, and removes unused ones', async () => {
  const store = open();
  const surfaces = { 'layer:canvas': 'a.png' };
  expect(await write(store, 1, { surfaces })).toEqual({ ok: false, error: 'image_editor_draft_file_missing' });
  await write(store, 1, { surfaces, preview: 'p.bin', files: [file('a.png', 'pixels'), file('p.bin', 'one')] });
  // The name of a ".bin" file is derived from its content, so an existing file is not written again.
  await write(store, 2, { surfaces, preview: 'p.bin', files: [file('a.png', 'more pixels'), file('p.bin', 'two')] });
  const read = async (name: string) => {
    const answer = await store.readFile({ ...account, docId: 'doc', name });
    return answer.ok ? Buffer.from(answer.bytes).toString() : answer.error;
  };
  expect([await read('a.png'), await read('p.bin')]).toEqual(['more pixels', 'one']);
  // After write 3, the backup is still draft 2, which uses both files. Write 4 makes draft 3 the
  // backup, and then no record refers to them.
  await write(store, 3);
  await write(store, 4);
  expect(fs.readdirSync(`${folder()}/files`)).toEqual([]);
  await expect(read('../doc.json')).rejects.toThrow('image_editor_draft_files_invalid');
});

it('lists the drafts of the signed-in account', async () => {
  const store = open();
  await write(store, 1, {
    boardId: 'board_a',
    surfaces: { 'layer:canvas': 'a.png' },
    files: [file('a.png', 'pixels')],
  });
  // The filter by board shortens the list but not the total, which stays at the 6 bytes of
  // "pixels".
  const list = (boardId?: string) => store.list({ ...account, ...(boardId && { boardId }) });
  expect(await list()).toMatchObject({ totalBytes: 6, drafts: [{ docId: 'doc', boardId: 'board_a', width: 10 }] });
  expect(await list('board_b')).toMatchObject({ totalBytes: 6, drafts: [] });
  // User ids are compared exactly, so a difference in case counts as another account.
  signedIn = 'USER';
  await expect(list()).rejects.toThrow('image_editor_draft_account_changed');
  signedIn = null;
  await expect(list()).rejects.toThrow('image_editor_draft_signed_out');
});

it('refuses invalid drafts', async () => {
  const store = open();
  // These mistakes throw instead of returning a refusal, and they do so before anything is
  // written, so each case can use number 1 again. The long layer has 90,000 characters but 270,000
  // bytes in UTF-8, and the limit counts bytes.
  const wrong: [object, string][] = [
    [{ docId: '../doc' }, 'image_editor_draft_doc_invalid'],
    [{ draftSeq: 0 }, 'image_editor_draft_seq_invalid'],
    [{ doc: { ...doc, width: 10_001 } }, 'image_editor_draft_invalid'],
    [{ doc: { ...doc, docId: 'other' } }, 'image_editor_draft_invalid'],
    [{ boardId: '' }, 'image_editor_draft_invalid'],
    [{ doc: { ...doc, layers: ['가'.repeat(90_000)] } }, 'image_editor_draft_too_large'],
    [{ files: [{ name: 'a.png', bytes: new Uint8Array() }] }, 'image_editor_draft_files_invalid'],
  ];
  for (const [fields, code] of wrong) await expect(write(store, 1, fields)).rejects.toThrow(code);
});
