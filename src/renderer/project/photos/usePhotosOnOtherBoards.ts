import { useEffect, useRef, useState } from 'react';
import { useStore } from 'zustand';
import type { BoardId, ProjectId } from '../../../shared/ids.ts';
import { memberOf } from '../../../shared/records/memberOf.ts';
import { invokeMain } from '../../bridge/index.ts';
import { i18n, textOf } from '../../locales/index.ts';
import { openPage } from '../../platform/pages/navigation.ts';
import { useChecksWhileVisible } from '../../platform/useChecksWhileVisible.ts';
import { addToast, dismissToast } from '../../ui/index.ts';
import { isPhoneLayout } from '../../ui/useIsPhone.ts';
import { canvasLists } from '../state/canvasLists.ts';

const CHECK_MS = 30_000;

type Counts = ReadonlyMap<string, number>;

/** How many photos each board had when the user was last told about them. */
const reported = new Map<string, number>();

const noticeOf = (canvasId: BoardId) => `photos-of-${canvasId}`;

/**
 * Tells the user about photos from a phone that wait for other boards of the project, because a board adds them only when
 * it is opened. Returns their number for each board. Pass null if no board is open.
 */
export function usePhotosOnOtherBoards(boardId: ProjectId, openCanvasId: BoardId | null, isShown = true): Counts {
  const [counts, setCounts] = useState<Counts>(new Map());
  const hasOthers = useStore(canvasLists, (lists) => (memberOf(lists, boardId)?.length ?? 0) > 1);
  const subject = isShown && hasOthers && !isPhoneLayout() ? `${boardId} ${openCanvasId}` : null;
  const newest = useRef<string | null>(null);
  useEffect(() => {
    newest.current = subject;
    // An open board adds its photos and reports them itself.
    if (subject && openCanvasId) report({ boardId, canvasId: openCanvasId, name: '', count: 0 });
    return () => {
      newest.current = null;
    };
  }, [subject, boardId, openCanvasId]);

  async function look(): Promise<void> {
    if (!subject) return;
    const answer = await invokeMain('pages:mobile-photo-counts', { boardId }).catch(() => null);
    await i18n.loadNamespaces('phone');
    if (!answer?.success || newest.current !== subject) return;
    const found = new Map(answer.counts.map(({ canvasId, count }) => [canvasId, count]));
    setCounts(found);
    for (const { id, name } of memberOf(canvasLists.getState(), boardId) ?? []) {
      if (id !== openCanvasId) report({ boardId, canvasId: id, name, count: found.get(id) ?? 0 });
    }
  }
  useChecksWhileVisible(look, subject, CHECK_MS);
  return counts;
}

function report(photos: { boardId: ProjectId; canvasId: BoardId; name: string; count: number }): void {
  const { boardId, canvasId, name, count } = photos;
  const before = reported.get(canvasId) ?? 0;
  reported.set(canvasId, count);
  if (count === 0 && before > 0) dismissToast(noticeOf(canvasId));
  if (count <= before) return;
  addToast({
    message: textOf('phone:photos.elsewhere', { count, name }),
    actions: [
      {
        label: textOf('phone:photos.showArrived'),
        onClick: () => openPage('board', { id: boardId, canvas: canvasId }),
      },
    ],
    duration: 0,
    replaceKey: noticeOf(canvasId),
  });
}
