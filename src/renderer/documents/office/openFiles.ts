/** Tracks the office files that are open in other programs, and shows messages about them. */

import { createStore } from 'zustand/vanilla';
import type { OfficeEditing, OfficeFileState } from '../../../shared/channels/officeFiles.ts';
import { codeOf } from '../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { titleOfOfficeName } from '../../../shared/office/officeFiles.ts';
import { memberOf } from '../../../shared/records/memberOf.ts';
import { freeCopyName } from '../../../shared/records/texts.ts';
import { showMissingLinks } from '../../board/files/missingLinks.ts';
import { hasDesktopBridge, invokeMain, onMainEvent } from '../../bridge/index.ts';
import { i18n } from '../../locales/index.ts';
import { showSaveFailure } from '../../platform/downloads/saveFailures.ts';
import { addToast, dismissToast, type Toast } from '../../ui/index.ts';
import type { CopyTarget } from '../items/itemCopies.ts';
import { notifyCopied } from '../items/notifyCopied.ts';
import { touchRecentItem } from '../items/recentItems.ts';
import { settleUnsyncedEdits, toastKeyOf, uploadEdits } from './newVersions.ts';
import { callOffice, describeOfficeError, isCancelled } from './officeCalls.ts';
import { type AddedFile, attempt } from './officeCommands.ts';
import { refreshOfficeRows, titlesOfOfficeFiles } from './officeRows.ts';

export type OpenStep = 'opening' | 'open' | 'saving' | 'saved' | 'failed' | 'stopped';

export interface OpenOfficeFile {
  title: string;
  boardId: ProjectId;
  step: OpenStep;
  readOnly: boolean;
  editing: OfficeEditing;
  /** True if the editor is shown over the board. */
  isEmbedded: boolean;
}

export const openFiles = createStore<{ files: Readonly<Record<string, OpenOfficeFile>> }>(() => ({ files: {} }));

/** The file whose editor is shown over the board, instead of in a window of its own. */
export const embeddedFile = createStore<{ fileId: string | null }>(() => ({ fileId: null }));

export function shownStepOf({ step, readOnly }: OpenOfficeFile): OpenStep | 'reading' {
  return readOnly && step === 'open' ? 'reading' : step;
}

export interface NamedOfficeFile {
  id: string;
  title: string;
  boardId: ProjectId;
}

/** A file that the user wanted to open, but no program on this computer can. `UnopenedFileDialog` shows it. */
export const unopenedFile = createStore<{ file: NamedOfficeFile | null }>(() => ({ file: null }));

const { t } = i18n;
const ALREADY_OPEN_KEY = 'office-already-open';
const finishKeyOf = (fileId: string) => `office-finish-${fileId}`;

function update(fileId: string, change: Partial<OpenOfficeFile> | null): void {
  openFiles.setState(({ files }) => {
    const { [fileId]: file, ...others } = files;
    return { files: change && file ? { ...others, [fileId]: { ...file, ...change } } : others };
  });
}

/** Subscribes at startup, so that a reloaded window still gets the events of files that it opened earlier. */
if (hasDesktopBridge()) {
  onMainEvent('office-files:state', (_, state) => void i18n.loadNamespaces('officeFiles').then(() => onState(state)));
}

