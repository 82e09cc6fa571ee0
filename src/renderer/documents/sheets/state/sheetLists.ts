/** The sheets of each project, and all actions except for editing their content. */

import { createStore } from 'zustand/vanilla';
import { createSingleFlight } from '../../../../shared/async/singleFlight.ts';
import type { CopiedItem } from '../../../../shared/channels/itemCopy.ts';
import type { TrashedItem } from '../../../../shared/channels/itemTrash.ts';
import type { SheetListEntry, SheetRecord } from '../../../../shared/channels/sheets.ts';
import { codedError, messageOf } from '../../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import type { WorkbookSnapshot } from '../../../../shared/office/workbookSnapshot.ts';
import { memberOf } from '../../../../shared/records/memberOf.ts';
import type { InvokeMain } from '../../../bridge/index.ts';
import { createListReads } from '../../items/listReads.ts';
import type { createPageEditLeases } from '../../items/pageEditLeases.ts';
import { createRepeatableCreation } from '../../items/repeatableCreation.ts';

export interface SheetRows {
  /** Sorted by the latest change. Projects whose list is not loaded yet are missing. */
  rowsByBoard: Readonly<Record<string, readonly SheetListEntry[]>>;
  /** The reason why a list could not be read. */
  errors: Readonly<Record<string, string | null>>;
}

const FRESH_MS = 10_000;

export type SheetLists = ReturnType<typeof createSheetLists>;

