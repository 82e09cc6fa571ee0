/** The actions of project lists and menus, including their messages to the user. */

import { createSingleFlight } from '../../../shared/async/singleFlight.ts';
import { primaryBoardCanvasId } from '../../../shared/board/rows/boardCanvasIds.ts';
import type { SkippedItemCounts } from '../../../shared/channels/project.ts';
import { codeOf } from '../../../shared/errors/codedError.ts';
import type { FolderId, ProjectId } from '../../../shared/ids.ts';
import { memberOf } from '../../../shared/records/memberOf.ts';
import { cutText, freeName } from '../../../shared/records/texts.ts';
import { i18n } from '../../locales/index.ts';
import { holdWindowDuring } from '../../platform/closing/holdWindowDuring.ts';
import { openPage, openPageFromHere, placeOf } from '../../platform/pages/navigation.ts';
import { addToast, confirm, dismissToast, isToastShown } from '../../ui/index.ts';
import { describeAccessChange, readAccessChange } from '../access/folderAccess.ts';
import { projectLabels } from '../access/ownerLabel.ts';
import { createFolderId } from '../actions/folders.ts';
import type { NewProject } from '../actions/projectLifecycle.ts';
import { boardSharing, projectActions, projects } from '../index.ts';
import { removeWithoutNotice } from '../ownRemovals.ts';
import { projectItemsOf } from '../projectItems.ts';
import { createBoardId } from '../records/boardRecord.ts';
import { dismissBoardNotice } from '../savingNotices.ts';
import { canvasLists } from '../state/canvasLists.ts';
import { findBoard } from '../state/projectsState.ts';
import { isRetryable, showChangeFailure } from './changeFailure.ts';

export function openProject(boardId: ProjectId): void {
  openPage('project', { id: boardId });
}

/** Prevents a double click from creating two projects. */
const creations = createSingleFlight<boolean>();

export async function createProject(folderId: FolderId | null): Promise<void> {
  const openNext = openPageFromHere();
  await creations.run(folderId ?? '', () => addProject({ folderId, open: true }, (id) => openNext('board', { id })));
}

/** Creates a project for the results of the current page, which stays open. */
export async function createProjectForResults(onCreated: (boardId: ProjectId) => void): Promise<void> {
  await creations.run('results', () => addProject({ folderId: null }, onCreated));
}

function addProject(wish: Pick<NewProject, 'folderId' | 'open'>, onCreated: (boardId: ProjectId) => void) {
  const name = freeProjectName(i18n.t('common:boardList.newName'));
  const newId = createBoardId();
  return tellFailure(
    i18n.t('common:boardList.createFailed'),
    async () => {
      const id = await projectActions.createProject({ ...wish, id: newId, name });
      onCreated(id);
      // Don't await this: clicking the button again does nothing until the task ends.
      void nameFirstBoard(id);
    },
    'create-project',
  );
}

function freeProjectName(name: string): string {
  const taken = projects.store.getState().projects.flatMap(({ boards }) => boards.map((board) => board.name));
  return freeName(name, taken);
}

/** The server names the first board after the project, which is usually renamed soon. */
async function nameFirstBoard(boardId: ProjectId): Promise<void> {
  try {
    await i18n.loadNamespaces('project');
    const name = i18n.t('project:boards.newName', { number: 1 });
    await projectActions.renameBoard(boardId, primaryBoardCanvasId(boardId), name);
  } catch (error) {
    console.warn('[projects] the first board keeps its name:', error);
  }
}

export async function renameProject(boardId: ProjectId, name: string): Promise<void> {
  const wanted = name.trim();
  const before = findBoard(projects.store.getState().projects, boardId)?.board.name;
  if (!wanted || wanted === before) return;
  const title = i18n.t('common:boardList.renameFailed', { name: before ?? '', wanted });
  const key = `rename-${boardId}`;
  // The title changes with the name. A later attempt must still replace the notice of this one.
  await tellFailure(title, () => projectActions.renameProject(boardId, wanted), key, `${FAILURE_TOAST} ${key}`);
}

