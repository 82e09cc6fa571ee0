/** Spreadsheets of boards. They live on the server alone and are edited by one window at a time. */
import type { WorkbookSnapshot } from '../office/workbookSnapshot.ts';
import type { Call } from './form.ts';

export interface SheetRecord {
  id: string;
  boardId: string;
  title: string;
  /** Rises by one with every save of the snapshot, which names the revision that it is based on. */
  revision: number;
  snapshotBytes: number;
  updatedAt: string | null;
  /** Only in answers to `sheets:get`. */
  snapshot?: WorkbookSnapshot;
  deleted?: true;
}

export interface SheetListEntry {
  id: string;
  boardId: string;
  title: string;
  updatedAt: string | null;
}

export interface SheetEditLease {
  success: boolean;
  granted: boolean;
  /** Somebody else edits, or this account does in another window. */
  locked: boolean;
  heldByCurrentUser: boolean;
  expiresAt: string | null;
  error: string | null;
  /** Set while somebody else edits. Null if the server does not tell who. */
  holderProfile?: { displayName: string | null; email: string | null } | null;
}

/** A sheet that was made elsewhere and has no card on its board yet. */
export interface PendingSheet {
  id: string;
  title: string;
}

export interface SheetFailure {
  success: false;
  error: string;
  /** The revision that the server has. */
  revision?: number;
  /** The size of a snapshot that is too large. */
  bytes?: number;
}

type Answer<Success> = ({ success: true } & Success) | SheetFailure;
type OfSheet = { sheetId: string };
type OfBoard = { boardId: string };
type CardTargets = Record<'sheets' | 'officeFiles' | 'pages' | 'slides', readonly string[]>;

export interface SheetsCalls {
  /** The window chooses the id, and may edit the new sheet at once. */
  'sheets:create': Call<
    OfSheet & OfBoard & { title?: string; snapshot: WorkbookSnapshot },
    Answer<{ sheet: SheetRecord; lease: SheetEditLease }>
  >;
  'sheets:get': Call<OfSheet, Answer<{ sheet: SheetRecord }>>;
  'sheets:save': Call<OfSheet & { snapshot: WorkbookSnapshot; revision: number }, Answer<{ sheet: SheetRecord }>>;
  'sheets:rename': Call<OfSheet & { title: string }, Answer<{ sheet: SheetRecord }>>;
  'sheets:acquire-edit': Call<OfSheet, SheetEditLease | SheetFailure>;
  'sheets:renew-edit': Call<OfSheet, SheetEditLease | SheetFailure>;
  'sheets:release-edit': Call<OfSheet, { success: boolean; released: boolean; error: string | null } | SheetFailure>;
  /** Who edits the sheet, for a window that only reads it. Takes no lease. */
  'sheets:edit-status': Call<OfSheet, SheetEditLease | SheetFailure>;
  'sheets:pending-placements': Call<OfBoard, Answer<{ sheets: readonly PendingSheet[] }>>;
  /** `cardRemoved`: somebody deleted the card before the board was saved. */
  'sheets:mark-placed': Call<
    OfBoard & { sheetIds: readonly string[]; cardRemoved?: boolean },
    Answer<{ placed: number }>
  >;
  /** The newest change first. `before` is the last entry of the previous page. */
  'sheets:list': Call<
    { boardIds: readonly string[]; before?: SheetListEntry | null; limit?: number },
    Answer<{ sheets: readonly SheetListEntry[]; more: boolean }>
  >;
  'sheets:states': Call<
    { sheetIds: readonly string[] },
    Answer<{ states: readonly { id: string; deleted: boolean }[] }>
  >;
  /** Which items behind the cards of a board were deleted. */
  'sheets:card-targets-deleted': Call<
    OfBoard & Partial<Record<'sheetIds' | 'officeFileIds' | 'pageIds' | 'slideIds', readonly string[]>>,
    Answer<CardTargets>
  >;
  'sheets:delete': Call<OfSheet, Answer<{ sheet: SheetRecord }>>;
}
