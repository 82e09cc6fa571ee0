/** The spreadsheets of boards. They are stored on the server only, and only one window can edit a sheet at a time. */
import type { ProjectId } from '../ids.ts';
import type { WorkbookSnapshot } from '../office/workbookSnapshot.ts';
import type { Call } from './form.ts';

export interface SheetRecord {
  id: string;
  boardId: ProjectId;
  title: string;
  /** Increases by one with every save. Each save must contain the revision on which it is based. */
  revision: number;
  snapshotBytes: number;
  updatedAt: string | null;
  /** Only returned by `sheets:get`. */
  snapshot?: WorkbookSnapshot;
  deleted?: true;
}

export interface SheetListEntry {
  id: string;
  boardId: ProjectId;
  title: string;
  updatedAt: string | null;
}

export interface SheetEditLease {
  success: boolean;
  granted: boolean;
  /** True if somebody else is editing the sheet, or the same account in another window. */
  locked: boolean;
  heldByCurrentUser: boolean;
  expiresAt: string | null;
  error: string | null;
  /** Set while somebody else is editing. Null if the server doesn't return the person. */
  holderProfile?: { displayName: string | null; email: string | null } | null;
}

/** A sheet that was created elsewhere and has no card on its board yet. */
export interface PendingSheet {
  id: string;
  title: string;
}

export interface SheetFailure {
  success: false;
  error: string;
  /** The current revision on the server. */
  revision?: number;
  /** The size of a snapshot that is too large. */
  bytes?: number;
}

type Answer<Success> = ({ success: true } & Success) | SheetFailure;
type OfSheet = { sheetId: string };
type OfBoard = { boardId: ProjectId };
type CardTargets = Record<'sheets' | 'officeFiles' | 'pages' | 'slides', readonly string[]>;

export interface SheetsCalls {
  /** The window generates the id and may edit the new sheet immediately. */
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
  /** Returns who is editing the sheet, without requesting the lease. */
  'sheets:edit-status': Call<OfSheet, SheetEditLease | SheetFailure>;
  'sheets:pending-placements': Call<OfBoard, Answer<{ sheets: readonly PendingSheet[] }>>;
  /** With `cardRemoved`, the card was deleted before the board was saved with it. */
  'sheets:mark-placed': Call<
    OfBoard & { sheetIds: readonly string[]; cardRemoved?: boolean },
    Answer<{ placed: number }>
  >;
  /** Returns the most recently changed sheets first. `before` is the last entry of the previous page. */
  'sheets:list': Call<
    { boardIds: readonly string[]; before?: SheetListEntry | null; limit?: number },
    Answer<{ sheets: readonly SheetListEntry[]; more: boolean }>
  >;
  'sheets:states': Call<
    { sheetIds: readonly string[] },
    Answer<{ states: readonly { id: string; deleted: boolean }[] }>
  >;
  /** Returns which of the items behind a board's cards have been deleted. */
  'sheets:card-targets-deleted': Call<
    OfBoard & Partial<Record<'sheetIds' | 'officeFileIds' | 'pageIds' | 'slideIds', readonly string[]>>,
    Answer<CardTargets>
  >;
  'sheets:delete': Call<OfSheet, Answer<{ sheet: SheetRecord }>>;
}
