/** Undo and redo. All edits of one gesture, such as a drag, are one step. */

export interface EditEntry<State> {
  from: State;
  to: State;
  gesture: string | null;
}

export interface EditHistory<State> {
  undo: readonly EditEntry<State>[];
  redo: readonly EditEntry<State>[];
}

const MOST_ENTRIES = 100;

export const EMPTY_HISTORY: EditHistory<never> = { undo: [], redo: [] };

export function recordHistoryEdit<State>(
  history: EditHistory<State>,
  from: State,
  to: State,
  gesture: string | null,
): EditHistory<State> {
  const last = history.undo.at(-1);
  if (last && gesture !== null && last.gesture === gesture) {
    const rest = history.undo.slice(0, -1);
    // The gesture has returned to its start, so there is nothing to undo.
    return { undo: isSame(last.from, to) ? rest : [...rest, { ...last, to }], redo: [] };
  }
  if (isSame(from, to)) return history;
  return { undo: [...history.undo, { from, to, gesture }].slice(-MOST_ENTRIES), redo: [] };
}

export interface HistoryStep<State> {
  history: EditHistory<State>;
  /** Null if there is nothing to undo or redo. */
  state: State | null;
}

export function stepHistory<State>(
  { undo, redo }: EditHistory<State>,
  direction: 'undo' | 'redo',
  current: State,
): HistoryStep<State> {
  const entry = (direction === 'undo' ? undo : redo).at(-1);
  if (!entry) return { history: { undo, redo }, state: null };
  // The state was replaced in the meantime, for example by a reopened result.
  if (!isSame(current, direction === 'undo' ? entry.to : entry.from)) return { history: EMPTY_HISTORY, state: null };
  return direction === 'undo'
    ? { history: { undo: undo.slice(0, -1), redo: [...redo, { ...entry, gesture: null }] }, state: entry.from }
    : { history: { undo: [...undo, { ...entry, gesture: null }], redo: redo.slice(0, -1) }, state: entry.to };
}

function isSame<State>(one: State, other: State): boolean {
  return one === other || JSON.stringify(one) === JSON.stringify(other);
}
