import { useEffect, useState } from 'react';
import { useStore } from 'zustand';
import type { PageRecord } from '../../../shared/channels/pages.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { memberOf } from '../../../shared/records/memberOf.ts';
import type { LeaseHolder } from '../../documents/items/pageEditLeases.ts';
import { pages } from '../../documents/pages/state/index.ts';
import { useLoaded } from '../../platform/useLoaded.ts';
import { useReturnToWindow } from '../../platform/useReturnToWindow.ts';

const NO_ROWS: readonly PageRecord[] = [];

/** Returns the pages of a project: first the cached list, then the one from the server. */
export function useBoardDocumentList(boardId: ProjectId) {
  const rows = useStore(pages.store, ({ pagesByBoard }) => memberOf(pagesByBoard, boardId));
  const [loaded, retry] = useLoaded(async () => {
    await pages.lists.loadPages(boardId);
    if (!memberOf(pages.store.getState().pagesByBoard, boardId)) throw codedError('pages_list_failed');
  });
  useReturnToWindow(retry);
  return { status: rows ? 'ready' : loaded.status, rows: rows ?? NO_ROWS, retry } as const;
}

/** Returns who else is editing each page. */
export function useLeaseHolders(
  rows: readonly { id: string }[],
  { readLeaseHolders } = pages.leases,
): ReadonlyMap<string, LeaseHolder> {
  const [holders, setHolders] = useState<ReadonlyMap<string, LeaseHolder>>(new Map());
  useEffect(() => {
    let isShown = true;
    const ids = rows.map(({ id }) => id);
    void readLeaseHolders(ids, () => isShown).then((read) => isShown && setHolders(read));
    return () => {
      isShown = false;
    };
  }, [rows, readLeaseHolders]);
  return holders;
}
