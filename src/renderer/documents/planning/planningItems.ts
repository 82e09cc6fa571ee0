/** Calculates the state of events and tasks, for lists that contain both. */
import { addDaysToKey, daysBetween } from '../../../shared/pages/planning/planningDates.ts';

export type ItemState = 'late' | 'now' | 'soon' | 'later' | 'over';

export interface ItemSummary {
  /** The number of days since its last day. */
  late: number;
  startKey: string;
  lastKey: string;
}

const SOON_DAYS = 7;

/** Past events are over, but past tasks are late until they are marked as done. */
function stateOfItem(
  { startKey, lastKey }: Pick<ItemSummary, 'startKey' | 'lastKey'>,
  { kind, isDone, today }: { kind: 'event' | 'task'; isDone: boolean; today: string },
): ItemState {
  if (isDone) return 'over';
  if (lastKey < today) return kind === 'task' ? 'late' : 'over';
  if (startKey <= today) return 'now';
  return startKey <= addDaysToKey(today, SOON_DAYS) ? 'soon' : 'later';
}

/** Adds the state of the item, and the number of days that it is late. */
export function summaryOfItem(
  startKey: string,
  lastKey: string,
  item: Parameters<typeof stateOfItem>[1],
): ItemSummary & { state: ItemState } {
  const state = stateOfItem({ startKey, lastKey }, item);
  return { startKey, lastKey, state, late: state === 'late' ? daysBetween(lastKey, item.today) : 0 };
}
