/** Uploads edits of office files that could not be uploaded when they were saved. */

import { useEffect, useRef } from 'react';
import { createSingleFlight } from '../../../shared/async/singleFlight.ts';
import type { UnsyncedOfficeEdit } from '../../../shared/channels/officeFiles.ts';
import { codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import { OFFICE_DESKTOP_FLAG } from '../../../shared/office/officeDesktopSwitch.ts';
import { captureAccountScope, invokeMain, isAccountScopeCurrent, isFlagOn } from '../../bridge/index.ts';
import { i18n } from '../../locales/index.ts';
import { openPageFromHere } from '../../platform/pages/navigation.ts';
import { useReturnToWindow } from '../../platform/useReturnToWindow.ts';
import { addToast, askWhich, confirm, dismissToast, isToastShown, type Toast } from '../../ui/index.ts';
import { timeAgo } from '../../ui/timeAgo.ts';
import { createProjectForCopy } from '../items/projectForCopy.ts';
import { placeNowOrLater } from './board/officeCards.ts';
import { callOffice, describeOfficeError } from './officeCalls.ts';
import { loadOfficeRows } from './officeRows.ts';

const { t } = i18n;

/** By file. A second upload of the same edits would look like a conflict with somebody else's version. */
const uploads = createSingleFlight<string | null>();

type SeparateFileReason = 'changedElsewhere' | 'missing' | 'readOnlyNow';

/** Why edits can't become a new version: it would replace the work of others, or the user can't change the file anymore. */
const SEPARATE_FILE_REASONS = new Map<string | null, SeparateFileReason>([
  ['office_file_version_conflict', 'changedElsewhere'],
  ['office_file_not_found', 'missing'],
  ['office_file_edit_forbidden', 'readOnlyNow'],
]);

/**
 * Offers edits that were saved while nothing could upload them, for example while the program was closed. Their editor
 * may still be open after the start, so this also looks for them when the user comes back from it.
 */
export function useUnsyncedEdits(userId: string): void {
  const offered = useRef(new Set<string>());
  const offerNew = async () => {
    const account = captureAccountScope();
    const { edits } = await callOffice('office-files:unsynced-edits', {});
    await i18n.loadNamespaces('officeFiles');
    if (!isAccountScopeCurrent(account)) return;
    for (const edit of edits) {
      if (uploads.running(edit.fileId)) continue;
      const key = `${edit.fileId} ${edit.savedAt}`;
      // A message about a file that was just closed also has the button that uploads its edits.
      if (!offered.current.has(key) && !isToastShown(toastKeyOf(edit.fileId))) offerEdits(edit);
      offered.current.add(key);
    }
  };
  const check = () => {
    if (!isFlagOn(OFFICE_DESKTOP_FLAG)) return;
    offerNew().catch((error) => console.warn('[office] unsynced edits could not be listed:', messageOf(error)));
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: only another account has other files
  useEffect(check, [userId]);
  useReturnToWindow(check);
}

/** Offers them again, because a page that links to the files can't be copied before the user has decided. */
export async function offerUnsyncedEdits(): Promise<void> {
  try {
    const { edits } = await callOffice('office-files:unsynced-edits', {});
    await i18n.loadNamespaces('officeFiles');
    for (const edit of edits) if (!uploads.running(edit.fileId)) offerEdits(edit);
  } catch (error) {
    console.warn('[office] unsynced edits could not be listed:', messageOf(error));
  }
}

/** Messages about the same file replace each other. */
export const toastKeyOf = (fileId: string) => `office-${fileId}`;

function offerEdits(edit: UnsyncedOfficeEdit): void {
  const { fileId, path } = edit;
  addToast({
    type: 'warning',
    duration: 0,
    replaceKey: toastKeyOf(fileId),
    ...describeEdits(edit),
    actions: [
      { label: t('officeFiles:unsynced.use'), onClick: () => void uploadEdits(edit) },
      {
        label: t('officeFiles:showFolder'),
        onClick: () => void invokeMain('open-containing-folder', path).catch(() => ''),
      },
      { label: t('officeFiles:unsynced.dismiss'), onClick: () => void dismissEdits(fileId) },
    ],
  });
}

async function dismissEdits(fileId: string): Promise<void> {
  await callOffice('office-files:dismiss-edits', { fileId }).catch((error: unknown) => {
    // The edits are still safe. They are offered again after the next start.
    console.warn('[office] unsynced edits could not be dismissed:', messageOf(error));
  });
}

/**
 * Call this before reading a file. Otherwise, the user would silently get the version before the edits that could not be
 * uploaded. Returns the id of the file with the wanted version, or null if the user cancels or the upload fails.
 */
export async function settleUnsyncedEdits(fileId: string): Promise<string | null> {
  const { edits } = await callOffice('office-files:unsynced-edits', { fileId });
  const [edit] = edits;
  if (!edit) return fileId;
  if (uploads.running(fileId)) return uploadEdits(edit);
  const isWanted = await askWhich({
    ...describeEdits(edit),
    confirmLabel: t('officeFiles:unsynced.use'),
    otherLabel: t('officeFiles:unsynced.ignore'),
  });
  if (isWanted === null) return null;
  return isWanted ? uploadEdits(edit) : fileId;
}

function describeEdits({ title: name, savedAt }: UnsyncedOfficeEdit) {
  const time = timeAgo(Date.parse(savedAt), i18n.language);
  return { title: t('officeFiles:unsynced.title', { name }), message: t('officeFiles:unsynced.message', { time }) };
}

/** Returns the id of the file that contains the edits, which may be a new one. Returns null if they were not uploaded. */
export function uploadEdits(edit: Pick<UnsyncedOfficeEdit, 'fileId' | 'title'>): Promise<string | null> {
  return uploads.run(edit.fileId, () => uploadNow(edit));
}

async function uploadNow(edit: Pick<UnsyncedOfficeEdit, 'fileId' | 'title'>): Promise<string | null> {
  const { fileId, title: name } = edit;
  const failureKey = `office-upload-failed-${fileId}`;
  const notice = addToast({ message: t('officeFiles:uploadingVersion', { name }), duration: 0 });
  try {
    const { file } = await callOffice('office-files:use-edits', { fileId }).catch((error) => {
      const reason = SEPARATE_FILE_REASONS.get(codeOf(error));
      if (!reason) throw error;
      return addSeparately(fileId, name, reason);
    });
    if (!file) return null;
    dismissToast(toastKeyOf(fileId));
    // Otherwise, its retry button would later say that the edits are missing.
    dismissToast(failureKey);
    showNewVersion(file.title, { isNewFile: file.id !== fileId });
    await loadOfficeRows(file.boardId).catch(() => {}); // If this fails, the card shows it after the next reload.
    return file.id;
  } catch (error) {
    const retry = { label: t('common:actions.retry'), onClick: () => void uploadEdits(edit) };
    showFailure(name, error, { replaceKey: failureKey, actions: [retry] });
    return null;
  } finally {
    dismissToast(notice);
  }
}

async function addSeparately(fileId: string, name: string, reason: SeparateFileReason) {
  const isAgreed = await confirm({
    title: t(`officeFiles:${reason}.title`, { name }),
    message: t(`officeFiles:${reason}.message`),
    confirmLabel: t(`officeFiles:${reason}.add`),
  });
  if (!isAgreed) return { file: null };
  const newTitle = t(`officeFiles:${reason}.newTitle`, { name });
  const openNext = openPageFromHere();
  const added = await callOffice('office-files:use-edits', { fileId, newTitle }).catch(async (error) => {
    if (codeOf(error) !== 'office_file_edit_forbidden') throw error;
    // For example, the user was removed from the team while the file was open.
    const boardId = await createProjectForCopy({ id: fileId, title: name });
    const saved = await callOffice('office-files:use-edits', { fileId, newTitle, boardId });
    openNext('project', { id: boardId });
    return saved;
  });
  placeNowOrLater(added.file);
  return added;
}

function showNewVersion(name: string, { isNewFile = false } = {}): void {
  addToast({ type: 'success', message: t(`officeFiles:${isNewFile ? 'fileAdded' : 'versionAdded'}`, { name }) });
}

function showFailure(name: string, error: unknown, more: Pick<Toast, 'replaceKey' | 'actions'> = {}): void {
  const title = t('officeFiles:versionFailed', { name });
  addToast({ type: 'error', title, message: describeOfficeError(error), duration: 0, ...more });
}
