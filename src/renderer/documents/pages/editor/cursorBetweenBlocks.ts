/**
 * Keeps the cursor between blocks after an edit. The editor would select the next photo or estimate there, or move into the
 * next table, and the next paste or Backspace would replace what the user has never selected. In a line that was dragged or
 * restored, the cursor is at the end of the text.
 */
import { createExtension } from '@blocknote/core';
import type { Node, ResolvedPos } from 'prosemirror-model';
import { type EditorState, NodeSelection, Plugin, Selection, TextSelection, type Transaction } from 'prosemirror-state';
import { isForeign } from './showBlocks.ts';

export const cursorBetweenBlocks = createExtension(() => ({
  key: 'cursorBetweenBlocks',
  prosemirrorPlugins: [
    new Plugin({
      appendTransaction(changes, before, { selection, doc, tr }) {
        if (!changes.some(({ docChanged }) => docChanged)) return null;
        const last = lastSelectedBlock(selection);
        const isSeveral = last !== null && !(selection instanceof NodeSelection);
        if (isSeveral && last.attrs.id === lastSelectedBlock(before.selection)?.attrs.id) return null;
        const endOfLine = endOfSelectedLine(selection);
        if (endOfLine) return tr.setSelection(endOfLine);
        // Undo selects a dragged block in the same way as several blocks.
        if (isSeveral) return continueAt(tr, selection.to);
        const cursor = changes.reduce((position, { mapping }) => mapping.map(position), before.selection.from);
        const place = placeAfterEdit(changes, before, { selection, doc }, doc.resolve(cursor));
        if (place === null) return null;
        // A line that is added here would be missing on the computer of the colleague.
        return changes.some(isForeign) ? tr.setSelection(cursorAt(doc.resolve(place))) : continueAt(tr, place);
      },
      props: {
        // When the window gets the focus again, the browser reports the place of the cursor, and the editor would look for text.
        createSelectionBetween({ state: { selection } }, $anchor, $head) {
          const isSame = $anchor.pos === $head.pos && selection.from === $head.pos;
          return isSame && placeBetweenBlocks(selection) ? selection : null;
        },
      },
    }),
  ],
}));

/**
 * Returns where the cursor belongs, or null if the editor has already placed it well. `$cursor` is the former place of the cursor,
 * or where the selected block was deleted.
 */
function placeAfterEdit(
  changes: readonly Transaction[],
  before: EditorState,
  { selection, doc }: Pick<EditorState, 'selection' | 'doc'>,
  $cursor: ResolvedPos,
): number | null {
  const former = blockWithoutText(before.selection)?.node;
  const block = blockWithoutText(selection);
  // The editor would leave the row if its last image was cut.
  if (!block) return former && isLastInRow($cursor) && !hasBlock(doc, former) ? $cursor.pos : null;
  const isTable = block.node.firstChild?.type.name === 'table';
  const isPasted = changes.some((change) => change.getMeta('paste'));
  // A pasted copy of the selected photo has its id.
  if (former?.attrs.id === block.node.attrs.id && (isTable || !isPasted)) return null;
  const end = block.start + block.node.nodeSize;
  // Nodes that an edit doesn't change stay the same objects.
  if (hasBlock(before.doc, block.node)) {
    if (isBetweenBlocks($cursor)) return $cursor.pos;
    return $cursor.pos < end ? block.start : end;
  }
  // A new table is filled in at once. Undo selects all of a table that it restores.
  return isTable && !isPasted && !(selection instanceof NodeSelection) ? null : end;
}

/** Returns the last block if whole blocks are selected. */
const lastSelectedBlock = ({ $to, empty }: Selection) => (!empty && isBetweenBlocks($to) ? $to.nodeBefore : null);

/** Returns the cursor at the end of the last selected line, or null if the selection doesn't end with a whole line. */
export function endOfSelectedLine(selection: Selection): Selection | null {
  const block = lastSelectedBlock(selection);
  if (!block?.firstChild?.isTextblock) return null;
  return TextSelection.create(selection.$to.doc, selection.to - block.nodeSize + block.firstChild.nodeSize);
}

const isLastInRow = ({ parent, nodeAfter }: ResolvedPos) => parent.type.name === 'imageRow' && !nodeAfter;

/** Returns the selected photo, estimate or other block without text, or the table with the cursor. */
function blockWithoutText(selection: Selection): { node: Node; start: number } | null {
  const { $from } = selection;
  if (placeBetweenBlocks(selection)) return null;
  if (selection instanceof NodeSelection && selection.node.type.isInGroup('bnBlock'))
    return { node: selection.node, start: $from.pos };
  for (let depth = $from.depth; depth > 0; depth -= 1) {
    const node = $from.node(depth);
    if (node.type.isInGroup('bnBlock')) return isText(node) ? null : { node, start: $from.before(depth) };
  }
  return null;
}

const isText = (block: Node | null) => block?.firstChild?.isTextblock === true;

function hasBlock(doc: Node, searched: Node): boolean {
  let isFound = false;
  doc.descendants((node) => {
    if (node === searched) isFound = true;
    return !isFound && !node.isTextblock;
  });
  return isFound;
}

/** Returns whether blocks can be inserted at this place without dividing another one. */
export const isBetweenBlocks = ({ parent }: ResolvedPos): boolean => parent.type.isInGroup('childContainer');

/** Returns the place of a cursor between blocks, or null if the cursor is in a text or if something is selected. */
export function placeBetweenBlocks({ $from, empty }: Selection): ResolvedPos | null {
  if (!empty || $from.parent.inlineContent || $from.depth === 0) return null;
  if (isBetweenBlocks($from)) return $from;
  // With the arrow keys, the editor moves the cursor into a block, but beside its content.
  return $from.doc.resolve($from.parentOffset === 0 ? $from.before() : $from.after());
}

/** Returns the place below a selected block. The editor selects either the block or its content. */
export const placeBelow = ({ $to }: NodeSelection): ResolvedPos =>
  isBetweenBlocks($to) ? $to : $to.doc.resolve($to.after());

/** Returns the cursor at a place between two blocks: in the text that begins there, otherwise between them. */
export function cursorAt({ doc, pos, nodeAfter }: ResolvedPos): Selection {
  return isText(nodeAfter) ? TextSelection.create(doc, pos + 2) : Selection.fromJSON(doc, { type: 'gapcursor', pos });
}

/** Moves the cursor to a place between two blocks. Adds a line at the end of the page or of a list. */
export function continueAt(change: Transaction, position: number): Transaction {
  const place = change.doc.resolve(position);
  const isAtEnd = !place.nodeAfter && place.parent.type.name !== 'imageRow';
  return isAtEnd ? addLine(change, place) : change.setSelection(cursorAt(place));
}

/** Adds an empty line at a place between two blocks, and moves the cursor there. In a row of images, it would be a column. */
export function addLine(change: Transaction, place: ResolvedPos): Transaction {
  const isInRow = place.parent.type.name === 'imageRow';
  const position = isInRow ? (place.nodeBefore ? place.after() : place.before()) : place.pos;
  const line = change.doc.type.schema.nodes.blockContainer?.createAndFill();
  if (!line) return change;
  change.insert(position, line);
  return change.setSelection(TextSelection.create(change.doc, position + 2));
}
