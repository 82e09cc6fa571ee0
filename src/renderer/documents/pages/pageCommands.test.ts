/*
 * Tests the page commands that copy, resolve conflicts and export, against the real page store.
 * Navigation is mocked for the whole file, while the bridge or single methods of the lists and the
 * open page are replaced in each test. The tests share the store and the navigation spy, so each
 * sets the state it depends on. Uploads are held open by promises that a test resolves itself,
 * which shows what a command does before and after.
 */
import { expect, test, vi } from 'vitest';
import { pause } from '../../../shared/async/pause.ts';
import type { CopiedItem } from '../../../shared/channels/itemCopy.ts';
import type { PageRecord } from '../../../shared/channels/pages.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import { setCurrentAccount } from '../../bridge/account.ts';
import { delayCopiesDuring } from '../../project/files/runningImports.ts';
import { projectActions } from '../../project/index.ts';
import { copyPage, readUploadedBlocks, resolvePageConflict } from './pageCommands.ts';
import { pages } from './state/index.ts';

/**
 * Mock factories run before the module's own variables are set, so the spy must be hoisted with
 * them.
 */
const openNext = vi.hoisted(() => vi.fn());
vi.mock('../../platform/pages/navigation.ts', () => ({ openPage: () => {}, openPageFromHere: () => openNext }));
// The commands clear the text selection when they leave a page. With null, their optional call
// does nothing, and no DOM is needed.
vi.stubGlobal('getSelection', () => null);

const PAGE = { id: 'page', boardId: 'house', title: 'Kitchen' } as PageRecord;

// The last column names where the copy must end up. The codes are those that a failed save leaves
// in the store.
test.each([
  ['page_revision_conflict', 'same project'],
  ['page_edit_forbidden', 'new project'],
  // The user was removed from the project.
  ['page_not_found', 'new project'],
])('after "%s", saves a copy of the page in the %s', async (contentSaveError, expected) => {
  const created: unknown[] = [];
  const icons: unknown[] = [];
  // Stands in for the main process. It records created pages and icons, and answers other channels
  // with a plain success.
  const invoke = async (channel: string, sent: { boardId: string; pageId: string; icon?: string }) => {
    if (channel === 'pages:acquire-edit') return { success: true, granted: true };
    if (channel === 'pages:update-icon') icons.push(sent.icon);
    if (channel === 'pages:create') {
      // Creating a page in the old project is refused with the one code that makes the command
      // create a new project. This holds for "page_not_found" too, as that code only describes the
      // earlier save.
      if (sent.boardId === 'house' && expected === 'new project')
        return { success: false, error: 'page_edit_forbidden' };
      created.push(sent.boardId);
    }
    return { success: true, page: { id: sent.pageId, boardId: sent.boardId, title: '', revision: 1, content: [] } };
  };
  vi.stubGlobal('tarvexbrdBridge', { invoke, on: () => () => {}, flags: {} });
  setCurrentAccount({ userId: 'user', signedIn: true, sessionIncarnation: 1 });
  let newProject: string | undefined;
  // Keeps the id that the command chose, so that the created page can be compared with it below.
  vi.spyOn(projectActions, 'createProject').mockImplementation(async ({ id = '' }) => {
    newProject = id;
    return id;
  });
  // The page is opened first, so that the session has content to copy. The conflict is then
  // written straight into the store.
  await pages.detail.openPage('page');
  pages.store.setState({ activeBoardId: 'house', contentSaveStatus: 'conflict', contentSaveError });
  const page = { id: 'page', boardId: 'house', title: 'Kitchen', icon: '🍳' } as PageRecord;
  // A page that is no longer found is passed as null. Its icon is then unknown, so no icon change
  // is expected.
  const isListed = contentSaveError !== 'page_not_found';
  await resolvePageConflict('copy', isListed ? page : null);
  expect(created).toEqual([expected === 'new project' ? newProject : 'house']);
  expect(icons).toEqual(isListed ? ['🍳'] : []);
});