export async function toggleStar(boardId: ProjectId, starred: boolean): Promise<void> {
  await change(() => projectActions.starProject(boardId, !starred), `star-${boardId}`);
}

export async function moveProject(boardId: ProjectId, folder: { id: FolderId; name: string }): Promise<void> {
  await change(async () => {
    if (await confirmAccessChange(boardId, folder)) await move(boardId, folder);
  }, `move-${boardId}`);
}

/** The folder is created where the project is: in the account's own space or in its team. */
export async function moveProjectToNewFolder(boardId: ProjectId, name: string): Promise<void> {
  const beside = findBoard(projects.store.getState().projects, boardId)?.project;
  const newId = createFolderId();
  const folder = { id: null, name: name.trim() };
  let folderId: FolderId | null = null;
  await change(async () => {
    if (!(await confirmAccessChange(boardId, { ...folder, id: folderId }))) return;
    // If only the move has failed, the next attempt uses the same folder.
    folderId ??= await projectActions.createFolder(name, { beside, id: newId });
    await move(boardId, { ...folder, id: folderId });
  }, `move-${boardId}`);
}

async function move(boardId: ProjectId, folder: { id: FolderId; name: string }): Promise<void> {
  await projectActions.moveProject(boardId, folder.id);
  addToast({ type: 'success', message: i18n.t('common:boardList.moved', { folder: folder.name }) });
}

/** Returns true if the move changes nobody's access, or if the user agrees to that. */
async function confirmAccessChange(boardId: ProjectId, folder: { id: FolderId | null; name: string }) {
  const place = findBoard(projects.store.getState().projects, boardId);
  // All members of a team can open all of its folders.
  if (!place || place.project.organizationId) return true;
  const accessChange = await readAccessChange(
    { boards: [place.board], from: place.project.id, to: folder.id },
    boardSharing,
  );
  const message = describeAccessChange(accessChange);
  if (!message) return true;
  const title = i18n.t('common:boardList.moveQuestion', { folder: folder.name });
  return confirm({ title, message, confirmLabel: i18n.t('common:boardList.move') });
}

/** Leaves room for the word "copy" and a number: the name of a team project has at most 120 characters. */
const MOST_COPIED_CHARACTERS = 110;

export async function copyProject(
  boardId: ProjectId,
  name: string,
  onCopied?: (copyId: ProjectId) => void,
): Promise<void> {
  const requestId = crypto.randomUUID();
  const copied = cutText(name, MOST_COPIED_CHARACTERS);
  const title = freeProjectName(i18n.t('common:boardList.copyName', { name: copied }));
  const copy = async () => {
    const { boardId: copyId, isWhole, skipped } = await projectActions.copyProject(boardId, title, requestId);
    onCopied?.(copyId);
    // The user may have copied the project on its own screen, which still shows the original.
    const actions = [{ label: i18n.t('common:boardList.open'), onClick: () => openProject(copyId) }];
    if (isWhole) addToast({ type: 'success', message: i18n.t('common:boardList.copied'), actions });
    else addToast({ type: 'warning', message: i18n.t('common:boardList.copiedWithoutEdits'), duration: 0, actions });
    reportSkippedItems(skipped);
  };
  await tellFailure(
    i18n.t('common:boardList.copyFailed'),
    () => showWhile(i18n.t('common:boardList.copying'), copy),
    `copy-${boardId}`,
  );
}

/**
 * Shows the message until the copy is complete, and keeps the window open meanwhile. Use it inside of `change` or
 * `tellFailure`, so that a retry shows it again.
 */
export async function showWhile(message: string, task: () => Promise<void>): Promise<void> {
  const toast = addToast({ message, duration: 0 });
  try {
    await holdWindowDuring(task(), 'close_copy_running');
  } finally {
    dismissToast(toast);
  }
}

