/** Merges two versions of a list of records, such as tasks or layers. Each record is merged field by field. */
import { isSameValue } from '../content/plainValues.ts';

/** If both people changed the same field of a record, `theirs` wins. */
export function mergeRecordLists<Item extends object>(
  base: readonly Item[],
  mine: readonly Item[],
  theirs: readonly Item[],
  idOf: (item: Item) => string,
  merge: (base: Item, mine: Item, theirs: Item) => Item = mergeRecords,
): Item[] {
  const byId = (list: readonly Item[]) => new Map(list.map((item) => [idOf(item), item]));
  const [before, own, other] = [byId(base), byId(mine), byId(theirs)];
  const merged = new Map<string, Item>();
  for (const id of new Set([...other.keys(), ...own.keys()])) {
    const item = mergedItem(before.get(id), own.get(id), other.get(id), merge);
    if (item) merged.set(id, item);
  }
  const isReordered = !isSameValue(orderOf(before, own), orderOf(own, before));
  const [first, second] = isReordered ? [own, other] : [other, own];
  return mergedOrder([...first.keys()], [...second.keys()]).flatMap((id) => merged.get(id) ?? []);
}

/** Returns undefined if one person deleted the record and the other didn't change it. */
function mergedItem<Item extends object>(
  base: Item | undefined,
  mine: Item | undefined,
  theirs: Item | undefined,
  merge: (base: Item, mine: Item, theirs: Item) => Item,
): Item | undefined {
  if (!mine || !theirs) {
    const left = mine ?? theirs;
    return base && isSameValue(left, base) ? undefined : left;
  }
  return base ? merge(base, mine, theirs) : theirs;
}

/** Returns their record with the fields that only this person has changed. */
export function mergeRecords<Item extends object>(
  base: Item,
  mine: Item,
  theirs: Item,
  changesOf: (before: Item, after: Item) => readonly (keyof Item)[] = changedFields,
): Item {
  const merged = { ...theirs };
  const changedByOthers = new Set(changesOf(base, theirs));
  for (const field of changesOf(base, mine)) {
    if (changedByOthers.has(field)) continue;
    if (mine[field] === undefined) delete merged[field];
    else merged[field] = mine[field];
  }
  return merged;
}

export function changedFields<Item extends object>(before: Item, after: Item): (keyof Item)[] {
  const fields = Object.keys({ ...before, ...after }) as (keyof Item)[];
  return fields.filter((field) => !isSameValue(before[field], after[field]));
}

/** Returns the ids that are in both maps, in the order of the first. */
function orderOf(first: ReadonlyMap<string, unknown>, second: ReadonlyMap<string, unknown>): string[] {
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
