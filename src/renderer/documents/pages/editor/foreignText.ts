/**
 * Undo and redo must only revert the user's own edits. But when the user undoes new paragraphs, for example, the editor
 * would also remove what somebody else has written between them. This extension restores those words.
 */
import { createExtension } from '@blocknote/core';
import type { Node, Slice } from 'prosemirror-model';
import { type EditorState, Plugin, PluginKey, type Transaction } from 'prosemirror-state';
import { type Mappable, Mapping, type StepMap } from 'prosemirror-transform';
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
}
interface HistoryBranch {
  eventCount: number;
  addMaps(maps: readonly StepMap[]): HistoryBranch;
  constructor: { empty: HistoryBranch };
}
const foreignText = new PluginKey<readonly Range[]>('foreignText');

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

/** The editor state before an undo that would have removed words of others, and the number of redo steps after it. */
interface Restored {
  state: EditorState;
  redoSteps: number;
}

export const keepForeignText = createExtension(({ editor }) => ({
  key: 'keepForeignText',
  prosemirrorPlugins: [foreignTextPlugin(editor)],
}));

function foreignTextPlugin(editor: object): Plugin<readonly Range[]> {
  let restored: Restored[] = [];
  return new Plugin<readonly Range[]>({
    key: foreignText,
    state: { init: () => [], apply: followRanges },
    // The editor creates some transactions itself, so this is the only place where all of them can be marked.
    filterTransaction(change) {
      if (skipping.has(editor) && change.docChanged && !removesContent(change)) markAsForeign(change);
      return true;
    },
    appendTransaction(transactions, before, after) {
      const move: { redo: boolean } | undefined = transactions
        .find((each) => each.docChanged && each.getMeta(HISTORY))
        ?.getMeta(HISTORY);
      if (!move) {
        if (restored.length === 0 || !transactions.some(isNewEdit)) return null;
        // The redo steps contain words of others that may have changed since.
        restored = [];
        const history = historyOf(after);
        const historyState = { ...history, undone: history.undone.constructor.empty };
        return after.tr.setMeta(HISTORY, { redo: false, historyState });
      }
      if (move.redo && restored.at(-1)?.redoSteps === historyOf(before).undone.eventCount) {
        return returnTo((restored.pop() as Restored).state, after);
      }
      const change = restoreForeignText(transactions, before, after);
      if (!change.docChanged) return null;
      if (!move.redo) restored.push({ state: before, redoSteps: historyOf(after).undone.eventCount });
      return change.setMeta(HISTORY, { redo: move.redo, historyState: historyAfter(change, after, move) });
    },
  });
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

/**
 * Replaces the result of a redo with the editor state before the undo. The redo step contains the restored words, too, so
 * it would insert them a second time.
 */
function returnTo(state: EditorState, { tr: change }: EditorState): Transaction {
  change.replaceWith(0, change.doc.content.size, state.doc.content);
  return change
    .setSelection(state.selection.getBookmark().resolve(change.doc))
    .setMeta(foreignText, foreignText.getState(state))
    .setMeta(HISTORY, { redo: true, historyState: historyOf(state) });
}

/** Keeps the older steps. A redo that was just done can't be undone, because it would insert the restored words again. */
function historyAfter({ mapping }: Transaction, after: EditorState, { redo }: { redo: boolean }): HistoryState {
  const { done, undone, ...history } = historyOf(after);
  return {
    ...history,
    done: redo ? done.constructor.empty : done.addMaps(mapping.maps),
    undone: undone.addMaps(mapping.maps),
  };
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

function followRanges(change: Transaction, ranges: readonly Range[]): readonly Range[] {
  const known = change.getMeta(foreignText);
  if (Array.isArray(known)) return known;
  if (!change.docChanged) return ranges;
  const kept = ranges.flatMap((range) => rangeAfter(range, change.mapping) ?? []);
  const inserted = insertedRanges(change);
  if (isForeign(change)) return joinRanges([...kept, ...inserted]);
  // What the user writes within the text of somebody else can be undone.
  return inserted.reduce(withoutRange, kept);
}

function restoreForeignText(
  transactions: readonly Transaction[],
  before: EditorState,
  after: EditorState,
): Transaction {
  const mapping = new Mapping(transactions.flatMap((transaction) => transaction.mapping.maps));
  const change = after.tr;
  // From the end, so that texts that return to the same place keep their order.
  for (const { from, to } of foreignText.getState(before)?.toReversed() ?? []) {
    const left = rangeAfter({ from, to }, mapping);
    if (left && left.to - left.from >= to - from) continue;
    const lost = before.doc.slice(from, to);
    const place = left ?? { from: mapping.map(from), to: mapping.map(from) };
    const [start, end] = [change.mapping.map(place.from, -1), change.mapping.map(place.to, -1)];
    if (!left && isBlocks(lost)) change.insert(endOfBlock(change.doc, start), lost.content);
    else change.replaceRange(start, end, lost);
  }
  return change.setMeta(foreignText, true);
}

function isBlocks({ content, openStart, openEnd }: Slice): boolean {
  return openStart === 0 && openEnd === 0 && content.firstChild?.type.name === 'blockContainer';
}

/**
 * Returns the next position between two blocks. Inserting blocks within an own line would split or replace it, and the
 * user could no longer undo it.
 */
function endOfBlock(doc: Node, position: number): number {
  const place = doc.resolve(position);
  let { depth } = place;
  while (depth > 0 && place.node(depth).type.name !== 'blockGroup') depth -= 1;
  return depth === place.depth ? position : place.after(depth + 1);
}

function rangeAfter({ from, to }: Range, mapping: Mappable): Range | null {
  const range = { from: mapping.map(from, 1), to: mapping.map(to, -1) };
  return range.from < range.to ? range : null;
}

/** Returns where the change has inserted texts, images or other content, not only formats. */
function insertedRanges({ mapping, doc }: Transaction): Range[] {
  const ranges: Range[] = [];
  for (const [index, map] of mapping.maps.entries()) {
    const later = mapping.slice(index + 1);
    map.forEach((_start, _end, from, to) => {
      const range = rangeAfter({ from, to }, later);
      if (range && hasContent(doc, range)) ranges.push(range);
    });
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

function joinRanges(ranges: Range[]): Range[] {
  const joined: Range[] = [];
  for (const range of ranges.toSorted((one, other) => one.from - other.from)) {
    const last = joined.at(-1);
    if (last && range.from <= last.to) last.to = Math.max(last.to, range.to);
    else joined.push({ ...range });
  }
  return joined;
}

function withoutRange(ranges: readonly Range[], { from, to }: Range): Range[] {
  return ranges.flatMap((range) =>
    [
      { from: range.from, to: Math.min(range.to, from) },
      { from: Math.max(range.from, to), to: range.to },
    ].filter((part) => part.from < part.to),
  );
}

function hasContent(doc: Node, { from, to }: Range): boolean {
  return doc.textBetween(from, to, null, ' ') !== '';
}
