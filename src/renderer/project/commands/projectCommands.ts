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
import { addToast, confirm, dismissToast } from '../../ui/index.ts';
import { describeAccessChange, readAccessChange } from '../access/folderAccess.ts';
import { createFolderId } from '../actions/folders.ts';
import type { NewProject } from '../actions/projectLifecycle.ts';
import { boardSharing, projectActions, projects } from '../index.ts';
import { removeWithoutNotice } from '../ownRemovals.ts';
import { createBoardId } from '../records/boardRecord.ts';
import { dismissBoardNotice } from '../savingNotices.ts';
import { canvasLists } from '../state/canvasLists.ts';
import { findBoard } from '../state/projectsState.ts';
import { showChangeFailure } from './changeFailure.ts';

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
  return tellFailure(i18n.t('common:boardList.createFailed'), async () => {
    const id = await projectActions.createProject({ ...wish, id: newId, name });
    onCreated(id);
    // Don't await this: clicking the button again does nothing until the task ends.
    void nameFirstBoard(id);
  });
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
  if (wanted && wanted !== before) await change(() => projectActions.renameProject(boardId, wanted));
}

export async function toggleStar(boardId: ProjectId, starred: boolean): Promise<void> {
  await change(() => projectActions.starProject(boardId, !starred));
}

export async function moveProject(boardId: ProjectId, folder: { id: FolderId; name: string }): Promise<void> {
  await change(async () => {
    if (await confirmAccessChange(boardId, folder)) await move(boardId, folder);
  });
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
  });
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
    if (isWhole) addToast({ type: 'success', message: i18n.t('common:boardList.copied') });
    else addToast({ type: 'warning', message: i18n.t('common:boardList.copiedWithoutEdits'), duration: 0 });
    reportSkippedItems(skipped);
  };
  await change(() => showWhile(i18n.t('common:boardList.copying'), copy));
}

/**
 * Shows the message until the copy is complete, and keeps the window open meanwhile. Use it inside of `change`,
 * so that a retry shows it again.
 */
export async function showWhile(message: string, task: () => Promise<void>): Promise<void> {
  const toast = addToast({ message, duration: 0 });
  try {
    await holdWindowDuring(task(), 'close_copy_running');
  } finally {
    dismissToast(toast);
  }
}

/** Tells how much a copy lacks, for example because the account may not copy a document. */
export function reportSkippedItems(skipped: SkippedItemCounts | undefined): void {
  const { office = 0, document = 0, ghost = 0, library = 0, image = 0 } = skipped ?? {};
  const count = office + document + ghost + library + image;
  if (count) addToast({ type: 'warning', message: i18n.t('common:boardList.itemsSkipped', { count }), duration: 0 });
}

/** Deletes without asking, because the user can undo it here or restore the project from the trash. */
export async function trashProject(boardId: ProjectId): Promise<void> {
  const organizationId = findBoard(projects.store.getState().projects, boardId)?.project.organizationId;
  await change(async () => {
    const canvases = memberOf(canvasLists.getState(), boardId) ?? [];
    await removeWithoutNotice(boardId, () => projectActions.trashProject(boardId));
    for (const { id } of canvases) dismissBoardNotice(id);
    addToast({
      message: i18n.t('common:boardList.trashed'),
      actions: [
        { label: i18n.t('common:boardList.undo'), onClick: () => void restoreFromTrash(boardId, organizationId) },
      ],
    });
    // The page of the project would only say that it no longer exists.
    const { route, params } = placeOf(location.hash);
    if (route === 'project' && params.id === boardId) openPage('home');
  });
}

async function restoreFromTrash(boardId: ProjectId, organizationId: string | null = null): Promise<void> {
  await change(async () => {
    const trashed = (await projectActions.listTrash(organizationId)).find((one) => one.boardId === boardId);
    if (trashed) await projectActions.restoreProject(trashed);
  });
}

/** Returns false if the change failed, after showing the reason. */
export function change(task: () => Promise<unknown>): Promise<boolean> {
  return tellFailure(i18n.t('common:boardList.changeFailed'), task);
}

async function tellFailure(title: string, task: () => Promise<unknown>): Promise<boolean> {
  try {
    await task();
    return true;
  } catch (error) {
    // The account has changed, so the new user must not see the failure.
    if (codeOf(error) === 'project_write_account_changed') return false;
    console.warn('[projects] a change failed:', error);
    await showChangeFailure(title, error, { retry: () => tellFailure(title, task) });
    return false;
  }
}
