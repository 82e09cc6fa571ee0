/** Events and tasks of a plan in one list, by how soon they matter. */
import { addDaysToKey } from '../../../shared/pages/planning/planningDates.ts';

export type ItemState = 'late' | 'now' | 'soon' | 'later' | 'over';

export interface ItemSummary {
  /** Days since its last day. */
  late: number;
  startKey: string;
  lastKey: string;
}

const SOON_DAYS = 7;

/** A finished item is over; an event ends by itself, a task has to be finished. */
export function stateOfItem(
  { startKey, lastKey }: Pick<ItemSummary, 'startKey' | 'lastKey'>,
  { kind, isDone, today }: { kind: 'event' | 'task'; isDone: boolean; today: string },
): ItemState {
  if (isDone) return 'over';
  if (lastKey < today) return kind === 'task' ? 'late' : 'over';
  if (startKey <= today) return 'now';
  return startKey <= addDaysToKey(today, SOON_DAYS) ? 'soon' : 'later';
}
