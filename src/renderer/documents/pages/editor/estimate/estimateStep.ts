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
import { countSameRows } from './estimateRows.ts';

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

function mergeItems(before: Items, after: Items, now: Items): Items {
  const { start, end } = countSameRows(before, after);
  const replaced = before.slice(start, before.length - end);
  const place = placeOf(replaced, { before, start, now });
  if (place !== null) {
    const merged = now.toSpliced(place, replaced.length, ...after.slice(start, after.length - end));
    return merged.length > ESTIMATE_ITEM_MAX ? now : merged;
  }
  if (before.length !== after.length) return now;
  // Somebody has changed another column of the same item.
  return now.map((item, row) =>
    item.d === before[row]?.d ? (mergeValues(before[row], after[row], item) as EstimateItem) : item,
  );
}

/** Finds the rows after somebody else has added or removed others. Returns null if they have changed. */
function placeOf(rows: Items, { before, start, now }: { before: Items; start: number; now: Items }): number | null {
  const places = Array.from({ length: now.length - rows.length + 1 }, (_, place) => place);
  // Without rows, this is the place of deleted ones: find the row above or below.
  const isPlace = (place: number) =>
    rows.length > 0
      ? isSameValue(now.slice(place, place + rows.length), rows)
      : isSameValue(now[place - 1], before[start - 1]) || isSameValue(now[place], before[start]);
  return places.toSorted((one, other) => Math.abs(one - start) - Math.abs(other - start)).find(isPlace) ?? null;
}
