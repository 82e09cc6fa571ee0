/** Finds the block that a command or a handle changes. */
import { getNodeById } from '@blocknote/core';
import type { Node, ResolvedPos } from 'prosemirror-model';
import { Selection } from 'prosemirror-state';
import { continueAt, isBetweenBlocks } from './cursorBetweenBlocks.ts';
import type { PageEditorCore } from './pageSchema.tsx';

/** Returns the outer block with this id, otherwise the one with the cursor, otherwise the last one. */
export function findCurrentBlock(editor: PageEditorCore, blockId: string | null) {
  return editor.document.find(({ id }) => id === blockId) ?? blockAtCursor(editor) ?? editor.document.at(-1);
}

function blockAtCursor(editor: PageEditorCore) {
  try {
    return editor.getTextCursorPosition().block;
  } catch {
    return undefined; // The selection is not in a block, for example while the whole page is replaced.
  }
}

/** Returns the id of the innermost block that contains the position. */
export function blockIdAt(place: ResolvedPos): string | null {
  for (let depth = place.depth; depth > 0; depth -= 1) {
    const { id } = place.node(depth).attrs;
    if (typeof id === 'string') return id;
  }
  return null;
}

/** A place above or below a block. */
export interface PlaceBesideBlock {
  /** Null for the end of the page. */
  blockId: string | null;
  isAbove: boolean;
}

/** Returns where to insert images for a selection. They belong below selected blocks. */
export function placeForImages({ $from, $to }: Pick<Selection, '$from' | '$to'>): PlaceBesideBlock {
  if (!isBetweenBlocks($to)) return { blockId: blockIdAt($from), isAbove: isBeforeText($from) };
  const { nodeAfter, nodeBefore } = $to;
  const isAbove = nodeAfter !== null && $from.pos === $to.pos;
  return { blockId: (isAbove ? nodeAfter : nodeBefore)?.attrs.id ?? null, isAbove };
}

/** Returns whether blocks that are inserted at this place belong above its line, for example a letterhead. */
export function isBeforeText({ parent, parentOffset }: ResolvedPos): boolean {
  // The text of a table cell is not a block of its own.
  const isLine = parent.isTextblock && parent.type.isInGroup('blockContent');
  return isLine && parentOffset === 0 && parent.content.size > 0;
}

/**
 * Returns whether images that are pasted while this node is selected belong below it, or beside it in a row of images. They
 * only replace text.
 */
export function isKeptByImages(selected: Node | null): boolean {
  // After a copy, the editor selects the whole block instead of its content.
  const content = selected?.type.name === 'blockContainer' ? selected.firstChild : selected;
  return content?.type.isInGroup('blockContent') === true && !content.isTextblock;
}

export type PageBlockInEditor = NonNullable<ReturnType<PageEditorCore['getBlock']>>;

/** Returns the block directly above, which can be indented further, or undefined if the block is the first of its list. */
export function findBlockAbove(editor: PageEditorCore, block: { id: string }): PageBlockInEditor | undefined {
  const above = editor.getPrevBlock(block);
  return above && findLowestBlock(above);
}

/** Returns the last block that is indented below this one, or the block itself. */
export function findLowestBlock(block: PageBlockInEditor): PageBlockInEditor {
  const last = block.children.at(-1);
  return last ? findLowestBlock(last) : block;
}

/** Returns the block directly below: the first indented one, otherwise the next one, which can be indented less. */
export function findBlockBelow(editor: PageEditorCore, block: PageBlockInEditor): PageBlockInEditor | undefined {
  if (block.children[0]) return block.children[0];
  for (let outer: PageBlockInEditor | undefined = block; outer; outer = editor.getParentBlock(outer)) {
    const next = editor.getNextBlock(outer);
    if (next) return next;
  }
  return undefined;
}

export function isEmptyParagraph(block: PageBlockInEditor | undefined): block is PageBlockInEditor {
  return block?.type === 'paragraph' && block.content.length === 0 && block.children.length === 0;
}

/**
 * Returns the block above or below which a new line belongs: for an image in a row of images the whole row, otherwise the block
 * itself. In the row, the line would become a column.
 */
export function blockBesideNewLine(editor: PageEditorCore, block: PageBlockInEditor): PageBlockInEditor {
  const parent = editor.getParentBlock(block);
  return parent?.type === 'imageRow' ? parent : block;
}

/** Returns the empty line below the block. If there is none, adds it. */
export function emptyLineBelow(editor: PageEditorCore, block: PageBlockInEditor): PageBlockInEditor | undefined {
  const above = blockBesideNewLine(editor, block);
  const next = editor.getNextBlock(above);
  return isEmptyParagraph(next) ? next : editor.insertBlocks([{ type: 'paragraph' }], above, 'after')[0];
}

/** Moves the cursor below the block, so that the user can write on there. */
export function moveCursorBelow(editor: PageEditorCore, block: PageBlockInEditor): void {
  editor.transact((change) => {
    const placed = getNodeById(blockBesideNewLine(editor, block).id, change.doc);
    if (placed) continueAt(change, placed.posBeforeNode + placed.node.nodeSize);
  });
}

/**
 * Moves the cursor to the block whose handle is used, so that the ribbon applies to that block. A selection that
 * contains the block is kept, because the menu of the handle deletes all selected blocks. Returns false if the block
 * does not exist.
 */
export function selectBlockForHandle(editor: PageEditorCore, blockElement: Element | null): boolean {
  const view = editor.prosemirrorView;
  if (!view || !blockElement || !view.dom.contains(blockElement)) return false;
  const { doc, selection } = view.state;
  const $start = doc.resolve(view.posAtDOM(blockElement, 0));
  const id = blockElement.getAttribute('data-id');
  for (let depth = $start.depth; depth > 0; depth -= 1) {
    if ($start.node(depth).attrs.id !== id) continue;
    const isIncluded = selection.from < $start.after(depth) && selection.to > $start.before(depth);
    if (!isIncluded) view.dispatch(view.state.tr.setSelection(Selection.near(doc.resolve($start.start(depth)))));
    return true;
  }
  return false;
}
