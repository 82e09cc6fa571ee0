// @vitest-environment jsdom
import { beforeAll, expect, it, vi } from 'vitest';
import { pause } from '../../../shared/async/pause.ts';
import { startTexts } from '../../locales/index.ts';
import { languageSetting } from '../../platform/language.ts';
import { addToast, askWhich, dismissToast } from '../../ui/index.ts';
import { uploadEdits } from './newVersions.ts';
import { copyOfficeFile, downloadOfficeFile, openFiles, openOfficeFile } from './openFiles.ts';

// The rest of the UI module stays real. Only the messages and the question are replaced, so that
// tests can inspect the toasts and answer for the user.
vi.mock('../../ui/index.ts', async (readOriginal) => ({
  ...(await readOriginal<object>()),
  addToast: vi.fn(),
  dismissToast: vi.fn(),
  askWhich: vi.fn(),
}));

// The expectations below compare English texts, so the language must be set and its texts loaded
// before the first test.
beforeAll(async () => {
  languageSetting.choose('en');
  await startTexts(languageSetting);
});

it.each([
  [true, 'changes won’t be saved', false],
  [false, 'Each save is uploaded', false],
  [true, 'changes won’t be saved', true],
  [false, 'Each save is uploaded', true],
])(
  'says whether saves of a Hangul file are uploaded (read-only: %s, “%s”, reloaded window: %s)',
  async (readOnly, message, isReloaded) => {
    vi.mocked(addToast).mockClear();
    vi.stubGlobal('tarvexbrdBridge', {
      // `alreadyOpen` is spread in only for a reloaded window, because `openOfficeFile` checks
      // whether the key exists, not its value. With `alreadyOpen: false`, the other cases would
      // take the reload path too.
      invoke: async (channel: string) =>
        channel === 'office-files:open'
          ? { success: true, readOnly, editing: 'button', ...(isReloaded && { alreadyOpen: true }) }
          : { success: true, edits: [] },
    });
    // The store of open files is shared by the tests, so each case needs its own id. A known id
    // would go to `showAgain` and skip the path tested here.
    await openOfficeFile({
      id: `office_${readOnly}_${isReloaded}`,
      title: 'Contract',
      boardId: 'house',
    });
    // Exactly one toast is expected, with one action. Since `editing` is "button", both the
    // read-only message and the editing message carry the button that finishes editing.
    expect(vi.mocked(addToast).mock.calls.map(([toast]) => [toast.message, toast.actions?.length])).toEqual([
      [expect.stringContaining(message), 1],
    ]);
  },
);

// The second call finds the file in the store and goes through `showAgain`. For a writable file
// with "button" editing, that sends the open request once more, which makes two.
it('opens a Hangul file again, because its window may be closed', async () => {
  const invoke = vi.fn(async (_channel: string) => ({ success: true, edits: [], readOnly: false, editing: 'button' }));
  vi.stubGlobal('tarvexbrdBridge', { invoke });
  const file = { id: 'office_closed', title: 'Contract', boardId: 'house' };
  await openOfficeFile(file);
  await openOfficeFile(file);
  expect(invoke.mock.calls.filter(([channel]) => channel === 'office-files:open')).toHaveLength(2);
});

it('shows that a file over the board is read-only after the window was reloaded', async () => {
  // An embedded file keeps its entry after a reload, while other files that are already open lose
  // theirs. The entry starts with `readOnly: false`, so true can only come from this answer.
  const answer = { success: true, alreadyOpen: true, edits: [], editing: 'editor', embedded: true, readOnly: true };
  vi.stubGlobal('tarvexbrdBridge', { invoke: async () => answer });
  await openOfficeFile({ id: 'office_embedded', title: 'Contract', boardId: 'house' }, { embed: true });
  expect(openFiles.getState().files.office_embedded).toMatchObject({ step: 'open', readOnly: true });
});

// The columns are what is downloaded, the user's answer, and the id that must be requested. Null
// stands for a cancelled question, after which no download may start.
it.each([
  ['the edits that were not uploaded', true, 'office_edits'],
  ['the version of the project', false, 'office_1'],
  ['nothing', null, null],
])('downloads %s if the user chooses them', async (_, isWanted, fileId) => {
  vi.mocked(askWhich).mockResolvedValueOnce(isWanted);
  const edits = [{ fileId: 'office_1', title: 'Contract', savedAt: '2026-01-01T00:00:00Z', path: '/contract.docx' }];
  const file = { id: 'office_edits', title: 'Contract (edits)', boardId: 'house' };
  // The same answer serves each channel. Its `file` has another id than the requested one, so the
  // downloaded id tells which version was taken.
  const invoke = vi.fn(async (_channel: string, _request: object) => ({ success: true, edits, file, files: [] }));
  vi.stubGlobal('tarvexbrdBridge', { invoke });
  await downloadOfficeFile('office_1');
  const downloads = invoke.mock.calls.filter(([channel]) => channel === 'office-files:download');
  expect(downloads).toEqual(fileId ? [['office-files:download', { fileId }]] : []);
});

