/** Tells the editing session how to read, save and lock sheets. */
import { textFingerprint } from '../../../../shared/board/content/fingerprint.ts';
import type { SheetFailure, SheetRecord } from '../../../../shared/channels/sheets.ts';
import { codeOf, messageOf } from '../../../../shared/errors/codedError.ts';
import type { WorkbookSnapshot } from '../../../../shared/office/workbookSnapshot.ts';
import { isRecord } from '../../../../shared/records/looseValues.ts';
import type { InvokeMain } from '../../../bridge/index.ts';
import type { DocumentKind } from '../../items/session/documentKind.ts';
import { calculateWorkbook } from './calculateWorkbook.ts';
import type { SheetLists } from './sheetLists.ts';

/**
 * `final` repeats the codes of `notFound` and `forbidden`, so a renamed code has to be changed in
 * both places.
 */
export const SHEET_ERRORS = {
  leaseLost: 'sheet_edit_lease_lost',
  locked: 'sheet_edit_locked',
  conflict: 'sheet_revision_conflict',
  forbidden: 'sheet_edit_forbidden',
  notFound: 'sheet_not_found',
  final: ['sheet_not_found', 'sheet_edit_forbidden'],
  tooLarge: 'sheet_too_large',
} as const;

export function createSheetKind({
  invoke,
  lists,
}: {
  invoke: InvokeMain;
  lists: SheetLists;
}): DocumentKind<WorkbookSnapshot> {
  /**
   * The sheets that were read or saved. The list has no revisions, so the times of the last change are compared instead.
   * The list may be missing, for example if the connection was lost when the sheet was opened.
   */
  const known = new Map<string, Pick<SheetRecord, 'boardId' | 'updatedAt' | 'revision'>>();

  // Puts the sheet into the lists and remembers its revision and time together, so that
  // `hasNewerRevision` can compare them later. It returns the revision, which `read` and `save`
  // pass on to the session.
  function adopt(sheet: SheetRecord, showInLists = lists.adopt): number {
    showInLists(sheet);
    const { id, boardId, updatedAt, revision } = sheet;
    known.set(id, { boardId, updatedAt, revision });
    return revision;
  }

  return {
    async read(sheetId) {
      const answer = await invoke('sheets:get', { sheetId }).catch(failureOf);
      if (!answer.success) return answer;
      const { sheet } = answer;
      // A sheet without a snapshot opens as an empty workbook.
      return {
        success: true,
        document: { revision: adopt(sheet), title: sheet.title, content: sheet.snapshot ?? EMPTY },
      };
    },
    async save(sheetId, snapshot, revision) {
      const answer = await invoke('sheets:save', { sheetId, snapshot, revision }).catch(failureOf);
      return answer.success
        ? { success: true, revision: adopt(answer.sheet) }
        : { success: false, error: answer.error };
    },
    async rename(sheetId, title) {
      const answer = await invoke('sheets:rename', { sheetId, title }).catch(failureOf);
      // Only `known` takes over the revision here. If the session holds revision 1 and the answer
      // has 2 because a colleague saved in between, `hasNewerRevision` notices the difference.
      if (answer.success) adopt(answer.sheet, lists.adoptChange);
      return answer;
    },
    renewLease: (sheetId) => invoke('sheets:renew-edit', { sheetId }).catch(failureOf),
    async readLease(sheetId) {
      const answer = await invoke('sheets:edit-status', { sheetId }).catch(failureOf);
      // A successful answer without `locked` says nothing about the lease, so it counts as a
      // failure too.
      if (!answer.success || !('locked' in answer))
        return { success: false, error: answer.error ?? 'sheet_edit_lease_failed' };
      const { holderProfile, ...lease } = answer;
      const profile = holderProfile && { ...holderProfile, avatarDataUrl: null };
      return { ...lease, success: true, holderProfile: profile ?? null };
    },
    async hasNewerRevision(sheetId, revision) {
      const sheet = known.get(sheetId);
      // The answer to a new title contains the time of a colleague's last save, but not its content.
      if (sheet && sheet.revision > revision) return true;
      // This reloads the whole list of the project. If that fails, or if the sheet is no longer
      // listed, the row is null and the result is false.
      const row = sheet && (await lists.refreshRow(sheetId, sheet.boardId));
      // `known` is read again after the wait, because a save of this window may have been adopted
      // meanwhile. Compared with the older entry, that save would look like a colleague's.
      return Boolean(row) && row?.updatedAt !== known.get(sheetId)?.updatedAt;
    },
    completeContent: calculateWorkbook,
    fingerprint: (snapshot) => textFingerprint(JSON.stringify(snapshot)),
    parseContent: (value) => (isRecord(value) && isRecord(value.sheets) ? (value as WorkbookSnapshot) : null),
    errors: SHEET_ERRORS,
  };
}

/**
 * All sheets without a snapshot share this one object, so nobody may change it in place.
 */
const EMPTY: WorkbookSnapshot = { sheetOrder: [], sheets: {} };

/**
 * Turns a rejected call into an ordinary failed answer, so the methods above only have to check
 * `success`. Errors without a code are reported by their message.
 */
function failureOf(error: unknown): SheetFailure {
  return { success: false, error: codeOf(error) ?? messageOf(error) };
}
