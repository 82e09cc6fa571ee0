/** Tells of work that only this computer holds, where no board is shown that would say so. */

import { captureAccountScope, isAccountScopeCurrent } from '../bridge/index.ts';
import { i18n } from '../locales/index.ts';
import { showAfterReload } from '../platform/noticeAfterReload.ts';
import { openPage, placeOf } from '../platform/pages/navigation.ts';
import { addToast, dismissToast } from '../ui/index.ts';
import type { BoardConflict } from './session/openBoards.ts';

const LEFT_HERE_MS = 15_000;

/** The revision that each board stood on when it was told of: every run of the mirror meets the same conflict again. */
const told = new Map<string, number | null>();

export async function tellOfConflict({ boardId, canvasId, name, status, revision, isOpen }: BoardConflict) {
  const scope = captureAccountScope();
  await i18n.loadNamespaces('project');
  const { route, params } = placeOf(location.hash);
  const isShown = route === 'board' && params.id === boardId && isOpen();
  if (isShown || told.get(canvasId) === revision || !isAccountScopeCurrent(scope)) return;
  told.set(canvasId, revision);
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

/** The board asks by itself now. */
export function dismissConflictNotice(canvasId: string): void {
  dismissToast(keyOf(canvasId));
}

/** The window is about to load its page anew for whoever signs in next. */
export async function tellOfWorkLeftHere(): Promise<void> {
  await i18n.loadNamespaces('project');
  showAfterReload({ type: 'warning', message: i18n.t('project:board.leftHere'), duration: LEFT_HERE_MS });
}

function keyOf(canvasId: string): string {
  return `save-conflict:${canvasId}`;
}
