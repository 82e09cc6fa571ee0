import { useStore } from 'zustand';
import type { OfficeFileRow } from '../../../../shared/channels/officeFiles.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { memberOf } from '../../../../shared/records/memberOf.ts';
import { useLoaded } from '../../../platform/useLoaded.ts';
import { loadOfficeRows, officeRows } from '../officeRows.ts';

const NO_ROWS: readonly OfficeFileRow[] = [];

/** Returns the office files of a project: first the cached list, then the one from the server. */
export function useOfficeList(boardId: ProjectId) {
  const rows = useStore(officeRows, ({ rowsByBoard }) => memberOf(rowsByBoard, boardId));
  const hasMore = useStore(officeRows, ({ hasMoreByBoard }) => memberOf(hasMoreByBoard, boardId) ?? false);
  const [loaded, retry] = useLoaded(() => loadOfficeRows(boardId));
  return { status: rows ? 'ready' : loaded.status, rows: rows ?? NO_ROWS, hasMore, retry } as const;
}
