/**
 * Undo and redo must only revert the user's own edits. But undoing an inserted table, for example, would also remove what a
 * colleague has filled in since. So when the version of a colleague arrives, the history loses the steps that would remove or
 * take apart what they have changed. The same applies to the user's own images that arrive after later edits.
 */
import { createExtension } from '@blocknote/core';
import type { Node } from 'prosemirror-model';
import { EditorState, Plugin, PluginKey, type Transaction } from 'prosemirror-state';
import { AttrStep, type Mappable, type StepMap } from 'prosemirror-transform';
import type { PageEditorCore } from './pageSchema.tsx';
import { isTextEdit } from './typing/isTextEdit.ts';

interface Range {
  from: number;
  to: number;
}

/** The key of the editor's history plugin, for its state and for the meta data of undo and redo. */
const HISTORY = 'history$';

/** The part of the history plugin's state that this extension needs. It has no public functions for it. */
interface HistoryState {
  done: HistoryBranch;
  undone: HistoryBranch;
  /** The time of the last edit. The next one begins a new undo step if this is 0. */
  prevTime: number;
}
interface HistoryBranch {
  eventCount: number;
  items: HistoryItems;
  popEvent(state: EditorState, preserveItems: boolean): { transform: Transaction; remaining: HistoryBranch } | null;
  constructor: { new (items: HistoryItems, eventCount: number): HistoryBranch; empty: HistoryBranch };
}
interface HistoryItems {
  length: number;
  get(index: number): HistoryItem;
  slice(from: number, to?: number): HistoryItems;
  map(change: (item: HistoryItem) => HistoryItem): HistoryItem[];
  append(items: HistoryItems | HistoryItem[]): HistoryItems;
}
interface HistoryItem {
  map: StepMap;
  /** Changes that can't be undone have only a map. */
  step?: unknown;
  /** Only the first item of each undo step has a selection. */
  selection?: unknown;
  constructor: new (map: StepMap) => HistoryItem;
}
const foreignText = new PluginKey('foreignText');

/** Marks what this change inserts as the text of another user. It can't be undone here. */
export function markAsForeign(change: Transaction): void {
  change.setMeta('addToHistory', false).setMeta(foreignText, true);
}

/** The editors in which a change is running that undo must skip. */
const skipping = new WeakSet<object>();

/**
 * Makes a change that undo skips, for example for an image that has arrived after the user's last edit. Undo doesn't skip a
 * change that also replaces text, which would otherwise be lost.
 */
export function changeWithoutUndo(editor: PageEditorCore, change: () => void): void {
  skipping.add(editor);
  try {
    change();
  } finally {
    skipping.delete(editor);
  }
}

export function isForeign(change: Transaction): boolean {
  return change.getMeta(foreignText) === true;
}

export const keepForeignText = createExtension(({ editor }) => ({
  key: 'keepForeignText',
  prosemirrorPlugins: [foreignTextPlugin(editor)],
}));

function foreignTextPlugin(editor: object): Plugin {
  return new Plugin({
    key: foreignText,
    // The editor creates some transactions itself, so this is the only place where all of them can be marked.
    filterTransaction(change) {
      if (skipping.has(editor) && change.docChanged && !removesContent(change)) markAsForeign(change);
      return true;
    },
    appendTransaction(transactions, _before, after) {
      const history: HistoryState | undefined = historyOf(after);
      if (!history || !transactions.some((each) => each.docChanged && isForeign(each))) return null;
      const ranges = foreignRanges(transactions);
      const done = withoutHarmfulSteps(history.done, after.doc, ranges);
      const undone = withoutHarmfulSteps(history.undone, after.doc, ranges);
      return after.tr.setMeta(HISTORY, { redo: false, historyState: { ...history, done, undone, prevTime: 0 } });
    },
  });
}

/** Removes the steps that would change one of the ranges. The user can still undo older ones. */
function withoutHarmfulSteps(branch: HistoryBranch, doc: Node, ranges: readonly Range[]): HistoryBranch {
  let state = EditorState.create({ doc });
  let left = ranges;
  let harmless = branch;
  let older = branch;
  for (let count = 0; older.eventCount > 0; ) {
    const step = older.popEvent(state, false);
    if (!step) break;
    const { mapping, docChanged } = step.transform;
    const kept = left.flatMap((range) => keptRange(range, mapping) ?? []);
    // If a colleague has deleted the old place of a moved block, undo would only remove the block from the new one.
    const isIncomplete = step.transform.steps.length < countLatestChanges(older) && removesContent(step.transform);
    // Without a newer step, an older one may have no effect anymore.
    if (kept.length < left.length || !docChanged || isIncomplete) {
      harmless = withoutStep(harmless, count);
      older = withoutStep(older, 0);
    } else {
      left = kept;
      state = state.apply(step.transform);
      older = step.remaining;
      count += 1;
    }
  }
  return harmless;
}

