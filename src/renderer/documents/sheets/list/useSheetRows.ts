import { useStore } from 'zustand';
import type { SheetListEntry } from '../../../../shared/channels/sheets.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { memberOf } from '../../../../shared/records/memberOf.ts';
import { useLoaded } from '../../../platform/useLoaded.ts';
import { useReturnToWindow } from '../../../platform/useReturnToWindow.ts';
import { sheets } from '../state/index.ts';

const NO_ROWS: readonly SheetListEntry[] = [];

/** Returns the sheets of a project: first the cached list, then the one from the server. */
export function useSheetRows(boardId: ProjectId) {
  const rows = useStore(sheets.lists.store, ({ rowsByBoard }) => memberOf(rowsByBoard, boardId));
  const [loaded, retry] = useLoaded(async () => {
    if (!(await sheets.lists.load(boardId)) && !memberOf(sheets.lists.store.getState().rowsByBoard, boardId))
      throw codedError('sheet_list_failed');
  });
  useReturnToWindow(retry);
  return { status: rows ? 'ready' : loaded.status, rows: rows ?? NO_ROWS, retry } as const;
}
