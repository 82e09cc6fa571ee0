/** The sheet actions of the user, including their error messages. */

import { createSingleFlight } from '../../../shared/async/singleFlight.ts';
import type { TrashedItem } from '../../../shared/channels/itemTrash.ts';
import type { SheetListEntry, SheetRecord } from '../../../shared/channels/sheets.ts';
import { codedError, codeOf } from '../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { newWorkbook } from '../../../shared/office/newWorkbook.ts';
import { hasHiddenContent, type WorkbookSnapshot } from '../../../shared/office/workbookSnapshot.ts';
import { memberOf } from '../../../shared/records/memberOf.ts';
import { freeCopyName } from '../../../shared/records/texts.ts';
import { ownTitle } from '../../../shared/records/untitled.ts';
import { captureAccountScope, isAccountScopeCurrent } from '../../bridge/index.ts';
import { i18n } from '../../locales/index.ts';
import { saveDownload } from '../../platform/downloads/downloadActivity.ts';
import { commonFailureTextOr } from '../../platform/errors/commonFailures.ts';
import { openPage, openPageFromHere } from '../../platform/pages/navigation.ts';
import { addToast, confirm } from '../../ui/index.ts';
import { withSlowNotice } from '../../ui/slowNotice.ts';
import { showConflictNotice } from '../conflictNotice.ts';
import type { CopyTarget } from '../items/itemCopies.ts';
import { notifyCopied } from '../items/notifyCopied.ts';
import { createProjectForCopy } from '../items/projectForCopy.ts';
import { DRAFT_REFUSED } from '../items/session/documentSaving.ts';
import { sheets } from './state/index.ts';
import { SHEET_ERRORS } from './state/sheetKind.ts';

const { lists, session } = sheets;

/** The sheet that is open on the page. */
let openId: string | null = null;

export function openSheet(boardId: ProjectId, sheetId: string, canvas: string | null = null): void {
  openPage('sheets', { id: boardId, sheet: sheetId, ...(canvas && { canvas }) });
}

export function createBlankSheet(boardId: ProjectId): Promise<SheetRecord> {
  return lists.create(boardId, '', newWorkbook(i18n.t('sheets:firstSheet')));
}

/** Saves new results of a closed sheet. A draft or the open editor would conflict with this save. */
export async function saveResults(sheet: SheetRecord, calculated: WorkbookSnapshot): Promise<void> {
  const isOpen = () => openId === sheet.id;
  if (!isOpen() && (await session.sendDraft(sheet.id))) await lists.saveResults(sheet, calculated, isOpen);
}

/** Prevents a double click from creating two sheets. */
const creations = createSingleFlight<void>();

export async function createSheet(boardId: ProjectId): Promise<void> {
  const openNext = openPageFromHere();
  await creations.run(boardId, () =>
    attemptSheetChange(async () => {
      const sheet = await createBlankSheet(boardId);
      openNext('sheets', { id: boardId, sheet: sheet.id });
    }),
  );
}

export function enterSheet(sheetId: string): void {
  openId = sheetId;
  void session.openDocument(sheetId);
}

/** Tells the user if changes could not be sent before the sheet left the screen. */
export async function leaveSheet(projectId: ProjectId): Promise<void> {
  const documentId = openId;
  openId = null;
  const account = captureAccountScope();
  const sent = await session.closeDocument();
  // If the user has returned, the sheet itself shows what happens to the changes.
  const hasReturned = openId !== null && openId === documentId;
  if (sent.success || hasReturned || !isAccountScopeCurrent(account)) return;
  if (sent.error === SHEET_ERRORS.conflict && documentId) {
    const title = memberOf(lists.store.getState().rowsByBoard, projectId)?.find(({ id }) => id === documentId)?.title;
    showConflictNotice({ kind: 'sheet', documentId, projectId, title });
    return;
  }
  const reason = {
    [DRAFT_REFUSED]: 'leftUnkept',
    [SHEET_ERRORS.notFound]: 'leftGone',
    [SHEET_ERRORS.tooLarge]: 'leftTooLarge',
  } as const;
  const message = i18n.t(`sheets:${reason[sent.error as keyof typeof reason] ?? 'leftUnsaved'}`);
  addToast({ type: 'warning', message, replaceKey: 'sheet-left' });
}

export const renameSheet = (sheetId: string, title: string) => attemptSheetChange(() => lists.rename(sheetId, title));

/** Copies the sheet to another project. Without a target, duplicates it in its own. */
export async function copySheet(sheet: SheetListEntry, target?: CopyTarget): Promise<void> {
  await attemptSheetChange(async () => {
    // The server copies its own version, so send the latest changes first.
    const isSent = openId === sheet.id ? (await session.flush()).success : await session.sendDraft(sheet.id);
    if (!isSent) throw codedError('item_copy_unsent');
    const listed = memberOf(lists.store.getState().rowsByBoard, sheet.boardId) ?? [];
    // The title can be newer than the menu, which was opened before the changes were sent.
    const current = listed.find(({ id }) => id === sheet.id) ?? sheet;
    const copyOf = (name: string) => i18n.t('sheets:copyName', { name });
    const title = target ? null : freeCopyName(titleOf(current), listed.map(titleOf), copyOf);
    const copy = await lists.copy(sheet.id, target?.id ?? sheet.boardId, title);
    if (target) notifyCopied(target, () => openSheet(target.id, copy.id));
  });
}

