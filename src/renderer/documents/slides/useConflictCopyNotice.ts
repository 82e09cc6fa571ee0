import type { DrawingServerStatus } from '../../../shared/drawing/serverStatus.ts';
import { useMainEvent } from '../../bridge/index.ts';
import { i18n } from '../../locales/index.ts';
import { openPage } from '../../platform/pages/navigation.ts';
import { addToast } from '../../ui/index.ts';

/** The copies that the user has been told about. Every later status of the slides contains them again. */
const reported = new Set<string>();

/**
 * Tells the user that the edits of slides are in a conflict copy. Use it in the window, not in the slides: the copy may be
 * created while the user is leaving them, or later.
 */
export function useConflictCopyNotice(): void {
  useMainEvent('drawing-document:server-status-changed', showNotice);
}

async function showNotice(status: DrawingServerStatus): Promise<void> {
  const { conflictCopyId: id, conflictCopyTitle: title, conflictCopyBoardId: projectId } = status;
  if (!id || reported.has(id)) return;
  reported.add(id);
  await i18n.loadNamespaces('markup');
  const open = () => openPage('slides', { ...(projectId && { id: projectId }), document: id });
  addToast({
    type: 'warning',
    message: i18n.t('markup:notice.conflictCopy', { title }),
    duration: 0,
    actions: [{ label: i18n.t('markup:notice.openCopy'), onClick: open }],
  });
}