test('gives each copy that is saved after a conflict its own name', async () => {
  // Skips the session's own conflict handling and only calls the function that creates the copy,
  // with empty content.
  vi.spyOn(pages.detail, 'resolveConflict').mockImplementation(async (_choice, createCopy) => createCopy?.([]) ?? null);
  const create = vi.spyOn(pages.lists, 'createPage').mockImplementation(async (boardId, title = '') => {
    const copy = { ...PAGE, boardId, title };
    // The new copy must be listed, because the next call reads the taken names from this list.
    pages.store.setState(({ pagesByBoard }) => ({ pagesByBoard: { house: [...(pagesByBoard.house ?? []), copy] } }));
    return copy;
  });
  pages.store.setState({ activeBoardId: 'house', pagesByBoard: { house: [PAGE] } });
  await resolvePageConflict('copy', PAGE);
  await resolvePageConflict('copy', PAGE);
  const [first, second] = create.mock.calls.map(([, title]) => title);
  expect(second).not.toBe(first);
  // Gives the following tests the real methods back.
  vi.restoreAllMocks();
});

test.each([
  ['an open page', 'page'],
  ['a page in the list', null],
])(
  'duplicates %s only when its images are uploaded, and shows the copy in its place',
  async (_case, selectedPageId) => {
    // The spy is shared, so calls from an earlier case would be counted here.
    openNext.mockClear();
    const item: CopiedItem = { kind: 'page', id: 'copy', boardId: 'house', title: '', teamBoard: false };
    const copy = vi.spyOn(pages.lists, 'copyPage').mockClear().mockResolvedValue(item);
    vi.spyOn(pages.detail, 'flush').mockResolvedValue({ success: true });
    vi.spyOn(pages.detail, 'sendDraft').mockResolvedValue(true);
    pages.store.setState({ selectedPageId });
    const upload = Promise.withResolvers<void>();
    // Registers a pending upload under the page's id, which is what the copy waits for.
    void delayCopiesDuring('page', upload.promise);
    const copied = copyPage(PAGE);
    // Gives the command time to run as far as it can. Without the wait for the upload, it would
    // have copied by now.
    await pause(0);
    expect(copy).not.toHaveBeenCalled();
    upload.resolve();
    await copied;
    expect(copy).toHaveBeenCalledOnce();
    // Only the copy of an open page is opened: "page" expects one call, null expects none.
    expect(openNext.mock.calls).toEqual(selectedPageId ? [['pages', { id: 'house', page: 'copy' }]] : []);
  },
);

test('offers the edits of linked office files if the page cannot be copied without them', async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  // This code makes the command offer the unsynced edits, which shows as a call on the bridge. The
  // command then reports the error itself, so awaiting it does not reject.
  vi.spyOn(pages.lists, 'copyPage').mockRejectedValue(codedError('item_copy_unsent'));
  vi.spyOn(pages.detail, 'sendDraft').mockResolvedValue(true);
  pages.store.setState({ selectedPageId: null });
  const invoke = vi.fn(async (_channel: string) => ({ success: true, edits: [] }));
  vi.stubGlobal('tarvexbrdBridge', { invoke, flags: {} });
  await copyPage(PAGE);
  expect(invoke).toHaveBeenCalledWith('office-files:unsynced-edits', {});
});

test('exports the open page only with the images that are still uploading', async () => {
  pages.store.setState({ selectedPageId: 'page' });
  const blocks = vi.spyOn(pages.detail, 'blocks').mockReturnValue([]);
  const upload = Promise.withResolvers<void>();
  // Held for "page" only. The second read below uses another id and fails because that page is not
  // the selected one.
  void delayCopiesDuring('page', upload.promise);
  const read = readUploadedBlocks('page');
  await pause(0);
  expect(blocks).not.toHaveBeenCalled();
  upload.resolve();
  await expect(read).resolves.toEqual([]);
  // The content of another page must not be exported if the user has opened it meanwhile.
  await expect(readUploadedBlocks('previous page')).rejects.toThrow();
});
