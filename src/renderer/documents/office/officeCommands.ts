/** The actions for the office files of a project, including their messages to the user. */

import type { OfficeFileRow } from '../../../shared/channels/officeFiles.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { showMissingLinks } from '../../board/files/missingLinks.ts';
import { chooseFiles, pathForFile } from '../../bridge/index.ts';
import { i18n } from '../../locales/index.ts';
import { holdWindowDuring } from '../../platform/closing/holdWindowDuring.ts';
import { createFileNotices } from '../../platform/errors/fileNotices.ts';
import { delayCopiesDuring } from '../../project/files/runningImports.ts';
import { addToast, confirm, dismissToast } from '../../ui/index.ts';
import { createEstimateSheet } from './excelFiles.ts';
import { callOffice, describeOfficeError, isCancelled } from './officeCalls.ts';
import { freeTitleOfFile, loadOfficeRows } from './officeRows.ts';

export const OFFICE_FILE_TYPES = '.docx,.hwp,.hwpx,.xlsx,.xls,.xlsm,.ods,.csv,.pptx';

export type AddedFile = Pick<OfficeFileRow, 'id' | 'title' | 'kind'>;

const { t } = i18n;

/** Runs the task, shows an error message if it fails, and reloads the list. Never rejects. */
export async function attempt(
  boardId: ProjectId,
  failure: 'copyFailed' | 'renameFailed' | 'removeFailed',
  task: () => Promise<unknown>,
) {
  try {
    await task();
  } catch (error) {
    if (!isCancelled(error))
      addToast({ type: 'error', title: t(`officeFiles:${failure}`), message: describeOfficeError(error) });
  }
  await loadOfficeRows(boardId).catch(() => {}); // If this fails, the list shows an error with a retry button.
}

interface OfficeImport {
  onAdded?: ((file: AddedFile, index: number) => void) | undefined;
  /** Called with the notice that a file is being added. It disappears after the upload. */
  onNotice?: (notice: string) => void;
  /** Asked before each file. If it returns false, the import ends. */
  isWanted?: () => boolean;
}

/** Adds the files one after the other and shows which one is being added, because large files take a while. */
export function importOfficeFiles(
  boardId: ProjectId,
  files: readonly File[],
  options: OfficeImport = {},
): Promise<void> {
  return holdWindowDuring(delayCopiesDuring(boardId, importAll(boardId, files, options)), 'close_import_running');
}

async function importAll(
  boardId: ProjectId,
  files: readonly File[],
  { onAdded, onNotice, isWanted = () => true }: OfficeImport,
): Promise<void> {
  const notifyFailure = createFileNotices((name) => t('officeFiles:addFailed', { name }));
  for (const [index, file] of files.entries()) {
    if (!isWanted()) break;
    const { name } = file;
    const notice = addToast({ message: t('officeFiles:adding', { name }), duration: 0 });
    onNotice?.(notice);
    try {
      const added = await callOffice('office-files:import-bytes', { boardId, ...(await givenFile(file)) });
      if (added.hasMissingLinks) void showMissingLinks(name);
      showRemovedMacros(name);
      onAdded?.(added.file, index);
    } catch (error) {
      notifyFailure(name, describeOfficeError(error), { type: 'error', duration: 0 });
    } finally {
      dismissToast(notice);
    }
  }
  await loadOfficeRows(boardId).catch(() => {}); // If this fails, the list shows an error with a retry button.
}

/** Call it after adding a file, because the project stores Excel files without their macros. */
function showRemovedMacros(name: string): void {
  if (!/\.xlsm$/i.test(name)) return;
  const [title, message] = [t('officeFiles:macrosRemoved', { name }), t('officeFiles:macrosRemovedDetail')];
  addToast({ type: 'warning', title, message, duration: 0 });
}

/** Files on this computer are passed by path, so that their content needn't be copied through the page. */
async function givenFile(file: File) {
  const path = pathForFile(file);
  return { name: file.name, ...(path ? { path } : { bytes: new Uint8Array(await file.arrayBuffer()) }) };
}

/** Adds dropped files if there is an office file among them. The others are then reported by name. */
export function dropOfficeFiles(boardId: ProjectId, event: Pick<DragEvent, 'dataTransfer' | 'preventDefault'>): void {
  const files = [...(event.dataTransfer?.files ?? [])];
  const endings = OFFICE_FILE_TYPES.split(',');
  if (!files.some(({ name }) => endings.some((ending) => name.toLowerCase().endsWith(ending)))) return;
  event.preventDefault();
  void importOfficeFiles(boardId, files);
}

export async function chooseOfficeFiles(boardId: ProjectId, onAdded?: (file: AddedFile) => void): Promise<void> {
  const chosen = await chooseFiles(OFFICE_FILE_TYPES);
  if (chosen.length) await importOfficeFiles(boardId, chosen, { onAdded });
}

/** Creates an empty document, or an estimate in Excel. */
export async function createOfficeFile(boardId: ProjectId, kind: 'docx' | 'hwpx' | 'xlsx'): Promise<AddedFile | null> {
  const notice = addToast({ message: t('officeFiles:creating'), duration: 0 });
  try {
    const file = kind === 'xlsx' ? await createEstimateSheet(boardId) : await createEmptyFile(boardId, kind);
    await loadOfficeRows(boardId).catch(() => {}); // If this fails, the list shows an error with a retry button.
    return file;
  } catch (error) {
    addToast({ type: 'error', title: t('officeFiles:createFailed'), message: describeOfficeError(error) });
    return null;
  } finally {
    dismissToast(notice);
  }
}

async function createEmptyFile(boardId: ProjectId, kind: 'docx' | 'hwpx'): Promise<AddedFile> {
  const title = await freeTitleOfFile(boardId, kind, t('officeFiles:untitled'));
  return (await callOffice(`office-files:create-${kind}`, { boardId, title })).file;
}

export const renameOfficeFile = (boardId: ProjectId, fileId: string, title: string) =>
  attempt(boardId, 'renameFailed', () => callOffice('office-files:rename', { fileId, title }));

export async function removeOfficeFile(
  boardId: ProjectId,
  { id: fileId, title }: AddedFile,
  { isConfirmed = false } = {},
): Promise<void> {
  const isAgreed =
    isConfirmed ||
    (await confirm({
      title: t('officeFiles:removeQuestion', { name: title }),
      message: t('officeFiles:removeDetail'),
      confirmLabel: t('officeFiles:remove'),
      danger: true,
    }));
  if (isAgreed) await attempt(boardId, 'removeFailed', () => callOffice('office-files:delete', { fileId }));
}
