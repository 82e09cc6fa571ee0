/** The actions for library items. Each shows a notification with its result. */
import type { SaveLibraryItem, SaveLibraryItemAnswer } from '../../../shared/channels/library.ts';
import { codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import type { LibraryFolder, LibraryItem } from '../../../shared/library/libraryRecords.ts';
import { invokeMain } from '../../bridge/index.ts';
import { i18n } from '../../locales/index.ts';
import { noteSavedFile } from '../../platform/downloads/downloadActivity.ts';
import { showSaveFailure } from '../../platform/downloads/saveFailures.ts';
import { commonFailureTextOr } from '../../platform/errors/commonFailures.ts';
import { addToast, dismissToast } from '../../ui/index.ts';
import { followTransfer } from '../boardTransfer.ts';
import { fileNameOf } from '../draggedItems.ts';
import { refusalKeyOf } from '../refusals.ts';
import { removals } from './libraryStore.ts';
import { deferClose } from './pendingChanges.ts';

const UNDO_MS = 7_000;
const PLACING = 'library-placing';

/** Adds the items to the board that is open in the main window. */
export async function putOnBoard(
  items: readonly { id: string }[],
  chooseProject: () => void,
  /** Returns null if the item was added. */
  send: (id: string) => Promise<string | null> = sendToBoard,
): Promise<void> {
  addToast({ replaceKey: PLACING, message: i18n.t('library:placing'), duration: 0 });
  const refusals = (await Promise.all(items.map(({ id }) => send(id)))).filter((refusal) => refusal !== null);
  const [refusal] = refusals;
  if (refusal === undefined) {
    addToast({
      replaceKey: PLACING,
      type: 'success',
      duration: 3_000,
      message: i18n.t('library:placed', { count: items.length }),
    });
    return;
  }
  const known = refusalKeyOf(refusal);
  const isWithoutBoard = known === 'no_open_board' || known === 'board_read_only';
  const placed = items.length - refusals.length;
  addToast({
    replaceKey: PLACING,
    type: 'warning',
    // Otherwise, the user would add all items again.
    ...(placed > 0 && { title: i18n.t('library:partlyPlaced', { placed, total: items.length }) }),
    message: commonFailureTextOr(refusal, i18n.t(`library:refusals.${known}`)),
    actions: isWithoutBoard ? [{ label: i18n.t('library:chooseProject'), onClick: chooseProject }] : [],
  });
}

const sendToBoard = (id: string) =>
  followTransfer((boardTransferRequestId) => invokeMain('library:send-to-board', { id, boardTransferRequestId }));

type RemovedItem = Pick<LibraryItem, 'id'> & Partial<Pick<LibraryItem, 'assetId'>>;

/** The items that are being removed, by the function that removes them without waiting for the undo time. */
const pendingRemovals = new Map<() => Promise<void>, Set<RemovedItem>>();

/**
 * The removals that the user can still undo, oldest first. The keys are functions that delete the items now, the values
 * are functions that restore them.
 */
const undoable = new Map<() => void, () => void>();

/** Deletes the items after a few seconds in which the user can undo it. */
export function removeItems(items: readonly RemovedItem[]): void {
  const removed = new Set(items);
  const finish = removeLater({
    message: i18n.t('library:removed', { count: items.length }),
    ids: items.map(({ id }) => id),
    remove: () => Promise.all([...removed].map(({ id }) => invokeMain('library:delete-item', id))),
    onEnd: () => pendingRemovals.delete(finish),
  });
  pendingRemovals.set(finish, removed);
}

/** Deletes the folder after a few seconds in which the user can undo it. Its items stay in the library. */
export function removeFolder({ id, name }: Pick<LibraryFolder, 'id' | 'name'>): void {
  removeLater({
    message: i18n.t('library:folderRemoved', { name }),
    ids: [id],
    remove: () => invokeMain('library:delete-folder', id),
  });
}

interface Removal {
  message: string;
  /** Hidden from now on. */
  ids: readonly string[];
  remove: () => Promise<unknown>;
  onEnd?: () => void;
}

/** Returns a function that removes them without waiting. */
function removeLater({ message, ids, remove, onEnd }: Removal): () => Promise<void> {
  async function carryOut(isWanted: boolean): Promise<void> {
    undoable.delete(finish);
    // What was deleted stays hidden until the reloaded list no longer contains it.
    const isGone = !isWanted && (await showFailure(remove()));
    if (!isGone) mark(ids, false);
    allowClose();
    onEnd?.();
  }
  let decision: Promise<void> | undefined;
  /** Only the first call has an effect. */
  const decide = (isWanted: boolean) => {
    decision ??= carryOut(isWanted);
    return decision;
  };
  const goOn = () => void decide(false);
  mark(ids, true);
  const allowClose = deferClose();
  const toastId = addToast({
    message,
    duration: UNDO_MS,
    onClose: goOn,
    actions: [{ label: i18n.t('library:undo'), onClick: () => void decide(true) }],
  });
  const finish = () => {
    const finished = decide(false);
    dismissToast(toastId);
    return finished;
  };
  undoable.set(finish, () => {
    void decide(true);
    dismissToast(toastId);
  });
  return finish;
}

/** Restores what was removed last. Returns false if nothing can be restored anymore. */
export function undoLastRemoval(): boolean {
  const undo = [...undoable.values()].at(-1);
  undo?.();
  return undo !== undefined;
}

/** Call this when the window closes. Otherwise, the deleted items would be back the next time it opens. */
export function finishRemovals(): void {
  for (const finish of undoable.keys()) void finish();
}

/** Keeps an item that is about to be deleted, because the user has just added it again from a board. */
export function keepRemovedItem(assetId: string): void {
  for (const [finish, removed] of pendingRemovals) {
    const kept = [...removed].filter((item) => item.assetId === assetId);
    for (const item of kept) removed.delete(item);
    mark(
      kept.map(({ id }) => id),
      false,
    );
    if (!removed.size) void finish();
  }
}

function mark(ids: readonly string[], isRemoved: boolean): void {
  removals.setState(({ ids: held }) => {
    const others = [...held].filter((id) => !ids.includes(id));
    return { ids: new Set(isRemoved ? [...others, ...ids] : others) };
  });
}

/**
 * Saves a new item. An item that was just removed still counts as already in the library. Its removal is then carried
 * out first, because it would otherwise delete what the user has just added again.
 */
export async function saveItem(request: SaveLibraryItem): Promise<SaveLibraryItemAnswer> {
  const answer = await invokeMain('library:save-item', request);
  if (answer.success || !answer.duplicate) return answer;
  const maybeSame = ({ assetId }: RemovedItem) => assetId === undefined || assetId === request.item.assetId;
  const pending = [...pendingRemovals].filter(([, items]) => [...items].some(maybeSame));
  if (!pending.length) return answer;
  await Promise.all(pending.map(([finish]) => finish()));
  return invokeMain('library:save-item', request);
}

export const renameItem = (id: string, name: string) => showFailure(invokeMain('library:rename-item', { id, name }));
export const setFavorite = ({ id, isFavorite }: Pick<LibraryItem, 'id' | 'isFavorite'>) =>
  showFailure(invokeMain('library:set-favorite', { itemId: id, value: !isFavorite }));
export const moveItems = (ids: readonly string[], folderId: string | null) =>
  showFailure(Promise.all(ids.map((itemId) => invokeMain('library:move-item', { itemId, folderId }))));

/** Moves the items with these assets to the folder, except those that the user has put in another one. */
export function moveLooseItems(assetIds: ReadonlySet<string>, folderId: string): Promise<boolean> {
  const move = async () => {
    const { items } = await invokeMain('library:get-all');
    const loose = items.filter((item) => !item.folderId && item.assetId && assetIds.has(item.assetId));
    await Promise.all(loose.map(({ id }) => invokeMain('library:move-item', { itemId: id, folderId })));
  };
  return showFailure(move());
}

export async function exportItem(item: LibraryItem): Promise<void> {
  const { assetId, fileExt } = item;
  if (!assetId || !fileExt) return;
  const request = { assetId, fileExt, defaultName: fileNameOf(item) };
  const answer = await invokeMain('library:export-item', request).catch(showNotSaved);
  if (!answer) return;
  if ('success' in answer) addToast({ type: 'error', message: i18n.t('library:fileMissing') });
  else if (answer.saved) {
    const { fileName, filePath: path } = answer;
    const payload = { source: { assetId }, defaultName: request.defaultName, origin: 'local-library' };
    noteSavedFile({ ...payload, title: item.name || fileName }, { fileName, path });
    addToast({ type: 'success', message: i18n.t('library:saved', { name: fileName }) });
  }
}

/** Also for items of the online library. */
export async function showNotSaved(error: unknown): Promise<null> {
  if (!(await showSaveFailure(error))) addToast({ type: 'error', message: i18n.t('library:notSaved') });
  return null;
}

export function createFolder(name: string): Promise<unknown> {
  const folder: LibraryFolder = {
    id: `folder_${crypto.randomUUID()}`,
    name,
    parentId: null,
    createdAt: new Date().toISOString(),
  };
  return showFailure(invokeMain('library:add-folder', folder));
}
export const renameFolder = (id: string, name: string) =>
  showFailure(invokeMain('library:rename-folder', { id, name }));

/** Returns true on success, and shows an error otherwise. */
async function showFailure(change: Promise<unknown>): Promise<boolean> {
  try {
    await change;
    return true;
  } catch (error) {
    console.warn('[library] a change failed:', codeOf(error) ?? messageOf(error));
    addToast({ type: 'error', message: commonFailureTextOr(error, i18n.t('library:changeFailed')) });
    return false;
  }
}
