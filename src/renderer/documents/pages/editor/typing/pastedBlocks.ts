/** Places pasted tables, images and other blocks without text, and the cursor after them. */
import { createExtension } from '@blocknote/core';
import { Fragment, type Node, Slice } from 'prosemirror-model';
import { type EditorState, NodeSelection, Plugin, Selection, TextSelection, type Transaction } from 'prosemirror-state';
import { CellSelection, isInTable } from 'prosemirror-tables';
import { isInClosedTitle } from '../closedToggles.ts';
import { isBeforeText, isKeptByImages } from '../currentBlock.ts';
import { addLine, continueAt, placeBelow, placeBetweenBlocks } from '../cursorBetweenBlocks.ts';
import type { PageEditorCore } from '../pageSchema.tsx';
import { endOfCell } from './keepCursor.ts';

/** The editor would indent a table that is pasted at the end of a line, and everything that was copied with it. */
export const pasteBelowText = createExtension(() => ({
  key: 'pasteBelowText',
  prosemirrorPlugins: [
    new Plugin({
      props: {
        transformPasted: withoutEmptyParents,
        handlePaste(view, _event, slice) {
          const place = placeBetweenBlocks(view.state.selection);
          if (place && imagesIn(slice).length === 0) view.dispatch(addLine(view.state.tr, place));
          const change =
            insertBelowImages(view.state, slice) ??
            insertImages(view.state, slice) ??
            insertAboveLine(view.state, slice) ??
            insertBelowText(view.state, slice) ??
            (isInClosedTitle(view, view.state.selection.$from) ? insertInTitle(view.state, slice) : null);
          if (change) view.dispatch(change.scrollIntoView().setMeta('paste', true).setMeta('uiEvent', 'paste'));
          return change !== null;
        },
      },
    }),
  ],
}));

/**
 * If the selection begins in an indented line, the editor also copies the line above it, but without its text. A line like
 * this can't be inserted.
 */
function withoutEmptyParents(slice: Slice): Slice {
  const group = slice.content.firstChild;
  const parent = group?.firstChild;
  const indented = parent?.firstChild;
  if (!group || !parent || indented?.type.name !== 'blockGroup') return slice;
  const blocks = indented.content.append(group.content.cut(parent.nodeSize));
  const content = slice.content.replaceChild(0, group.copy(blocks));
  const openEnd = group.childCount === 1 ? slice.openEnd - 2 : slice.openEnd;
  return withoutEmptyParents(new Slice(content, slice.openStart - 2, openEnd));
}

/** Depending on where the blocks were copied, the clipboard contains them, their group or only their content. */
function blocksOf(nodes: readonly Node[]): Node[] {
  return nodes.flatMap((node) => {
    if (node.type.name === 'blockGroup') return blocksOf(node.children);
    const isContent = node.type.isInGroup('blockContent');
    return isContent ? (node.type.schema.nodes.blockContainer?.create(null, node) ?? []) : node;
  });
}

/**
 * Inserts whole lines above the line with the cursor. Their selection ended at the start of the next line, so they end with an
 * empty one. The editor would move the text at the cursor into it, and change the types of both lines. Returns null if the
 * cursor is not at the start of a line, or if other content was copied.
 */
function insertAboveLine(state: EditorState, slice: Slice): Transaction | null {
  const blocks = blocksOf(slice.content.content);
  let last = blocks.at(-1);
  while (last?.lastChild?.isBlock) last = last.lastChild;
  const endsWithEmptyLine = last?.isTextblock && last.type.isInGroup('blockContent') && last.content.size === 0;
  if (!endsWithEmptyLine || slice.openEnd === 0 || isInTable(state)) return null;
  const change = state.tr.deleteSelection();
  const { $from } = change.selection;
  if (!$from.parent.isTextblock || $from.parentOffset > 0 || $from.node(-1).type.name !== 'blockContainer') return null;
  const start = $from.before(-1);
  change.insert(start, blocks);
  const { $from: $last } = Selection.near(change.doc.resolve(start + Fragment.from(blocks).size), -1);
  const depth = $last.node(-2).childCount === 1 ? -2 : -1;
  return change.delete($last.before(depth), $last.after(depth));
}

/**
 * Inserts text below a row of images if one of them is selected. In the row, each line would become a column. Returns null
 * elsewhere, and for images.
 */
function insertBelowImages(state: EditorState, slice: Slice): Transaction | null {
  const { $to } = state.selection;
  const blocks = blocksOf(slice.content.content);
  const isText = blocks.some(({ firstChild }) => firstChild?.type.name !== 'image');
  if ($to.node(-1)?.type.name !== 'imageRow' || !isText || !blocks.every(({ type }) => type.isInGroup('bnBlock')))
    return null;
  return continueBelow(state.tr.insert($to.after(-1), blocks), $to.after(-1), blocks);
}

