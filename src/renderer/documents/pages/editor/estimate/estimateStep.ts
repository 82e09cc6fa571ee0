/**
 * A change of an estimate that can be undone after a colleague has changed other fields of it. Otherwise, undo would restore
 * the whole estimate as it was before, without the colleague's work.
 */
import type { Node } from 'prosemirror-model';
import { AttrStep, type Mappable, type StepResult } from 'prosemirror-transform';
import { isSameValue } from '../../../../../shared/board/content/plainValues.ts';
import {
  ESTIMATE_ITEM_MAX,
  type EstimateItem,
  normalizeEstimateData,
  serializeEstimateData,
} from '../../../../../shared/pages/pageEstimateContract.ts';
import { isRecord } from '../../../../../shared/records/looseValues.ts';
import { countSameRows, findItems, findRows } from './estimateRows.ts';

export class EstimateStep extends AttrStep {
  readonly #base: string;

  /** Changes the attribute from `base` to `value`. */
  constructor(pos: number, attr: string, base: string, value: string) {
    super(pos, attr, value);
    this.#base = base;
  }

  override apply(doc: Node): StepResult {
    return new AttrStep(this.pos, this.attr, this.#valueIn(doc)).apply(doc);
  }

  override invert(doc: Node): EstimateStep {
    return new EstimateStep(this.pos, this.attr, this.#valueIn(doc), doc.nodeAt(this.pos)?.attrs[this.attr]);
  }

  override map(mapping: Mappable): EstimateStep | null {
    const { pos, deletedAfter } = mapping.mapResult(this.pos, 1);
    return deletedAfter ? null : new EstimateStep(pos, this.attr, this.#base, this.value);
  }

  #valueIn(doc: Node): string {
    const current = doc.nodeAt(this.pos)?.attrs[this.attr];
    if (current === this.#base) return this.value;
    return this.attr === 'data' ? mergeEstimates(this.#base, this.value, current) : current;
  }
}

/** Applies the change from `base` to `next` to the current data. Fields that have changed since stay as they are. */
function mergeEstimates(base: string, next: string, current: string): string {
  const [before, after, now] = [base, next, current].map(normalizeEstimateData);
  if (!before || !after || !now) return current;
  const items = mergeItems(before.items, after.items, now.items);
  return serializeEstimateData({ ...(mergeValues(before, after, now) as object), items });
}

function mergeValues(before: unknown, after: unknown, now: unknown): unknown {
  if (isSameValue(before, after)) return now;
  if (isSameValue(before, now)) return after;
  if (!isRecord(before) || !isRecord(after) || !isRecord(now)) return now;
  const keys = [...new Set([...Object.keys(now), ...Object.keys(after)])];
  return Object.fromEntries(keys.map((key) => [key, mergeValues(before[key], after[key], now[key])]));
}

type Items = readonly EstimateItem[];

/**
 * Applies the change to the same items, wherever they are now. Values that somebody else typed stay with their item, never with
 * the row: otherwise, an item would get the price of another one.
 */
function mergeItems(before: Items, after: Items, now: Items): Items {
  const { start, end } = countSameRows(before, after);
  const removed = before.slice(start, before.length - end);
  const added = after.slice(start, after.length - end);
  const origins = findRows(added, removed);
  const places = findItems(before, now);
  const merged: { item: EstimateItem; row?: number }[] = now.map((item) => ({ item }));
  places.forEach((place, row) => {
    const isBelow = row >= before.length - end;
    if (place !== undefined && (row < start || isBelow)) {
      Object.assign(merged[place] ?? {}, { row: isBelow ? row + after.length - before.length : row });
    }
  });

  const kept = added.flatMap((item, index) => {
    const origin = origins[index] ?? -1;
    const place = places[start + origin];
    const [old, current] = [removed[origin], now[place ?? -1]];
    return place !== undefined && old && current
      ? [{ place, item: mergeItem(old, item, current), row: start + index }]
      : [];
  });
  // The order of these items can have changed, too.
  const keptPlaces = kept.map(({ place }) => place).sort((one, other) => one - other);
  kept.forEach(({ item, row }, index) => {
    merged[keptPlaces[index] ?? -1] = { item, row };
  });

  const isGone = (place: number) =>
    removed.some(
      (item, index) => places[start + index] === place && !origins.includes(index) && isSameValue(item, now[place]),
    );
  const result = merged.filter((_, place) => !isGone(place));
  added.forEach((item, index) => {
    if (origins[index] !== undefined) return;
    const row = start + index;
    const above = result.findIndex((other) => other.row === row - 1);
    const below = result.findIndex((other) => other.row === row + 1);
    const place = above >= 0 ? above + 1 : below >= 0 ? below : Math.min(row, result.length);
    result.splice(place, 0, { item, row });
  });
  return result.length > ESTIMATE_ITEM_MAX ? now : result.map(({ item }) => item);
}

function mergeItem(before: EstimateItem, after: EstimateItem, now: EstimateItem): EstimateItem {
  const isOtherItem = before.d !== after.d && !isSameValue({ ...before, d: after.d }, after);
  return isOtherItem ? after : (mergeValues(before, after, now) as EstimateItem);
}