export async function trashSheet(sheet: SheetListEntry, { isConfirmed = false } = {}): Promise<void> {
  const isAgreed =
    isConfirmed ||
    (await confirm({
      title: i18n.t('sheets:removeQuestion', { name: titleOf(sheet) }),
      message: i18n.t('sheets:removeDetail'),
      confirmLabel: i18n.t('sheets:remove'),
      danger: true,
    }));
  if (!isAgreed) return;
  await attemptSheetChange(async () => {
    const isOpen = openId === sheet.id;
    const openNext = openPageFromHere();
    // Otherwise, the sheet would lack the latest changes when it is restored, and the home screen would offer to save them.
    await (isOpen ? session.flush() : session.sendDraft(sheet.id));
    await lists.remove(sheet);
    if (isOpen) openNext('project', { id: sheet.boardId });
  });
}

export async function restoreSheet(item: TrashedItem): Promise<void> {
  await attemptSheetChange(async () => {
    await lists.restore(item);
    addToast({ type: 'success', message: i18n.t('sheets:trash.restored') });
  });
}

export async function resolveSheetConflict(
  choice: 'mine' | 'theirs' | 'copy',
  { boardId, title, finishTyping }: { boardId: ProjectId; title: string; finishTyping: () => Promise<void> },
): Promise<void> {
  const openNext = openPageFromHere();
  await attemptSheetChange(async () => {
    const id = openId;
    const listed = memberOf(lists.store.getState().rowsByBoard, boardId) ?? [];
    const copyOf = (copied: string) => i18n.t('sheets:conflict.copyName', { name: copied });
    const name = freeCopyName(titleOf({ title }), listed.map(titleOf), copyOf);
    const createCopy = (content: WorkbookSnapshot) =>
      lists.create(boardId, name, content).catch(async (error) => {
        if (codeOf(error) !== SHEET_ERRORS.forbidden || !id) throw error;
        // For example, the project was deleted while the sheet was open.
        return lists.create(await createProjectForCopy({ id, title }), name, content);
      });
    const copy = await session.resolveConflict(choice, createCopy, finishTyping);
    if (copy) openNext('sheets', { id: copy.boardId, sheet: copy.id });
  });
}

/** The notice also covers the time until all formulas are calculated. */
export async function saveExcel(calculated: WorkbookSnapshot | Promise<WorkbookSnapshot>, name: string): Promise<void> {
  try {
    const { workbook, buffer } = await withSlowNotice(i18n.t('sheets:creatingExcel'), async () => {
      const workbook = await calculated;
      const { sheetSnapshotToXlsx } = await import('./export/sheetSnapshotToXlsx.ts');
      return { workbook, buffer: await sheetSnapshotToXlsx(workbook) };
    });
    const saved = await saveDownload({
      source: { buffer },
      defaultName: `${name}.xlsx`,
      mimeType: 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet',
    });
    // Hidden parts stay in the file, because formulas need them.
    if (saved.success && hasHiddenContent(workbook))
      addToast({ type: 'warning', message: i18n.t('sheets:excelSavedWithHidden'), duration: 12_000 });
    else if (saved.success) addToast({ type: 'success', message: i18n.t('sheets:excelSaved') });
    else if (!('canceled' in saved)) throw codedError(saved.error);
  } catch (error) {
    console.warn('[sheets] an Excel file could not be saved:', error);
    addToast({ type: 'error', title: i18n.t('sheets:excelFailed'), message: i18n.t('sheets:excelFailedDetail') });
  }
}

export function titleOf({ title }: { title: string }): string {
  return ownTitle(title) || i18n.t('sheets:untitled');
}

const REASONS = {
  sheet_edit_locked: 'isLocked',
  sheet_edit_forbidden: 'forbidden',
  sheet_not_found: 'gone',
  item_copy_unsent: 'copyUnsent',
} as const;

/** Runs the task and shows an error message if it fails. Never rejects. */
export async function attemptSheetChange(task: () => Promise<unknown>): Promise<void> {
  try {
    await task();
  } catch (error) {
    console.warn('[sheets] a change failed:', error);
    const reason = REASONS[codeOf(error) as keyof typeof REASONS] ?? 'changeFailedDetail';
    const title = i18n.t('sheets:changeFailed');
    const message = commonFailureTextOr(error, i18n.t(`sheets:${reason}`));
    addToast({ type: 'error', title, message, replaceKey: 'sheet-change' });
  }
}
