/** The actions for the boards of one project, including their messages to the user. */

import { createSingleFlight } from '../../../shared/async/singleFlight.ts';
import type { BoardCanvasEntry, BoardRecord } from '../../../shared/board/records.ts';
import type { BoardId, ProjectId } from '../../../shared/ids.ts';
import { memberOf } from '../../../shared/records/memberOf.ts';
import { freeName, freeNumberedName } from '../../../shared/records/texts.ts';
import { i18n, type TextKey, textOf } from '../../locales/index.ts';
import { openPage, openPageFromHere } from '../../platform/pages/navigation.ts';
import { projectLabel } from '../../project/access/ownerLabel.ts';
import { createCanvasId } from '../../project/actions/canvases.ts';
import { change, reportSkippedItems, showWhile } from '../../project/commands/projectCommands.ts';
import { projectActions, projects, syncSupabaseProjects } from '../../project/index.ts';
import type { LostEdits } from '../../project/live/lostEdits.ts';
import { removeUnsentEdits } from '../../project/live/unsentEdits.ts';
import { projectItemsOf } from '../../project/projectItems.ts';
import { isBoardCanvasFull } from '../../project/records/boardCanvasFull.ts';
import { removeLocalCopyNotice } from '../../project/saving/bodyPipeline.ts';
import { dismissBoardNotice } from '../../project/savingNotices.ts';
import type { BoardSession } from '../../project/session/boardSession.ts';
import { canvasLists } from '../../project/state/canvasLists.ts';
import { closeBoardTab } from '../../project/tabs.ts';
import { addToast, confirm } from '../../ui/index.ts';
import { createRecoveryCopy } from './recoveryCopies.ts';

/** Prevents a double click from creating two boards. */
const creations = createSingleFlight<void>();

export async function createBoard(boardId: ProjectId): Promise<void> {
  const taken = (memberOf(canvasLists.getState(), boardId) ?? []).map(({ name }) => name);
  const name = freeNumberedName((number) => i18n.t('project:boards.newName', { number }), taken);
  const openNext = openPageFromHere();
  const canvas = createCanvasId();
  await creations.run(boardId, () =>
    attempt(async () => {
      await projectActions.createBoard(boardId, name, canvas);
      openNext('board', { id: boardId, canvas });
    }),
  );
}

export async function renameBoard(boardId: ProjectId, canvasId: BoardId, name: string): Promise<void> {
  await attempt(() => projectActions.renameBoard(boardId, canvasId, name));
}

/** Copies the board to another project, or duplicates it in its own. */
export async function copyBoard(
  boardId: ProjectId,
  { id, name }: BoardCanvasEntry,
  target: BoardRecord,
): Promise<void> {
  const t = i18n.getFixedT(null, 'project');
  const taken = (memberOf(canvasLists.getState(), target.id) ?? []).map((board) => board.name);
  const copySuffix = freeName(name + t('boards.copySuffix'), taken).slice(name.length);
  const copy = { boardId, canvasId: id, name, copySuffix, targetBoardId: target.id, newCanvasId: createCanvasId() };
  const makeCopy = async () => {
    const { isWhole, skipped } = await projectActions.copyBoard(copy);
    // The cards of a copy in the same project open the same documents. Users would change an estimate on both boards.
    const copied = target.id === boardId ? t('boards.duplicated') : t('boards.copied', { project: target.name });
    if (isWhole) addToast({ type: 'success', message: copied });
    else addToast({ type: 'warning', message: t('boards.copiedWithoutEdits'), duration: 0 });
    reportSkippedItems(skipped);
  };
  await attempt(() => showWhile(t('boards.copying'), makeCopy));
}

export async function moveBoard(boardId: ProjectId, canvasId: BoardId, step: -1 | 1): Promise<void> {
  await attempt(async () => {
    // Read the list for every attempt: a refusal has updated it, and the server accepts only the current boards.
    const ids = (memberOf(canvasLists.getState(), boardId) ?? []).map(({ id }) => id);
    const from = ids.indexOf(canvasId);
    if (from < 0) return;
    ids.splice(from, 1);
    ids.splice(Math.max(0, from + step), 0, canvasId);
    await projectActions.orderBoards(boardId, ids);
  });
}

