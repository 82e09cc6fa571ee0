/** Events and tasks of a plan in one list, by how soon they matter. */
import { addDaysToKey, daysBetween } from '../../../shared/pages/planning/planningDates.ts';

export type ItemState = 'late' | 'now' | 'soon' | 'later' | 'over';

export interface ItemSummary {
  /** Days since its last day. */
  late: number;
  startKey: string;
  lastKey: string;
}

const SOON_DAYS = 7;

/** A finished item is over; an event ends by itself, a task has to be finished. */
function stateOfItem(
  { startKey, lastKey }: Pick<ItemSummary, 'startKey' | 'lastKey'>,
  { kind, isDone, today }: { kind: 'event' | 'task'; isDone: boolean; today: string },
): ItemState {
  if (isDone) return 'over';
  if (lastKey < today) return kind === 'task' ? 'late' : 'over';
  if (startKey <= today) return 'now';
  return startKey <= addDaysToKey(today, SOON_DAYS) ? 'soon' : 'later';
}

/** With its state, and how late it is. */
export function summaryOfItem(
  startKey: string,
  lastKey: string,
  item: Parameters<typeof stateOfItem>[1],
): ItemSummary & { state: ItemState } {
  const state = stateOfItem({ startKey, lastKey }, item);
  return { startKey, lastKey, state, late: state === 'late' ? daysBetween(lastKey, item.today) : 0 };
}
