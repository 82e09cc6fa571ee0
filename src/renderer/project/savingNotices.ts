/** Notifies the user of unsynced edits in boards that are not on the screen. */

import type { BoardId } from '../../shared/ids.ts';
import { captureAccountScope, isAccountScopeCurrent } from '../bridge/index.ts';
import { i18n } from '../locales/index.ts';
import { showAfterReload } from '../platform/noticeAfterReload.ts';
import { openPage, placeOf } from '../platform/pages/navigation.ts';
import { addToast, dismissToast } from '../ui/index.ts';
import type { BoardConflict } from './session/rowSaving.ts';

const LEFT_HERE_MS = 15_000;

/**
 * The revision of each board at its last notice. Without it, every run of the mirror would report the same conflict
 * again.
 */
const reported = new Map<string, number | null>();

export async function showConflictNotice({ boardId, canvasId, name, status, revision, isOpen }: BoardConflict) {
  const scope = captureAccountScope();
  await i18n.loadNamespaces('project');
  const { route, params } = placeOf(location.hash);
  const isShown = route === 'board' && params.id === boardId && isOpen();
  if (isShown || reported.get(canvasId) === revision || !isAccountScopeCurrent(scope)) return;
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

/** Call it when the board is on the screen, because it shows the conflict itself. */
export function dismissConflictNotice(canvasId: BoardId): void {
  dismissToast(keyOf(canvasId));
}

/** Shows the notice after the reload that follows signing out. */
export async function showUnsyncedWorkNotice(): Promise<void> {
  await i18n.loadNamespaces('project');
  showAfterReload({ type: 'warning', message: i18n.t('project:board.leftHere'), duration: LEFT_HERE_MS });
}

function keyOf(canvasId: BoardId): string {
  return `save-conflict:${canvasId}`;
}