/** Lists what a copy lacks. The names of documents are unknown: the account may not be allowed to see them. */
export function reportSkippedItems(skipped: SkippedItemCounts | undefined): void {
  if (skipped?.image) {
    const message = i18n.t('common:boardList.imagesLost', { count: skipped.image });
    addToast({ type: 'warning', message, duration: 0 });
  }
  if (skipped?.ghost) {
    const message = i18n.t('common:boardList.unfinishedSkipped', { count: skipped.ghost });
    addToast({ type: 'warning', message, duration: 0 });
  }
  const kinds = (['document', 'office', 'library'] as const).filter((kind) => skipped?.[kind]);
  if (kinds.length === 0) return;
  const documents = kinds.map((kind) => i18n.t(`common:boardList.skipped.${kind}`, { count: skipped?.[kind] }));
  const message = i18n.t('common:boardList.documentsSkipped', { documents: documents.join(', ') });
  addToast({ type: 'warning', message, duration: 0 });
}

/** Deletes without asking, because the user can undo it here or restore the project from the trash. */
export async function trashProject(boardId: ProjectId): Promise<void> {
  const items = projectItemsOf(projects.store.getState().projects);
  const item = items.find(({ board }) => board.id === boardId);
  const organizationId = item?.folder.organizationId;
  // This text can include the name of a folder that the program created.
  await i18n.loadNamespaces('tools');
  const title = item && projectLabels(items)(item);
  await change(async () => {
    const canvases = memberOf(canvasLists.getState(), boardId) ?? [];
    await removeWithoutNotice(boardId, () => projectActions.trashProject(boardId));
    for (const { id } of canvases) dismissBoardNotice(id);
    addToast({
      // After several deletions, the user has to know which project each notice restores.
      title,
      message: i18n.t('common:boardList.trashed'),
      actions: [
        { label: i18n.t('common:boardList.undo'), onClick: () => void restoreFromTrash(boardId, organizationId) },
      ],
    });
    // The page of the project would only say that it no longer exists.
    const { route, params } = placeOf(location.hash);
    if (route === 'project' && params.id === boardId) openPage('home');
  }, `trash-${boardId}`);
}

async function restoreFromTrash(boardId: ProjectId, organizationId: string | null = null): Promise<void> {
  await change(async () => {
    const trashed = (await projectActions.listTrash(organizationId)).find((one) => one.boardId === boardId);
    if (trashed) await projectActions.restoreProject(trashed);
    // Under the same name as the deletion, which must not be repeated after this.
  }, `trash-${boardId}`);
}

const FAILURE_TOAST = 'project-change';
/** For each notice, the failed changes that its button repeats, by their names. */
const failedChanges = new Map<string, Map<string, () => Promise<unknown>>>();

/**
 * Returns false if the change failed, after showing the reason. `name` identifies the change and its project: when it
 * succeeds later, the notice no longer repeats the failed attempt. Otherwise, its button could for example delete a project
 * again that was restored meanwhile.
 */
export function change(task: () => Promise<unknown>, name?: string): Promise<boolean> {
  return tellFailure(i18n.t('common:boardList.changeFailed'), task, name);
}

async function tellFailure(
  title: string,
  task: () => Promise<unknown>,
  name: string = crypto.randomUUID(),
  // Notices with different titles must not replace each other: their buttons repeat different changes.
  notice = `${FAILURE_TOAST} ${title}`,
): Promise<boolean> {
  const failed = failedChanges.get(notice) ?? new Map<string, () => Promise<unknown>>();
  failedChanges.set(notice, failed);
  try {
    await task();
    if (failed.delete(name) && !failed.size) dismissToast(notice);
    return true;
  } catch (error) {
    const code = codeOf(error) ?? '';
    // The account has changed, so the new user must not see the failure.
    if (code === 'project_write_account_changed') return false;
    console.warn('[projects] a change failed:', error);
    if (!isRetryable(error)) {
      await showChangeFailure(title, error, { replaceKey: `${notice} ${name}` });
      return false;
    }
    // The user has closed the notice of the earlier ones.
    if (!isToastShown(notice)) failed.clear();
    failed.set(name, task);
    const retry = async () => {
      const changes = [...failed];
      failed.clear();
      for (const [earlier, again] of changes) await tellFailure(title, again, earlier, notice);
    };
    await showChangeFailure(title, error, { replaceKey: notice, retry });
    return false;
  }
}