/** With `embed`, the editor is shown over the board if the system allows it. */
export async function openOfficeFile(file: NamedOfficeFile, { embed = false } = {}): Promise<void> {
  const { id: fileId, title, boardId } = file;
  // Pages can contain links to files without having loaded these texts.
  await i18n.loadNamespaces('officeFiles');
  const known = memberOf(openFiles.getState().files, fileId);
  if (known?.isEmbedded) {
    embeddedFile.setState({ fileId });
    // Cards in several projects can show the same file. Its editor moves to the board on which it is wanted now.
    if (embed) update(fileId, { boardId });
    else addToast({ message: t('officeFiles:openOnBoard', { name: title }), replaceKey: ALREADY_OPEN_KEY });
    return;
  }
  if (known) return showAgain(file, known);
  const opening: OpenOfficeFile = {
    title,
    boardId,
    step: 'opening',
    readOnly: false,
    editing: 'editor',
    isEmbedded: false,
  };
  openFiles.setState(({ files }) => ({ files: { ...files, [fileId]: opening } }));
  touchRecentItem(fileId);
  try {
    const wantedId = await settleUnsyncedEdits(fileId);
    if (wantedId !== fileId) {
      update(fileId, null);
      if (!wantedId) return;
      // The edits are in a new file, for example because the old one was deleted.
      const { file: added } = await callOffice('office-files:preview', { fileId: wantedId });
      return await openOfficeFile(added, { embed: embed && added.boardId === boardId });
    }
    const answer = await callOffice('office-files:open', { fileId, embed });
    if (answer.embedded) {
      update(fileId, { isEmbedded: true });
      embeddedFile.setState({ fileId });
    }
    if ('alreadyOpen' in answer) {
      // This window was reloaded. The editor is still there, without its place.
      if (answer.embedded) return update(fileId, { step: 'open', readOnly: answer.readOnly });
      update(fileId, null);
      if (answer.readOnly) return tellReadOnly(fileId, title, answer.editing);
      // A reloaded window no longer shows the button that finishes editing. Without it, the file would stay open.
      return answer.editing === 'button' ? offerToFinish(fileId, title) : tellAlreadyOpen(title);
    }
    const { readOnly, editing, hasMissingLinks } = answer;
    if (memberOf(openFiles.getState().files, fileId)?.step === 'opening') update(fileId, { step: 'open' });
    update(fileId, { readOnly, editing });
    if (readOnly) tellReadOnly(fileId, title, editing);
    else if (editing === 'button') offerToFinish(fileId, title);
    if (hasMissingLinks) void showMissingLinks(title, { isEditing: !readOnly });
  } catch (error) {
    update(fileId, null);
    if (codeOf(error) === 'office_not_built') unopenedFile.setState({ file: { id: fileId, title, boardId } });
    else
      addToast({
        type: 'error',
        title: t('officeFiles:openFailed', { name: title }),
        message: describeOfficeError(error),
      });
  }
}

/**
 * The message stays until the file is closed. The editor covers this window at first, and lets the user save although
 * nothing is uploaded.
 */
function tellReadOnly(fileId: string, name: string, editing: OfficeEditing): void {
  addToast({
    type: 'info',
    title: t('officeFiles:readOnly', { name }),
    message: t('officeFiles:readOnlyDetail'),
    duration: 0,
    replaceKey: toastKeyOf(fileId),
    actions: editing === 'button' ? [finishAction(fileId)] : [],
  });
}

/** For programs that don't report when they close a file. */
const finishAction = (fileId: string) => ({
  label: t('officeFiles:finish'),
  onClick: () => void finishOfficeFile(fileId),
});

/** Shows a button that finishes editing, because these programs don't report when they close a file. */
function offerToFinish(fileId: string, name: string): void {
  const title = t('officeFiles:editingElsewhere', { name });
  addToast({
    title,
    message: t('officeFiles:editingElsewhereDetail'),
    duration: 0,
    replaceKey: finishKeyOf(fileId),
    actions: [finishAction(fileId)],
  });
}

async function showAgain({ id, title }: NamedOfficeFile, { readOnly, step, editing }: OpenOfficeFile): Promise<void> {
  const canSave = !readOnly && step !== 'stopped';
  if (editing !== 'button') return tellAlreadyOpen(title, { canSave });
  if (!canSave) return tellAlreadyOpen(title, { canSave, actions: [finishAction(id)] });
  // The user may have closed the window of the other program, which we can't detect. This opens it again.
  await callOffice('office-files:open', { fileId: id }).catch(() => {}); // If this fails, the user can still finish editing.
  offerToFinish(id, title);
}

function tellAlreadyOpen(
  name: string,
  { canSave = true, actions = [] }: { canSave?: boolean; actions?: Toast['actions'] } = {},
): void {
  const message = t(canSave ? 'officeFiles:alreadyOpen' : 'officeFiles:alreadyOpenWithoutSaving', { name });
  addToast({ message, actions, replaceKey: ALREADY_OPEN_KEY });
}

/** Saves that a connection doesn't help to upload. */
const NOT_UPLOADED_DETAILS: Readonly<Record<string, 'officeFiles:tooLargeDetail' | 'officeFiles:damagedDetail'>> = {
  office_file_too_large: 'officeFiles:tooLargeDetail',
  office_file_damaged: 'officeFiles:damagedDetail',
};