/** Returns how many changes belong to the latest undo step. */
function countLatestChanges({ items }: HistoryBranch): number {
  let count = 0;
  for (let index = items.length - 1; index >= 0; index -= 1) {
    const { step, selection } = items.get(index);
    if (step) count += 1;
    if (selection) break;
  }
  return count;
}

/** Removes the step that has this number of newer ones. Its maps stay, because the positions of older steps need them. */
function withoutStep({ items, eventCount, constructor: Branch }: HistoryBranch, newer: number): HistoryBranch {
  let start = items.length;
  let end = start;
  for (let count = 0; count <= newer; count += 1) {
    end = start;
    do start -= 1;
    while (!items.get(start).selection);
  }
  const maps = items.slice(start, end).map((item) => (item.step ? new item.constructor(item.map) : item));
  return new Branch(items.slice(0, start).append(maps).append(items.slice(end)), eventCount - 1);
}

/** Returns null if the change would remove, replace or split something in the range. */
function keptRange({ from, to }: Range, mapping: Mappable): Range | null {
  const [start, end] = [mapping.mapResult(from, 1), mapping.mapResult(to, -1)];
  if (start.deletedAfter || end.deletedBefore || end.pos - start.pos !== to - from) return null;
  return { from: start.pos, to: end.pos };
}

/** Returns whether the user has changed more than the text of one paragraph, without undo and redo. */
export function isOwnBlockEdit(transactions: readonly Transaction[], before: EditorState, after: EditorState): boolean {
  return transactions.some(isNewEdit) && !transactions.some(isForeign) && !isTextEdit(before.doc, after.doc);
}

/** Returns false for an undo or redo, and for what other extensions add to it. */
function isNewEdit(change: Transaction): boolean {
  const first: Transaction = change.getMeta('appendedTransaction') ?? change;
  return change.docChanged && !first.getMeta(HISTORY);
}

function historyOf(state: EditorState): HistoryState {
  return (state as unknown as Record<typeof HISTORY, HistoryState>)[HISTORY];
}

/** Returns how many steps can be undone and redone. The editor has no history before it is mounted. */
export function countSteps(state: EditorState): { undo: number; redo: number } {
  const history: HistoryState | undefined = historyOf(state);
  return { undo: history?.done.eventCount ?? 0, redo: history?.undone.eventCount ?? 0 };
}

/** Removes all undo and redo steps. */
export function clearHistory(editor: PageEditorCore): void {
  const history = historyOf(editor.prosemirrorState);
  const { empty } = history.done.constructor;
  const historyState = { ...history, done: empty, undone: empty };
  editor.transact((change) => change.setMeta(HISTORY, { redo: false, historyState }));
}

function rangeAfter({ from, to }: Range, mapping: Mappable): Range | null {
  const range = { from: mapping.map(from, 1), to: mapping.map(to, -1) };
  return range.from < range.to ? range : null;
}

/**
 * Returns what colleagues have inserted, with the start of the text or block around it, and the blocks whose type or
 * attributes they have changed.
 */
function foreignRanges(transactions: readonly Transaction[]): Range[] {
  let ranges: Range[] = [];
  for (const change of transactions) {
    for (const [index, step] of change.steps.entries()) {
      const doc = change.docs[index + 1] ?? change.doc;
      const map = step.getMap();
      ranges = ranges.flatMap((range) => rangeAfter(range, map) ?? []);
      if (!isForeign(change)) continue;
      if (step instanceof AttrStep) ranges.push({ from: step.pos, to: step.pos + 1 });
      map.forEach((_start, _end, from, to) => {
        if (from === to) return;
        const around = doc.resolve(from);
        ranges.push({ from, to }, { from: around.before(), to: around.start() });
      });
    }
  }
  return ranges;
}

function removesContent({ mapping, docs }: Transaction): boolean {
  let hasRemoved = false;
  for (const [index, map] of mapping.maps.entries()) {
    const doc = docs[index];
    map.forEach((from, to) => {
      if (doc && hasContent(doc, { from, to })) hasRemoved = true;
    });
  }
  return hasRemoved;
}

function hasContent(doc: Node, { from, to }: Range): boolean {
  return doc.textBetween(from, to, null, ' ') !== '';
}
