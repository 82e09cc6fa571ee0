/**
 * Office files whose cards were cut and pasted in another project. The originals stay in a trash for 30 days, while files
 * that users delete are gone.
 */

import type { TrashedItem } from '../../../shared/channels/itemTrash.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { invokeMain } from '../../bridge/index.ts';
import { i18n } from '../../locales/index.ts';
import { addToast } from '../../ui/index.ts';
import { describeOfficeError } from './officeCalls.ts';
import { loadOfficeRows } from './officeRows.ts';

export async function listMovedFiles(boardId: ProjectId): Promise<readonly TrashedItem[]> {
  const answer = await invokeMain('item-trash:list', { boardIds: [boardId] });
  if (!answer.success) throw codedError(answer.error);
  return answer.items.filter(({ kind }) => kind === 'office');
}

export async function restoreMovedFile({ id: itemId, title: name, boardId }: TrashedItem): Promise<void> {
  try {
    const answer = await invokeMain('item-trash:restore', { kind: 'office', itemId });
    if (!answer.success) throw codedError(answer.error);
    addToast({ type: 'success', message: i18n.t('officeFiles:moved.restored', { name }) });
  } catch (error) {
    const title = i18n.t('officeFiles:moved.restoreFailed', { name });
    addToast({ type: 'error', title, message: describeOfficeError(error) });
  }
  await loadOfficeRows(boardId).catch(() => {}); // If this fails, the list shows an error with a retry button.
}