function onState(state: OfficeFileState): void {
  const { fileId, stopped } = state;
  const file = memberOf(openFiles.getState().files, fileId);
  const name = file?.title ?? '';
  if ('closed' in state) {
    update(fileId, null);
    dismissToast(finishKeyOf(fileId));
    if (file) refreshOfficeRows(file.boardId);
    if (state.keptCopy && !state.appQuit) {
      const title = name || titleOfOfficeName(fileNameOf(state.keptCopy));
      const use = { label: t('officeFiles:unsynced.use'), onClick: () => void uploadEdits({ fileId, title }) };
      tellKept(fileId, { title: t('officeFiles:kept', { name: title }), folder: state.keptCopy }, [use]);
    } else if (state.otherFile) {
      const title = t('officeFiles:otherFile', { name: fileNameOf(state.otherFile) });
      tellKept(fileId, { title, folder: state.otherFile });
    } else dismissToast(toastKeyOf(fileId));
    return;
  }
  if ('error' in state) {
    update(fileId, { step: stopped ? 'stopped' : 'failed' });
    const title = t(stopped ? 'officeFiles:stopped' : 'officeFiles:notUploaded', { name });
    const message = stopped
      ? `${describeOfficeError(stopped)} ${t('officeFiles:stoppedDetail')}`
      : t(NOT_UPLOADED_DETAILS[state.error] ?? 'officeFiles:notUploadedDetail');
    addToast({ type: stopped ? 'error' : 'warning', title, message, duration: 0, replaceKey: toastKeyOf(fileId) });
    return;
  }
  if ('saving' in state) update(fileId, { step: 'saving' });
  if ('saved' in state) {
    update(fileId, { step: 'saved' });
    dismissToast(toastKeyOf(fileId));
    if (file) refreshOfficeRows(file.boardId);
  }
}

/** Shows where the user's version was saved. The message stays until it is closed. */
function tellKept(
  fileId: string,
  { title, folder }: { title: string; folder: string },
  others: NonNullable<Toast['actions']> = [],
): void {
  const show = () => void invokeMain('open-containing-folder', folder).catch(() => '');
  const actions = [...others, { label: t('officeFiles:showFolder'), onClick: show }];
  addToast({ type: 'warning', title, message: folder, duration: 0, replaceKey: toastKeyOf(fileId), actions });
}

const fileNameOf = (path: string) => path.split(/[\\/]/).at(-1) ?? path;

/** Ends editing in programs that don't report when they close a file. */
export async function finishOfficeFile(fileId: string): Promise<void> {
  try {
    await callOffice('office-files:finish', { fileId });
    dismissToast(finishKeyOf(fileId));
    dismissToast(ALREADY_OPEN_KEY);
  } catch (error) {
    addToast({ type: 'error', message: describeOfficeError(error) });
  }
}

export async function downloadOfficeFile(fileId: string): Promise<void> {
  try {
    const wantedId = await settleUnsyncedEdits(fileId);
    if (!wantedId) return;
    await callOffice('office-files:download', { fileId: wantedId });
    warnIfOpen(wantedId);
  } catch (error) {
    // For example, the user replaces a file that is open in Excel.
    if (isCancelled(error) || (await showSaveFailure(error))) return;
    addToast({ type: 'error', title: t('officeFiles:downloadFailed'), message: describeOfficeError(error) });
  }
}

/** Reads a PowerPoint file, to create slides from it. Returns null if that failed, after showing a message. */
export async function readPresentation({ id, title, boardId }: NamedOfficeFile): Promise<File | null> {
  try {
    const fileId = await settleUnsyncedEdits(id);
    if (!fileId) return null;
    const { name, bytes } = await callOffice('office-files:read', { fileId, boardId, target: 'slides' });
    return new File([bytes], name);
  } catch (error) {
    const message = describeOfficeError(error);
    addToast({ type: 'error', title: t('officeFiles:openFailed', { name: title }), message });
    return null;
  }
}

/** Copies the file to another project. Without a target, duplicates it in its own. */
export const copyOfficeFile = (boardId: ProjectId, { id, title, kind }: AddedFile, target?: CopyTarget) =>
  attempt(boardId, 'copyFailed', async () => {
    const fileId = await settleUnsyncedEdits(id);
    if (!fileId) return;
    const taken = titlesOfOfficeFiles(boardId, kind);
    const name = target ? null : freeCopyName(title, taken, (copied) => t('pages:copy.name', { name: copied }));
    const { file } = await callOffice('office-files:copy', {
      fileId,
      targetBoardId: target?.id ?? boardId,
      title: name,
    });
    warnIfOpen(fileId);
    if (target) notifyCopied(target, () => void openOfficeFile(file));
  });

/** The copy lacks what the user has typed since the last save, which only the other program knows. */
function warnIfOpen(fileId: string): void {
  const file = memberOf(openFiles.getState().files, fileId);
  if (file && !file.readOnly)
    addToast({ type: 'warning', message: t('officeFiles:copiedWhileOpen', { name: file.title }) });
}