it('opens the new file if the edits that were not uploaded had to be added separately', async () => {
  vi.mocked(askWhich).mockResolvedValueOnce(true);
  const edits = [
    { fileId: 'office_deleted', title: 'Contract', savedAt: '2026-01-01T00:00:00Z', path: '/contract.docx' },
  ];
  const file = { id: 'office_added', title: 'Contract (edits)', boardId: 'house' };
  // Only the deleted file has edits. `openOfficeFile` calls itself with the id of the new file,
  // and that second pass must find none, or the user would be asked again.
  const invoke = vi.fn(async (channel: string, { fileId }: { fileId?: string }) => ({
    ...{ success: true, file, files: [], readOnly: false, editing: 'editor' },
    edits: channel === 'office-files:unsynced-edits' && fileId === 'office_deleted' ? edits : [],
  }));
  vi.stubGlobal('tarvexbrdBridge', { invoke });
  await openOfficeFile({ id: 'office_deleted', title: 'Contract', boardId: 'house' });
  const opened = invoke.mock.calls.filter(([channel]) => channel === 'office-files:open');
  expect(opened).toMatchObject([[{}, { fileId: 'office_added' }]]);
  // Files opened by earlier tests are still in the store, so this matches one entry and ignores
  // the others.
  expect(openFiles.getState().files).toMatchObject({ office_added: { title: 'Contract (edits)', step: 'open' } });
  // The old file was entered as "opening" at first. That entry has to go once the edits turn out
  // to be in another file.
  expect(openFiles.getState().files.office_deleted).toBeUndefined();
});

it('dismisses the message about a failed upload once the edits are uploaded', async () => {
  const file = { id: 'office_1', title: 'Contract', boardId: 'house' };
  // The cast widens the type of the answer, so that the failure below, which has no `file`, is
  // accepted as well.
  const invoke = vi.fn(async () => ({ success: true, file, files: [] }) as object);
  invoke.mockResolvedValueOnce({ success: false, error: 'network_unavailable' });
  vi.stubGlobal('tarvexbrdBridge', { invoke });
  await uploadEdits({ fileId: 'office_1', title: 'Contract' });
  // The key is taken from the toast itself, so the test checks that the same message is dismissed,
  // however its key is built.
  const failure = vi.mocked(addToast).mock.lastCall?.[0].replaceKey;
  await uploadEdits({ fileId: 'office_1', title: 'Contract' });
  expect(dismissToast).toHaveBeenCalledWith(failure);
});

it('waits for edits that are already uploading before the server copies the file', async () => {
  // This promise holds back the answer to `use-edits`, so the upload stays unfinished until the
  // test resolves it.
  const uploaded = Promise.withResolvers<void>();
  const file = { id: 'office_1', title: 'Estimate', boardId: 'house' };
  const edits = [{ fileId: 'office_1', title: 'Estimate', path: '/Estimate.xlsx', savedAt: '2026-01-01T00:00:00Z' }];
  const channels: string[] = [];
  vi.stubGlobal('tarvexbrdBridge', {
    async invoke(channel: string) {
      channels.push(channel.replace('office-files:', ''));
      if (channel === 'office-files:use-edits') await uploaded.promise;
      return { success: true, files: [], edits, file };
    },
  });
  // Earlier tests have called `askWhich` too, and their calls would break the check below that
  // nobody was asked.
  vi.mocked(askWhich).mockClear();
  const upload = uploadEdits({ fileId: 'office_1', title: 'Estimate' });
  const copied = copyOfficeFile('house', { id: 'office_1', kind: 'xlsx', title: 'Estimate' });
  await vi.waitFor(() => expect(channels).toContain('unsynced-edits'));
  // The copy has asked for edits by now. The pause gives it time to go ahead too early, which
  // would show up as a question or a wrong order.
  await pause(5);
  uploaded.resolve();
  await Promise.all([upload, copied]);
  expect(askWhich).not.toHaveBeenCalled();
  // A single `use-edits` shows that the copy joined the running upload instead of starting
  // another. List requests are left out, as their timing doesn't matter here.
  expect(channels.filter((channel) => channel !== 'list')).toEqual(['unsynced-edits', 'use-edits', 'copy']);
});

// Here no upload is running, so the user is asked and agrees. The order of the channels proves
// that the edits are sent before the copy is requested.
it('uploads newer edits on this computer before the server copies the file', async () => {
  vi.mocked(askWhich).mockResolvedValueOnce(true);
  const channels: string[] = [];
  const edits = [{ fileId: 'office_1', title: 'Estimate', path: '/Estimate.xlsx', savedAt: '2026-01-01T00:00:00Z' }];
  vi.stubGlobal('tarvexbrdBridge', {
    async invoke(channel: string) {
      channels.push(channel.replace('office-files:', ''));
      return { success: true, files: [], edits, file: { id: 'office_1', title: 'Estimate', boardId: 'house' } };
    },
  });
  await copyOfficeFile('house', { id: 'office_1', kind: 'xlsx', title: 'Estimate' });
  expect(channels.filter((channel) => channel !== 'list')).toEqual(['unsynced-edits', 'use-edits', 'copy']);
});

// The last column counts the warnings: one for the download and one for the copy. A read-only file
// has no unsaved changes to lose, so it gets none.
it.each([
  ['edited', false, 2],
  ['read', true, 0],
])('says that copies lack unsaved changes while the file is %s in another program', async (id, readOnly, warnings) => {
  const answer = { success: true, edits: [], files: [], readOnly, editing: 'editor' };
  vi.stubGlobal('tarvexbrdBridge', { invoke: async () => answer });
  // This puts the file in the store, where `warnIfOpen` looks up its title and whether it is
  // read-only.
  await openOfficeFile({ id, title: 'Contract', boardId: 'house' });
  // Opening a read-only file shows a message of its own, which must not count as a warning.
  vi.mocked(addToast).mockClear();
  await downloadOfficeFile(id);
  await copyOfficeFile('house', { id, kind: 'docx', title: 'Contract' });
  const message = '“Contract” is still open. The copy contains only what you have saved there.';
  // The whole list of toasts is compared, so with 0 warnings no toast of another kind, such as an
  // error, may appear either.
  expect(vi.mocked(addToast).mock.calls).toEqual(Array(warnings).fill([{ type: 'warning', message }]));
});
