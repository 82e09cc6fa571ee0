import type { ProjectId } from '../../../shared/ids.ts';
import { addDaysToKey } from '../../../shared/pages/planning/planningDates.ts';
import { dateKeyOf } from '../../../shared/records/dateKeys.ts';
import { captureAccountScope } from '../../bridge/index.ts';
import { useLoaded } from '../../platform/useLoaded.ts';
import { useReturnToWindow } from '../../platform/useReturnToWindow.ts';
import { projects } from '../../project/index.ts';
import { listProjects } from '../../project/projectItems.ts';
import { readUpcomingPlanning } from '../figures/homeReads.ts';
import { planningGrid } from '../mobile/planningDays.ts';
import { useReloadAfterSaving } from '../useReloadAfterSaving.ts';
import { useReloadWithProjects } from '../useReloadWithProjects.ts';
import { type UpcomingItem, upcomingItems } from './upcomingItems.ts';

/** Without these days, a task that was due on Friday would disappear on Monday, although it isn't done. */
const OVERDUE_DAYS = 14;

const NO_ITEMS: readonly UpcomingItem[] = [];

/** Returns the upcoming items of one project, or of all. */
export function useUpcoming(boardId: ProjectId | null = null) {
  const [loaded, reload] = useLoaded(async () => {
    const order = { place: { kind: 'all' }, order: 'edited', language: 'ko' } as const;
    const all = boardId ? [] : listProjects(projects.store.getState().projects, order);
    const boardIds = boardId ? [boardId] : all.map(({ board }) => board.id);
    const today = dateKeyOf(new Date());
    const range = { from: addDaysToKey(today, -OVERDUE_DAYS), to: planningGrid().range.to };
    const { data } = await readUpcomingPlanning(captureAccountScope(), boardIds, range);
    return upcomingItems(data ?? [], today);
  });
  useReloadWithProjects(reload);
  useReloadAfterSaving(reload, boardId);
  useReturnToWindow(reload);
  const items = loaded.status === 'ready' ? loaded.value : NO_ITEMS;
  return { status: loaded.status, items, retry: reload } as const;
}
