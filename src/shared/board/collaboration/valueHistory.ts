/**
 * The versions of a text or a table since this window first changed it. Others may know any of them, and somebody who types
 * without a connection writes thousands. So only the latest one is kept as a whole, and the others as differences.
 */
import { isSameValue } from '../content/plainValues.ts';
import type { PlainValue } from '../model.ts';

export interface ValueHistory {
  /** The latest version as JSON. */
  latest: string;
  /** What led from each version to the next, from oldest to newest. */
  changes: readonly VersionChange[];
}

interface VersionChange {
  /** The id that Yjs assigned to the write of this window, or null if others have changed the value. */
  id: string | null;
  start: number;
  before: string;
  after: string;
}

export function startHistory(value: PlainValue): ValueHistory {
  return { latest: JSON.stringify(value), changes: [] };
}

export function withVersion({ latest, changes }: ValueHistory, id: string | null, value: PlainValue): ValueHistory {
  const next = JSON.stringify(value);
  // Others have changed nothing.
  if (id === null && next === latest) return { latest, changes };
  return { latest: next, changes: [...changes, { id, ...differenceOf(latest, next) }] };
}

/** Returns the history as it was after this number of changes. */
export function rewind({ latest, changes }: ValueHistory, count: number): ValueHistory {
  const text = changes.slice(count).reduceRight((later, change) => withoutChange(later, change), latest);
  return { latest: text, changes: changes.slice(0, count) };
}

export function withChange(text: string, { start, before, after }: VersionChange): string {
  return text.slice(0, start) + after + text.slice(start + before.length);
}

/** Returns the versions from newest to oldest, with the id of the write that has created each. */
export function* versionsOf({ latest, changes }: ValueHistory): Generator<{ id: string | null; text: string }> {
  let text = latest;
  for (const change of changes.toReversed()) {
    yield { id: change.id, text };
    text = withoutChange(text, change);
  }
  yield { id: null, text };
}

/** Returns a function that compares versions with this value. The server can change the order of the keys in a record. */
export function isVersionOf(value: PlainValue): (text: string) => boolean {
  const { length } = JSON.stringify(value);
  return (text) => text.length === length && isSameValue(JSON.parse(text), value);
}

function withoutChange(text: string, { start, before, after }: VersionChange): string {
  return text.slice(0, start) + before + text.slice(start + after.length);
}

function differenceOf(from: string, to: string): Omit<VersionChange, 'id'> {
  const shorter = Math.min(from.length, to.length);
  let start = 0;
  while (start < shorter && from[start] === to[start]) start += 1;
  let same = 0;
  while (same < shorter - start && from[from.length - 1 - same] === to[to.length - 1 - same]) same += 1;
  return {
    start,
    before: copyOf(from.slice(start, from.length - same)),
    after: copyOf(to.slice(start, to.length - same)),
  };
}

/** The result of `slice` would keep the whole version in memory. */
function copyOf(part: string): string {
  return JSON.parse(JSON.stringify(part));
}