/**
 * Inserts images at a cursor between two blocks, or below a selected estimate or card, like image files. The editor would
 * replace the whole block. Returns null elsewhere, and for other content.
 */
function insertImages({ selection, tr: change }: EditorState, slice: Slice): Transaction | null {
  const copied = imagesIn(slice);
  const isKept = selection instanceof NodeSelection && isKeptByImages(selection.node);
  const $place = isKept ? placeBelow(selection) : placeBetweenBlocks(selection);
  if (!$place || copied.length === 0) return null;
  const isInRow = $place.parent.type.name === 'imageRow';
  const images = isInRow
    ? copied.flatMap((block) => (block.type.name === 'imageRow' ? block.children : block))
    : copied;
  return continueBelow(change.insert($place.pos, images), $place.pos, images);
}

/** Moves the cursor to the end of the inserted text, or below inserted images and tables. */
function continueBelow(change: Transaction, start: number, blocks: readonly Node[]): Transaction {
  const end = start + Fragment.from(blocks).size;
  const isText = blocks.at(-1)?.firstChild?.isTextblock;
  return isText ? change.setSelection(Selection.near(change.doc.resolve(end), -1)) : continueAt(change, end);
}

/**
 * Returns the blocks if all of them are images, otherwise nothing. Images are often selected together with the ends of the
 * lines around them.
 */
function imagesIn(slice: Slice): Node[] {
  const blocks = blocksOf(slice.content.content).filter((block) => typesIn(block).length > 0);
  return blocks.flatMap(typesIn).every((type) => type === 'image') ? blocks : [];
}

/** Returns the types of the blocks in this one, without empty lines. */
function typesIn(block: Node): string[] {
  const types: string[] = [];
  block.descendants(({ type, isTextblock, content }) => {
    if (type.isInGroup('blockContent') && !(isTextblock && content.size === 0)) types.push(type.name);
  });
  return types;
}

/** Returns null if the editor can insert the blocks itself, because they begin with text or belong into a cell. */
function insertBelowText(state: EditorState, slice: Slice): Transaction | null {
  const blocks = blocksOf(slice.content.content);
  const first = blocks[0]?.firstChild;
  const isJoined = !first || (first.isTextblock && slice.openStart > 0);
  if (isJoined || !blocks.every(({ type }) => type.isInGroup('bnBlock'))) return null;
  if (isInTable(state) || !(state.selection instanceof TextSelection)) return null;
  const change = state.tr.deleteSelection();
  const { $from } = change.selection;
  const line = $from.node(-1);
  if (line.type.name !== 'blockContainer') return null;
  const isEmpty = line.childCount === 1 && $from.parent.content.size === 0;
  const isAbove = isBeforeText($from);
  const start = isEmpty || isAbove ? $from.before(-1) : $from.after(-1);
  change.replaceWith(start, isAbove ? start : $from.after(-1), blocks);
  return continueBelow(change, start, blocks);
}

/**
 * Keeps the hidden lines of a closed toggle list with its title, as Enter does. The editor would move them below the last
 * pasted line. Returns null if only one line was copied, or if the text of the title moves down.
 */
function insertInTitle(state: EditorState, slice: Slice): Transaction | null {
  const { $from, $to } = state.selection;
  const hidden = $from.node(-1).lastChild;
  const movesDown = $from.parentOffset === 0 && $to.nodeAfter !== null;
  if (!hidden || !$from.sameParent($to) || movesDown || blocksOf(slice.content.content).length < 2) return null;
  const change = state.tr.delete($from.after(), $from.after() + hidden.nodeSize).replaceSelection(slice);
  const start = $from.before(-1);
  const end = start + (change.doc.nodeAt(start)?.nodeSize ?? 0) - 1;
  // The first pasted line can have indented lines, too.
  const hasLines = change.doc.nodeAt(start)?.childCount === 2;
  return change.insert(hasLines ? end - 1 : end, hasLines ? hidden.content : hidden);
}

/**
 * Cells that were pasted into a table stay selected in the editor, and the next letter would delete all their texts, so the
 * cursor is set behind them.
 */
export function leavePastedCells<Result>(editor: PageEditorCore, paste: () => Result): Result {
  const result = paste();
  const { selection } = editor.prosemirrorState;
  if (selection instanceof CellSelection) editor.transact((change) => change.setSelection(endOfCell(selection)));
  return result;
}
