/** A document with its undo history. */
import { isDeepStrictEqual } from 'node:util';

export interface History<Content> {
  now: Content;
  past: readonly Content[];
  future: readonly Content[];
}

export function startHistory<Content>(now: Content): History<Content> {
  return { now, past: [], future: [] };
}

/** Adds a step, unless the content stays the same. */
export function change<Content>(history: History<Content>, next: Content): History<Content> {
  const { now, past } = history;
  return isDeepStrictEqual(now, next) ? history : { now: next, past: [...past, now], future: [] };
}

/** Undoes some steps and repeats some of them. Returns null if there are not so many. */
export function undoAndRedo<Content>(
  { now, past, future }: History<Content>,
  { undo, redo }: { undo: number; redo: number },
): History<Content> | null {
  if (undo > past.length || redo > undo) return null;
  const states = [...past, now, ...future];
  const place = past.length - undo + redo;
  return { now: states[place] as Content, past: states.slice(0, place), future: states.slice(place + 1) };
}
