/**
 * Renames, deletes and restores documents without a project. All others are managed on the screen of their project, and
 * pages in the list beside them.
 */
import type { TrashedItem } from '../../../shared/channels/itemTrash.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { invokeMain } from '../../bridge/index.ts';
import { removeOfficeFile, renameOfficeFile } from '../../documents/office/officeCommands.ts';
import { restorePage } from '../../documents/pages/pageCommands.ts';
import { renameSheet, restoreSheet, trashSheet } from '../../documents/sheets/sheetCommands.ts';
import { describeSlideError } from '../../documents/slides/errorTexts.ts';
import { deleteSlides, renameSlides, restoreSlides } from '../../documents/slides/list/slideCommands.ts';
import { i18n } from '../../locales/index.ts';
import { addToast, confirm } from '../../ui/index.ts';
import type { MaterialRow } from './documentRows.ts';

export async function renameDocument(row: MaterialRow, title: string): Promise<void> {
  const { kind, officeKind, documentId: id, boardId } = row;
  if (officeKind) return renameOfficeFile(boardId, id, title);
  if (kind === 'sheet') return renameSheet(id, title);
  // The slides may not be on this computer yet.
  await withSlideNotice('renameFailed', () => renameSlides(boardId, { id, serverOnly: true }, title));
}

/** Asks only once. If a document can't be deleted, shows the reason and continues with the others. */
export async function removeDocuments(rows: readonly MaterialRow[]): Promise<void> {
  const isConfirmed = rows.length > 1;
  if (isConfirmed) {
    const isFinal = rows.some(({ officeKind }) => officeKind);
    const isAgreed = await confirm({
      title: i18n.t('fileLibrary:documents.removeQuestion', { count: rows.length }),
      message: i18n.t(isFinal ? 'fileLibrary:documents.removeDetailOffice' : 'markup:documents.removeDetail'),
      confirmLabel: i18n.t('fileLibrary:remove'),
      danger: true,
    });
    if (!isAgreed) return;
  }
  for (const { kind, officeKind, documentId: id, boardId, name: title } of rows) {
    if (officeKind) await removeOfficeFile(boardId, { id, title, kind: officeKind }, { isConfirmed });
    else if (kind === 'sheet') await trashSheet({ id, boardId, title, updatedAt: null }, { isConfirmed });
    else await deleteSlides(boardId, { id, title }, { isConfirmed });
  }
}

export async function listDeletedDocuments(boardId: ProjectId): Promise<readonly TrashedItem[]> {
  const answer = await invokeMain('item-trash:list', { boardIds: [boardId] });
  if (!answer.success) throw codedError(answer.error);
  return answer.items;
}

export async function restoreDocument(item: TrashedItem): Promise<void> {
  if (item.kind === 'page') return restorePage(item);
  if (item.kind === 'sheet') return restoreSheet(item);
  await withSlideNotice('trash.restoreFailed', async () => {
    await restoreSlides(item);
    addToast({ type: 'success', message: i18n.t('slideCards:trash.restored') });
  });
}

/** Shows an error if the task fails. Pages, sheets and office files do this themselves. */
export async function withSlideNotice(
  failure: 'renameFailed' | 'copyFailed' | 'trash.restoreFailed',
  task: () => Promise<void>,
): Promise<void> {
  await i18n.loadNamespaces('slideCards');
  try {
    await task();
  } catch (error) {
    addToast({ type: 'error', title: i18n.t(`slideCards:${failure}`), message: describeSlideError(error) });
  }
}
