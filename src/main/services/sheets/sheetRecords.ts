/** Validates requests of windows and responses of the server about sheets. */

import type { PendingSheet, SheetListEntry, SheetRecord } from '../../../shared/channels/sheets.ts';
import { MAX_DOCUMENT_TITLE_LENGTH } from '../../../shared/limits.ts';
import type { WorkbookSnapshot } from '../../../shared/office/workbookSnapshot.ts';
import { isRecord, type LooseRecord, listOf, recordOf } from '../../../shared/records/looseValues.ts';
import { UNTITLED } from '../../../shared/records/untitled.ts';

const SHEET_ID = /^[A-Za-z0-9_-]{8,80}$/;

export function isSheetId(value: unknown): value is string {
  return typeof value === 'string' && SHEET_ID.test(value);
}

/** The distinct valid ids of a list. */
export function sheetIdsOf(value: unknown): string[] {
  return [...new Set(listOf(value).filter(isSheetId))];
}

export function sheetTitle(value: unknown): string {
  if (typeof value !== 'string') return UNTITLED;
  // Truncating can leave half of an emoji, which the server's JSON parser refuses.
  const title = value
    .replaceAll('\0', '')
    .trim()
    .slice(0, MAX_DOCUMENT_TITLE_LENGTH)
    .replace(/[\ud800-\udbff]$/, '');
  return title.toWellFormed().trim() || UNTITLED;
}

export function sheetRecordOf(row: LooseRecord): SheetRecord {
  return {
    id: String(row.id),
    boardId: String(row.boardId),
    title: String(row.title ?? ''),
    revision: Number.isSafeInteger(row.revision) ? Number(row.revision) : 0,
    snapshotBytes: Number(row.snapshotBytes ?? 0),
    updatedAt: textOrNull(row.updatedAt),
    ...(isRecord(row.snapshot) && { snapshot: withExistingTabs(row.snapshot) }),
    ...(row.deleted === true && { deleted: true }),
  };
}

/** The editor would show an empty page if the order named a tab that doesn't exist. */
function withExistingTabs(snapshot: LooseRecord): WorkbookSnapshot {
  const sheets = recordOf(snapshot.sheets);
  const sheetOrder = listOf(snapshot.sheetOrder).filter((id) => typeof id === 'string' && Object.hasOwn(sheets, id));
  return { ...snapshot, sheetOrder, sheets } as WorkbookSnapshot;
}

export function listEntriesOf(rows: unknown): SheetListEntry[] {
  return listOf(rows)
    .map(recordOf)
    .flatMap(({ id, boardId, title, updatedAt }) =>
      isSheetId(id) && typeof boardId === 'string' && boardId !== ''
        ? [{ id, boardId, title: sheetTitle(title), updatedAt: textOrNull(updatedAt) }]
        : [],
    );
}

export function pendingSheetsOf(rows: unknown): PendingSheet[] {
  return listOf(rows)
    .map(recordOf)
    .flatMap(({ id, title }) => (isSheetId(id) ? [{ id, title: sheetTitle(title) }] : []));
}

function textOrNull(value: unknown): string | null {
  return typeof value === 'string' && value !== '' ? value : null;
}
