/** Notifies the user of unsynced edits in boards that are not on the screen. */

import type { BoardId } from '../../shared/ids.ts';
import { memberOf } from '../../shared/records/memberOf.ts';
import { captureAccountScope, isAccountScopeCurrent } from '../bridge/index.ts';
import { i18n } from '../locales/index.ts';
import { showAfterReload } from '../platform/noticeAfterReload.ts';
import { openPage } from '../platform/pages/navigation.ts';
import { addToast, dismissToast } from '../ui/index.ts';
import type { PhotoTarget } from './photos/photoUploads.ts';
import type { BoardConflict } from './session/rowSaving.ts';
import { canvasLists } from './state/canvasLists.ts';

const LEFT_HERE_MS = 15_000;

/**
 * The revision of each board at its last notice. Without it, every run of the mirror would report the same conflict
 * again.
 */
const reported = new Map<string, number | null>();
/** The boards whose conflicts are shown by the current page. */
const shownByPage = new Set<BoardId>();

export async function showConflictNotice({ boardId, canvasId, name, status, revision }: BoardConflict) {
  const scope = captureAccountScope();
  await i18n.loadNamespaces('project');
  if (shownByPage.has(canvasId) || reported.get(canvasId) === revision || !isAccountScopeCurrent(scope)) return;
  reported.set(canvasId, revision);
  addToast({
    type: 'warning',
    title: name,
    message: i18n.t(status === 'newer-elsewhere' ? 'project:conflict.newerAway' : 'project:conflict.deletedAway'),
    duration: 0,
    replaceKey: keyOf(canvasId),
    actions: [
      { label: i18n.t('project:conflict.open'), onClick: () => openPage('board', { id: boardId, canvas: canvasId }) },
    ],
  });
}

/** Call it when the board was saved. The notice would otherwise ask for a decision that isn't needed any more. */
export function dismissConflictNotice(canvasId: BoardId): void {
  if (reported.delete(canvasId)) dismissToast(keyOf(canvasId));
}

/** The edits of a closed board of a shared project are sent only when the user opens it. */
export async function showUnsentEditsNotice({ boardId, canvasId }: PhotoTarget, projectName: string): Promise<void> {
  const scope = captureAccountScope();
  await i18n.loadNamespaces('project');
  if (!isAccountScopeCurrent(scope)) return;
  addToast({
    type: 'warning',
    title: memberOf(canvasLists.getState(), boardId)?.find(({ id }) => id === canvasId)?.name ?? projectName,
    message: i18n.t('project:board.unsentEdits'),
    duration: 0,
    replaceKey: unsentKeyOf(canvasId),
    actions: [
      { label: i18n.t('project:conflict.open'), onClick: () => openPage('board', { id: boardId, canvas: canvasId }) },
    ],
  });
}

/** Others can't see the documents until the user opens the board again. */
export async function showUnfinishedDocumentsNotice(
  { boardId, canvasId, name }: PhotoTarget & { name: string },
  count: number,
): Promise<void> {
  const scope = captureAccountScope();
  await i18n.loadNamespaces('project');
  if (!isAccountScopeCurrent(scope)) return;
  addToast({
    type: 'warning',
    title: memberOf(canvasLists.getState(), boardId)?.find(({ id }) => id === canvasId)?.name ?? name,
    message: i18n.t('project:board.documentsLeft', { count }),
    duration: 0,
    replaceKey: keyOf(canvasId),
    actions: [
      { label: i18n.t('project:conflict.open'), onClick: () => openPage('board', { id: boardId, canvas: canvasId }) },
    ],
  });
}

/**
 * Call it when a page appears that shows the conflicts of the board itself and sends its edits. Returns a function to call
 * when the page is closed.
 */
export function replaceBoardNotices(canvasId: BoardId): () => void {
  shownByPage.add(canvasId);
  dismissBoardNotice(canvasId);
  return () => void shownByPage.delete(canvasId);
}

export function dismissBoardNotice(canvasId: BoardId): void {
  dismissToast(keyOf(canvasId));
  dismissUnsentEditsNotice(canvasId);
}

export function dismissUnsentEditsNotice(canvasId: BoardId): void {
  dismissToast(unsentKeyOf(canvasId));
}

/** Shows the notice after the reload that follows signing out. */
export async function showUnsyncedWorkNotice(): Promise<void> {
  await i18n.loadNamespaces('project');
  showAfterReload({ type: 'warning', message: i18n.t('project:board.leftHere'), duration: LEFT_HERE_MS });
}

function unsentKeyOf(canvasId: BoardId): string {
  return `unsent-edits:${canvasId}`;
}

function keyOf(canvasId: BoardId): string {
  return `save-conflict:${canvasId}`;
}
