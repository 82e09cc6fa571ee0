/** Merges what two people have made of the same plan. Its lists are stored whole, so one of them would replace the other. */
import { isPlainRecord, isSameValue } from '../content/plainValues.ts';
import type { PlainRecord, PlainValue } from '../model.ts';

type Item = PlainRecord & { id: string };

/** The fields of the planning whose records are merged one by one. */
export const PLANNING_LISTS = ['ganttTasks', 'ganttLinks', 'calendarEvents'] as const;

/** Where both have changed the same field of a record, theirs is kept. */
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

/** Undefined for a record that somebody has deleted and nobody has changed. */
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

/** The ids that both have, in the order of the first. */
function orderOf(first: ReadonlyMap<string, Item>, second: ReadonlyMap<string, Item>): string[] {
  return [...first.keys()].filter((id) => second.has(id));
}

/** What only the second list has stays behind the record that it follows there. */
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
  return new Map(items.filter(isItem).map((item) => [item.id, item]));
}

function isItem(value: PlainValue): value is Item {
  return isPlainRecord(value) && typeof value.id === 'string';
}
