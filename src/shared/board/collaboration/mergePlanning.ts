/**
 * Merges changes of two people to the same planning. Its lists are stored as single values, so without merging one
 * person's changes would be lost.
 */
import { isPlainRecord, isSameValue } from '../content/plainValues.ts';
import type { PlainRecord, PlainValue } from '../model.ts';

type Item = PlainRecord & { id: string | number };

/** The fields of the planning whose entries are merged individually. */
export const PLANNING_LISTS = ['ganttTasks', 'ganttLinks', 'calendarEvents'] as const;

/** Merges two versions of a list. If both changed the same field of an entry, `theirs` wins. */
export function mergePlanningLists(base: PlainValue, mine: PlainValue, theirs: PlainValue): PlainValue {
  if (isSameValue(mine, base) || isSameValue(mine, theirs)) return theirs;
  if (isSameValue(theirs, base)) return mine;
  const [before, own, other] = [itemsOf(base), itemsOf(mine), itemsOf(theirs)];
  const merged = new Map<string, Item>();
  for (const id of new Set([...other.keys(), ...own.keys()])) {
    const item = mergedItem(before.get(id), own.get(id), other.get(id));
    if (item) merged.set(id, item);
  }
  const isReordered = !isSameValue(orderOf(before, own), orderOf(own, before));
  const [first, second] = isReordered ? [own, other] : [other, own];
  return mergedOrder([...first.keys()], [...second.keys()]).flatMap((id) => merged.get(id) ?? []);
}

/** Returns undefined if one person deleted the entry and the other didn't change it. */
function mergedItem(base: Item | undefined, mine: Item | undefined, theirs: Item | undefined): Item | undefined {
  if (!mine || !theirs) {
    const left = mine ?? theirs;
    return base && isSameValue(left, base) ? undefined : left;
  }
  if (!base) return theirs;
  const changed = Object.keys({ ...base, ...mine }).filter(
    (field) => !isSameValue(base[field], mine[field]) && isSameValue(base[field], theirs[field]),
  );
  const item: Item = { ...theirs };
  for (const field of changed) {
    const value = mine[field];
    if (value === undefined) delete item[field];
    else item[field] = value;
  }
  return item;
}

/** Returns the ids that are in both maps, in the order of the first. */
function orderOf(first: ReadonlyMap<string, Item>, second: ReadonlyMap<string, Item>): string[] {
  return [...first.keys()].filter((id) => second.has(id));
}

/** Ids that are only in the second list are inserted after the id that they follow there. */
function mergedOrder(first: readonly string[], second: readonly string[]): string[] {
  const order = [...first];
  const known = new Set(first);
  for (const [index, id] of second.entries()) {
    if (known.has(id)) continue;
    known.add(id);
    const previous = second[index - 1];
    order.splice(previous === undefined ? 0 : order.indexOf(previous) + 1, 0, id);
  }
  return order;
}

function itemsOf(list: PlainValue): Map<string, Item> {
  const items = Array.isArray(list) ? list : [];
  return new Map(items.filter(isItem).map((item) => [String(item.id), item]));
}

/** The ids of older schedules are numbers. Ignoring these entries would delete them in every merge. */
function isItem(value: PlainValue): value is Item {
  return isPlainRecord(value) && (typeof value.id === 'string' || typeof value.id === 'number');
}