export async function trashBoard(boardId: ProjectId, canvasId: BoardId): Promise<void> {
  await attempt(async () => {
    await projectActions.trashBoard(boardId, canvasId);
    dismissBoardNotice(canvasId);
    addToast({
      message: i18n.t('project:boards.removed'),
      actions: [{ label: i18n.t('common:boardList.undo'), onClick: () => void restoreBoard(boardId, canvasId) }],
      replaceKey: `board-trash-${canvasId}`,
    });
  });
}

export async function restoreBoard(boardId: ProjectId, canvasId: BoardId): Promise<void> {
  await attempt(async () => {
    await projectActions.restoreBoard(boardId, canvasId);
    const message = i18n.t('project:boards.trash.restored');
    addToast({ type: 'success', message, replaceKey: `board-trash-${canvasId}` });
  });
}

/** Saves unsent edits of a board that can't be opened any more as a new project. */
export async function saveLostEdits({ userId, boardId, canvasId, ...edits }: LostEdits): Promise<void> {
  const openNext = openPageFromHere();
  await attempt(async () => {
    const { id, hasAllImages } = await createRecoveryCopy({ boardId, ...edits });
    if (hasAllImages) await removeUnsentEdits(userId, boardId, canvasId);
    openNext('board', { id });
  });
}

/** Resolves a conflict by saving this window's version as a new project, so that neither version is lost. */
export async function keepAsNewProject(session: BoardSession): Promise<void> {
  const { boardId, canvasId, saving, board } = session;
  const openNext = openPageFromHere();
  await attempt(async () => {
    // If the board was closed before this retry, the old session would overwrite edits that were made since. The board
    // page shows the conflict again.
    if (board.isClosed()) return openPage('board', { id: boardId, canvas: canvasId });
    // Further edits would be missing in both versions. Freeze here, because the user may edit before trying again.
    board.freeze();
    try {
      const { content } = board.store.getState();
      const { id, hasAllImages } = await createRecoveryCopy({ boardId, projectName: session.projectName(), content });
      if (hasAllImages) {
        if (saving.getState().status === 'newer-elsewhere') await session.resolveConflict('theirs');
        else await projectActions.removeLocalCopy(boardId, canvasId);
      }
      openNext('board', { id });
    } finally {
      // A deleted board was closed together with its local copy.
      if (!board.isClosed()) board.thaw();
    }
  });
}

/** Deletes the local copy of a project, or of one of its boards, that no longer exists on the server. */
export async function removeFromComputer(boardId: ProjectId, canvasId?: BoardId): Promise<void> {
  const items = projectItemsOf(projects.store.getState().projects);
  const item = items.find(({ board }) => board.id === boardId);
  await i18n.loadNamespaces(['project', 'tools']);
  const isAgreed = await confirm({
    title:
      item && !canvasId
        ? i18n.t('project:conflict.discardProjectQuestion', { name: projectLabel(item) })
        : i18n.t('project:conflict.discardQuestion'),
    message: i18n.t('project:conflict.discardDetail'),
    confirmLabel: i18n.t('project:conflict.discard'),
    danger: true,
  });
  if (!isAgreed) return;
  await attempt(async () => {
    const notice = removeLocalCopyNotice(await projectActions.removeLocalCopy(boardId, canvasId));
    // The board still exists on the server, so the next list makes it editable again.
    if (!notice) return syncSupabaseProjects();
    addToast({ type: notice.type, message: textOf(`common:${notice.key}` as TextKey) });
    if (notice.type !== 'warning') await closeBoardTab(boardId);
  });
}

export async function attempt(task: () => Promise<unknown>): Promise<void> {
  await change(async () => {
    try {
      await task();
    } catch (error) {
      if (!isBoardCanvasFull(error)) throw error;
      const title = i18n.t('common:boardList.changeFailed');
      addToast({ type: 'error', title, message: i18n.t('project:boards.full'), replaceKey: 'boards-full' });
    }
  });
}