export function createSheetLists({
  leases,
  invoke,
}: {
  leases: ReturnType<typeof createPageEditLeases>;
  invoke: InvokeMain;
}) {
  const store = createStore<SheetRows>(() => ({ rowsByBoard: {}, errors: {} }));
  const readAt = new Map<string, number>();
  const reads = createSingleFlight<boolean>();
  const { noteChange, read } = createListReads();

  const rowsOf = (boardId: ProjectId) => memberOf(store.getState().rowsByBoard, boardId);
  const find = (sheetId: string) =>
    Object.values(store.getState().rowsByBoard)
      .flat()
      .find(({ id }) => id === sheetId);

  const create = createRepeatableCreation('sheet', (id) => find(id) !== undefined);

  function keep(boardId: ProjectId, rows: readonly SheetListEntry[]): void {
    store.setState(({ rowsByBoard, errors }) => ({
      rowsByBoard: { ...rowsByBoard, [boardId]: rows },
      errors: { ...errors, [boardId]: null },
    }));
  }

  async function readAll(boardId: ProjectId): Promise<SheetListEntry[]> {
    const rows: SheetListEntry[] = [];
    let more = true;
    while (more) {
      const answer = accepted(await invoke('sheets:list', { boardIds: [boardId], before: rows.at(-1) ?? null }));
      rows.push(...answer.sheets);
      more = answer.more && answer.sheets.length > 0;
    }
    return rows;
  }

  /** Returns false if the list could not be read. */
  const load = (boardId: ProjectId): Promise<boolean> =>
    reads.run(boardId, async () => {
      readAt.set(boardId, Date.now());
      try {
        const rows = await read(boardId, () => readAll(boardId));
        if (JSON.stringify(rows) !== JSON.stringify(rowsOf(boardId))) keep(boardId, rows);
        return true;
      } catch (error) {
        store.setState(({ errors }) => ({ errors: { ...errors, [boardId]: messageOf(error) } }));
        return false;
      }
    });

  function adopt({ id, boardId, title, updatedAt }: SheetRecord): void {
    const others = (rowsOf(boardId) ?? []).filter((row) => row.id !== id);
    if (rowsOf(boardId)) keep(boardId, [{ id, boardId, title, updatedAt }, ...others]);
  }

  /** The same after this window has created or renamed the sheet. */
  function adoptChange(sheet: SheetRecord): void {
    noteChange(sheet.boardId);
    adopt(sheet);
  }

  return {
    store,
    load,
    find,
    adopt,
    adoptChange,

    /** Reloads the list for the cards of a board. They all call this at once, which causes only one request. */
    freshen(boardId: ProjectId): void {
      if (Math.abs(Date.now() - (readAt.get(boardId) ?? 0)) >= FRESH_MS) void load(boardId);
    },

    /** Returns null if the sheet is not listed, or if the list could not be read. */
    async refreshRow(sheetId: string, boardId: ProjectId): Promise<SheetListEntry | null> {
      return (await load(boardId)) ? (find(sheetId) ?? null) : null;
    },

    /**
     * Checks a sheet that is missing from the lists of these projects. Returns null if the server could not be reached. It no
     * longer knows sheets that were deleted for good.
     */
    async isDeleted(sheetId: string, boardIds: readonly string[]): Promise<boolean | null> {
      const answer = await invoke('sheets:states', { sheetIds: [sheetId] }).catch(() => null);
      const isDeleted = answer?.success ? (answer.states[0]?.deleted ?? true) : null;
      // The lists are older than the sheet. Otherwise, the card of a pasted sheet would stay empty for many seconds.
      if (isDeleted === false && !find(sheetId)) for (const boardId of boardIds) void load(boardId);
      return isDeleted;
    },

    async create(boardId: ProjectId, title: string, snapshot: WorkbookSnapshot): Promise<SheetRecord> {
      const request = { boardId, title, snapshot };
      const { sheet } = await create(request, async (sheetId) =>
        accepted(await invoke('sheets:create', { ...request, sheetId })),
      );
      if (!rowsOf(boardId)) await load(boardId);
      adoptChange(sheet);
      // Opening the sheet acquires the lease again, with the first edit.
      await invoke('sheets:release-edit', { sheetId: sheet.id }).catch(() => {});
      return sheet;
    },

    async rename(sheetId: string, title: string): Promise<void> {
      const renamed = await leases.withPageEditLease(sheetId, () => invoke('sheets:rename', { sheetId, title }));
      adoptChange(accepted(renamed).sheet);
    },

    /**
     * Saves new results of formulas. Guests don't calculate: on the card of a sheet from an AI program, they would see "=B1*2".
     * Does nothing if somebody is editing the sheet, or has changed it since it was read.
     */
    async saveResults(
      { id: sheetId, revision }: SheetRecord,
      snapshot: WorkbookSnapshot,
      isOpen: () => boolean,
    ): Promise<void> {
      const save = async () => (isOpen() ? null : invoke('sheets:save', { sheetId, snapshot, revision }));
      const answer = await leases.withPageEditLease(sheetId, save).catch(() => null);
      if (answer?.success) adoptChange(answer.sheet);
    },

    /** Copying to the same project creates a duplicate. */
    async copy(itemId: string, targetBoardId: ProjectId, title: string | null): Promise<CopiedItem> {
      const { item } = accepted(await invoke('item-copy:copy', { kind: 'sheet', itemId, targetBoardId, title }));
      noteChange(targetBoardId);
      await load(targetBoardId);
      return item;
    },

    async remove({ id: sheetId, boardId }: SheetListEntry): Promise<void> {
      await leases.deleteWithLease(sheetId, () => invoke('sheets:delete', { sheetId }));
      noteChange(boardId);
      keep(
        boardId,
        (rowsOf(boardId) ?? []).filter(({ id }) => id !== sheetId),
      );
    },

    async listTrash(boardId: ProjectId): Promise<readonly TrashedItem[]> {
      const { items } = accepted(await invoke('item-trash:list', { boardIds: [boardId] }));
      return items.filter(({ kind }) => kind === 'sheet');
    },

    async restore({ id: itemId, boardId }: TrashedItem): Promise<void> {
      accepted(await invoke('item-trash:restore', { kind: 'sheet', itemId }));
      noteChange(boardId);
      await load(boardId);
    },
  };
}

/** Returns the answer if it is successful. Otherwise throws an error with its code. */
function accepted<Answer extends { success: true } | { success: false; error: string }>(
  answer: Answer,
): Extract<Answer, { success: true }> {
  if (answer.success) return answer as Extract<Answer, { success: true }>;
  throw codedError((answer as { error: string }).error);
}
