import { useStore } from 'zustand';
import type { OfficeFileRow } from '../../../../shared/channels/officeFiles.ts';
import { useLoaded } from '../../../platform/useLoaded.ts';
import { loadOfficeRows, officeRows } from '../officeRows.ts';

const NO_ROWS: readonly OfficeFileRow[] = [];

/** The office files of a project: those that are known already, and then those of the server. */
export function useOfficeList(boardId: string) {
  const rows = useStore(officeRows, ({ rowsByBoard }) => rowsByBoard[boardId]);
  const [loaded, retry] = useLoaded(() => loadOfficeRows(boardId));
  return { status: rows ? 'ready' : loaded.status, rows: rows ?? NO_ROWS, retry } as const;
}
