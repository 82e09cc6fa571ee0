/** Keeps the cursor in the text, so that typing always has an effect and every place can be reached with the keyboard. */
import { createExtension } from '@blocknote/core';
import { SuggestionMenu } from '@blocknote/core/extensions';
import { AllSelection, NodeSelection, Plugin, Selection, TextSelection, type Transaction } from 'prosemirror-state';
import { addRowAfter, CellSelection, cellAround, goToNextCell, nextCell, selectionCell } from 'prosemirror-tables';
import { Mapping } from 'prosemirror-transform';
import { closedToggles, openToggles, selectHiddenLines } from '../closedToggles.ts';
import {
  emptyLineBelow,
  findBlockAbove,
  findBlockBelow,
  findLowestBlock,
  moveCursorBelow,
  type PageBlockInEditor,
} from '../currentBlock.ts';
import { addLine, cursorAt, endOfSelectedLine, placeBetweenBlocks } from '../cursorBetweenBlocks.ts';
import { selectedCellRect } from '../layout/tableCommands.ts';
import type { PageEditorCore } from '../pageSchema.tsx';
import { isForeign } from '../showBlocks.ts';
import { hasSeveralBlocks } from './selectSeveralBlocks.ts';

export const keepCursor = createExtension(({ editor: anyEditor }) => {
  const editor = anyEditor as unknown as PageEditorCore;

  /** Leaves the table of the cursor. Returns false outside of tables. */
  function leaveTable(): boolean {
    if (!selectedCellRect(editor.prosemirrorState)) return false;
    moveCursorBelow(editor, editor.getTextCursorPosition().block);
    return true;
  }

  const moveToBlock = (direction: 1 | -1) => leavePlaceBetweenBlocks(editor, direction);
  // Both return false unless the whole page is selected.
  const moveToPageStart = () => leaveWholePage(editor, 'start');
  const moveToPageEnd = () => leaveWholePage(editor, 'end');

  return {
    key: 'keepCursor',
    keyboardShortcuts: {
      // The editor would give up the focus. It only needs the key to close the "/" menu.
      Escape: () => !editor.getExtension(SuggestionMenu)?.shown(),
      'Mod-Enter': leaveTable,
      Enter: () => leaveBlock(editor) || (isInLastRow(editor) ? leaveTable() : moveToCellBelow(editor)),
      ArrowLeft: () => moveToPageStart() || moveToBlock(-1) || collapseInCell(editor, 'from'),
      ArrowRight: () => moveToPageEnd() || moveToBlock(1) || collapseInCell(editor, 'to'),
      ArrowUp: () => moveToPageStart() || moveToBlock(-1),
      ArrowDown: () =>
        moveToPageEnd() ||
        moveToBlock(1) ||
        (isInLastRow(editor) && editor.prosemirrorView?.endOfTextblock('down') === true && leaveTable()),
      'Shift-ArrowUp': () => selectPastTable(editor, -1),
      'Shift-ArrowDown': () => selectPastTable(editor, 1),
      Home: moveToPageStart,
      End: moveToPageEnd,
      PageUp: moveToPageStart,
      PageDown: moveToPageEnd,
      'Mod-Home': moveToPageStart,
      'Mod-End': () => moveToPageEnd() || moveBelowLastBlock(editor),
      // On macOS, these are the usual keys for the start and end of a line or page.
      'Mod-ArrowLeft': moveToPageStart,
      'Mod-ArrowUp': moveToPageStart,
      'Mod-ArrowRight': moveToPageEnd,
      'Mod-ArrowDown': moveToPageEnd,
      Tab() {
        const area = selectedCellRect(editor.prosemirrorState);
        if (area?.bottom !== area?.map.height || area?.right !== area?.map.width) return false;
        return editor.exec(addRowAfter) && editor.exec(goToNextCell(1));
      },
      Backspace: () => selectBesideCursor(editor, -1) || keepBlockAbove(editor),
      Delete: () => selectBesideCursor(editor, 1) || keepBlockBelow(editor),
    },
    prosemirrorPlugins: [
      new Plugin({
        // After an edit with the menu of a row or column, or a merge, one cell stays selected.
        appendTransaction(changes, { selection: before }, { selection, tr }) {
          if (!isSingleCell(selection) || !changes.some(({ docChanged }) => docChanged)) return null;
          // If a colleague adds a row, the next letters must not go there.
          if (changes.some(isForeign)) return null;
          const added = positionOfAddedCell(changes);
          if (added !== null) return tr.setSelection(Selection.near(tr.doc.resolve(added)));
          return isSingleCell(before) ? null : tr.setSelection(endOfCell(selection));
        },
        props: {
          // A held key would first select the estimate or image beside the text, and then delete it.
          handleKeyDown: ({ state }, { key, repeat }) =>
            repeat && ['Backspace', 'Delete'].includes(key) && state.selection instanceof NodeSelection,
        },
      }),
    ],
    mount({ dom, signal }) {
      const onMouseDown = (event: MouseEvent) => {
        const isBeside = event.target instanceof Element && event.target !== dom && event.target.contains(dom);
        if (!isBeside || !editor.isEditable || event.button !== 0) return;
        if (event.clientY < dom.getBoundingClientRect().bottom) return;
        event.preventDefault();
        moveCursorToEnd(editor);
      };
      document.addEventListener('mousedown', onMouseDown, { signal });
      // The editor ignores letters while an image or estimate is selected. Input methods need the cursor in a text
      // before they begin, so move it before the editor sees the key.
      const onKeyDown = (event: KeyboardEvent) => {
        if (event.target !== dom) return;
        if (removesSelection(event)) selectHiddenLines(editor);
        // At a selected image within a line, Enter would add an indented line, or split the table.
        const isSplitting = event.key === 'Enter' && isInlineNode(editor.prosemirrorState.selection);
        if (!isTyping(event) && !isSplitting) return;
        if (event.key === 'Process') selectTextInstead(editor);
        leaveSelectedNode(editor);
      };
      dom.addEventListener('keydown', onKeyDown, { capture: true, signal });
      // The editor only removes a selection that ends in a text, but this one ends behind the hidden lines.
      const onCompositionStart = () => {
        const { from } = editor.prosemirrorState.selection;
        if (!selectHiddenLines(editor)) return;
        editor.transact((change) => {
          change.deleteSelection();
          change.setSelection(Selection.near(change.doc.resolve(from)));
        });
      };
      dom.addEventListener('compositionstart', onCompositionStart, { capture: true, signal });
      // Emoji pickers and dictation insert text without a key press. It would replace the selected image or estimate.
      const onInsertText = (event: InputEvent) => {
        const { selection } = editor.prosemirrorState;
        const isInText = selection.$from.parent.inlineContent && !(selection instanceof NodeSelection);
        if (event.target !== dom || isInText || event.inputType !== 'insertText' || !event.data) return;
        event.preventDefault();
        leaveSelectedNode(editor);
        // Moves the cursor behind the text. Otherwise, the next dictated words would replace it in selected cells.
        const text = event.data;
        editor.transact((change) => change.insertText(text));
      };
      dom.addEventListener('beforeinput', onInsertText, { signal });
      // Runs after the editor has ignored the key, because the line can't be indented any further.
      const onUnusedTab = (event: KeyboardEvent) => {
        if (event.key !== 'Tab' || event.defaultPrevented || event.target !== dom || !editor.isEditable) return;
        if (!event.shiftKey || !isAtStart(editor)) event.preventDefault();
      };
      dom.addEventListener('keydown', onUnusedTab, { signal });
    },
  };
});

export function isSingleCell(selection: Selection): selection is CellSelection {
  return selection instanceof CellSelection && selection.$anchorCell.pos === selection.$headCell.pos;
}

/** Returns the position of the first row or cell that was inserted into a table, or null. */
function positionOfAddedCell(changes: readonly Transaction[]): number | null {
  const maps = changes.flatMap(({ mapping }) => mapping.maps);
  const docs = changes.flatMap((change) => change.docs);
  for (const [index, map] of maps.entries()) {
    const added: number[] = [];
    map.forEach((start, end, newStart) => {
      const role = docs[index]?.resolve(start).parent.type.spec.tableRole;
      if (start === end && (role === 'table' || role === 'row')) added.push(newStart);
    });
    if (added[0] !== undefined) return new Mapping(maps.slice(index + 1)).map(added[0], -1);
  }
  return null;
}

/** The next letter would delete the texts of all selected cells, for example after a paste or a merge. */
export function endOfCell({ $headCell }: CellSelection): Selection {
  const { pos, nodeAfter, doc } = $headCell;
  return Selection.near(doc.resolve(pos + (nodeAfter?.nodeSize ?? 1) - 1), -1);
}

/** At the start of the page, Shift+Tab leads to the toolbar, so that users without a mouse can reach it. */
function isAtStart({ prosemirrorState: { selection, doc } }: PageEditorCore): boolean {
  return selection.empty && selection.from <= Selection.atStart(doc).from;
}

function isInlineNode(selection: Selection): boolean {
  return selection instanceof NodeSelection && selection.node.isInline;
}

function isTyping({ key, ctrlKey, metaKey, altKey }: KeyboardEvent): boolean {
  return !ctrlKey && !metaKey && !altKey && (key.length === 1 || key === 'Process');
}

/** An input method removes the selected text when it begins to write, because its first key may only switch the language. */
function removesSelection(event: KeyboardEvent): boolean {
  return ['Enter', 'Backspace', 'Delete'].includes(event.key) || (isTyping(event) && event.key !== 'Process');
}

/**
 * The editor only removes selected text before an input method writes. With the whole page selected, the browser would
 * overwrite the blocks. Nothing is deleted here, because the key may also switch the language.
 */
function selectTextInstead(editor: PageEditorCore): void {
  const { doc, selection } = editor.prosemirrorState;
  if (!(selection instanceof AllSelection) || !editor.isEditable) return;
  const first = Selection.findFrom(doc.resolve(0), 1, true);
  const last = Selection.findFrom(doc.resolve(doc.content.size), -1, true);
  if (!first || !last) return;
  editor.transact((change) => change.setSelection(TextSelection.create(change.doc, first.from, last.to)));
}

/**
 * Moves the cursor behind a selected image within a line, to the end of a selected line, or to an empty line below another
 * selected block.
 */
export function leaveSelectedNode(editor: PageEditorCore): void {
  const { selection } = editor.prosemirrorState;
  if (!editor.isEditable) return;
  // A line stays selected if the user cancels dragging it.
  const endOfLine = endOfSelectedLine(selection);
  if (endOfLine) {
    editor.transact((change) => change.setSelection(endOfLine));
    return;
  }
  const place = hasSeveralBlocks(selection) ? selection.$to : placeBetweenBlocks(selection);
  if (place) {
    editor.transact((change) => addLine(change, place));
    return;
  }
  if (!(selection instanceof NodeSelection)) return;
  if (isInlineNode(selection)) {
    editor.transact((change) => change.setSelection(TextSelection.create(change.doc, selection.to)));
    return;
  }
  const line = emptyLineBelow(editor, editor.getTextCursorPosition().block);
  if (line) editor.setTextCursorPosition(line, 'start');
}

/** Moves a cursor that is between two blocks to the photo, estimate or text beside it. */
function leavePlaceBetweenBlocks(
  editor: PageEditorCore,
  direction: 1 | -1,
  place = placeBetweenBlocks(editor.prosemirrorState.selection),
): boolean {
  const next = place && Selection.findFrom(place, direction);
  if (next) editor.transact((change) => change.setSelection(next).scrollIntoView());
  return place !== null;
}

/** Selects the block beside a cursor that is between two blocks, so that only the next Backspace or Delete removes it. */
function selectBesideCursor(
  editor: PageEditorCore,
  direction: 1 | -1,
  place = placeBetweenBlocks(editor.prosemirrorState.selection),
): boolean {
  const table = direction > 0 ? place?.nodeAfter : place?.nodeBefore;
  if (!place || table?.firstChild?.type.name !== 'table') return leavePlaceBetweenBlocks(editor, direction, place);
  const start = direction > 0 ? place.pos : place.pos - table.nodeSize;
  editor.transact((change) => change.setSelection(NodeSelection.create(change.doc, start)).scrollIntoView());
  return true;
}

/**
 * Enter at a selected block, or between two blocks, continues in a line of its own. The editor would add the line to a row of
 * images, as a column, and fail if a whole table is selected.
 */
function leaveBlock(editor: PageEditorCore): boolean {
  const { selection } = editor.prosemirrorState;
  const isBetween = hasSeveralBlocks(selection) || placeBetweenBlocks(selection);
  const isAtBlock = selection instanceof NodeSelection ? !isInlineNode(selection) : isBetween;
  if (isAtBlock) leaveSelectedNode(editor);
  return Boolean(isAtBlock);
}

/**
 * The editor would delete a whole estimate or image when the user presses Backspace once too often in the line below it.
 * It would move a line below a row of images into that row.
 */
function keepBlockAbove(editor: PageEditorCore): boolean {
  const { $from: place, empty } = editor.prosemirrorState.selection;
  // In a heading or list, Backspace first turns the line into a paragraph.
  if (!empty || place.parent.type.name !== 'paragraph' || place.parentOffset > 0) return false;
  const { block, prevBlock, nextBlock, parentBlock } = editor.getTextCursorPosition();
  const isEmptyLine = place.parent.content.size === 0 && block.children.length === 0;
  const above = findBlockAbove(editor, block);
  // If the last line below a photo, estimate or table was removed, `cursorBetweenBlocks` would add it again. Other lines in a list
  // first leave the list.
  const isLastLine = isEmptyLine && !nextBlock && (!parentBlock || prevBlock?.type === 'imageRow');
  if (isLastLine && above && !Array.isArray(above.content))
    return selectBesideCursor(editor, -1, place.doc.resolve(place.before(-1)));
  if (prevBlock?.type === 'imageRow') {
    if (isEmptyLine) editor.removeBlocks([block]);
    return true;
  }
  // The editor removes an empty line itself.
  return !isEmptyLine && selectBlockFirst(editor, above);
}

/**
 * The editor would delete a whole table, code block, estimate or image when Delete is pressed at the end of the line
 * above. It would move the first image out of a row of images.
 */
function keepBlockBelow(editor: PageEditorCore): boolean {
  const { $from: place, empty } = editor.prosemirrorState.selection;
  if (!empty || !place.parent.type.isInGroup('blockContent') || !place.parent.isTextblock || place.nodeAfter)
    return false;
  const { block } = editor.getTextCursorPosition();
  // Delete removes an empty line, see `emptyLines.ts`.
  if (place.parent.content.size === 0 && block.children.length === 0) return false;
  const below = findBlockBelow(editor, block);
  // Otherwise, a hidden line would move into the title of its closed list.
  openToggles(elementOf(editor, below));
  // The content of these blocks can't be added to a line.
  return KEPT_BLOCKS.includes(below?.type ?? '') || selectBlockFirst(editor, below);
}

const KEPT_BLOCKS: readonly string[] = ['table', 'codeBlock', 'imageRow'];

/** Selects a block without text, such as an estimate or image, so that only the next Backspace or Delete removes it. */
function selectBlockFirst(editor: PageEditorCore, block: PageBlockInEditor | undefined): boolean {
  if (!block || block.content !== undefined) return false;
  editor.setTextCursorPosition(block);
  return true;
}

/**
 * The browser can't move the cursor out of the selection if the page starts or ends with an image or estimate. The next
 * letter would then replace the whole page.
 */
function leaveWholePage(editor: PageEditorCore, end: 'start' | 'end'): boolean {
  const { doc, selection } = editor.prosemirrorState;
  if (!(selection instanceof AllSelection)) return false;
  const start = Selection.findFrom(doc.resolve(0), 1, true) ?? cursorAt(doc.resolve(1));
  if (end === 'end') moveCursorToEnd(editor);
  else editor.transact((change) => change.setSelection(start).scrollIntoView());
  return true;
}

/** Tab selects the text of a cell. An arrow key would then skip to the next cell, instead of to an end of the text. */
function collapseInCell(editor: PageEditorCore, end: 'from' | 'to'): boolean {
  const { selection } = editor.prosemirrorState;
  if (!(selection instanceof TextSelection) || selection.empty || !selectedCellRect(editor.prosemirrorState))
    return false;
  editor.transact((change) => change.setSelection(TextSelection.create(change.doc, selection[end])));
  return true;
}

/**
 * Extends the selection over a whole table at once. The editor would reduce it to cells, and forget where it began. Returns
 * false if the selection began in the table, or if it does not reach one.
 */
function selectPastTable(editor: PageEditorCore, direction: 1 | -1): boolean {
  const { prosemirrorState: state, prosemirrorView: view } = editor;
  const { doc, selection } = state;
  if (!(selection instanceof TextSelection)) return false;
  const { $anchor, $head } = selection;
  const isForward = direction > 0;
  let cell = cellAround($head);
  if (!cell) {
    const edge = doc.resolve(isForward ? $head.after() : $head.before());
    const next = Selection.findFrom(edge, direction, true);
    cell = next && cellAround(next.$head);
    const cursor = state.apply(state.tr.setSelection(TextSelection.create(doc, $head.pos)));
    if (!cell || !view?.endOfTextblock(isForward ? 'down' : 'up', cursor)) return false;
  }
  const [start, end] = [cell.before(-1), cell.after(-1)];
  if ($anchor.pos > start && $anchor.pos < end) return false;
  const past = Selection.findFrom(doc.resolve(isForward ? end : start), direction, true);
  if (past)
    editor.transact((change) =>
      change.setSelection(TextSelection.create(change.doc, $anchor.pos, past.head)).scrollIntoView(),
    );
  return true;
}

/** Returns false outside of tables. The editor would select the text of the cell, and the next letter would replace it. */
function moveToCellBelow(editor: PageEditorCore): boolean {
  const state = editor.prosemirrorState;
  const below = selectedCellRect(state) && nextCell(selectionCell(state), 'vert', 1);
  if (!below) return false;
  editor.transact((change) => change.setSelection(endOfCell(new CellSelection(below))).scrollIntoView());
  return true;
}

function isInLastRow(editor: PageEditorCore): boolean {
  const area = selectedCellRect(editor.prosemirrorState);
  return area !== null && area.bottom === area.map.height;
}

/**
 * The browser would move the cursor to the last text, which can be above ten photos or in a closed toggle list. Returns false if
 * a visible text is last.
 */
function moveBelowLastBlock(editor: PageEditorCore): boolean {
  if (!editor.isEditable || endsWithVisibleText(editor)) return false;
  moveCursorToEnd(editor);
  return true;
}

function moveCursorToEnd(editor: PageEditorCore): void {
  const last = editor.document.at(-1);
  if (last && !endsWithVisibleText(editor)) moveCursorBelow(editor, last);
  else editor.transact((change) => change.setSelection(Selection.atEnd(change.doc)).scrollIntoView());
  editor.focus();
}

function endsWithVisibleText(editor: PageEditorCore): boolean {
  const last = editor.document.at(-1);
  const isHidden = closedToggles(elementOf(editor, last && findLowestBlock(last))).length > 0;
  return Array.isArray(last?.content) && !isHidden;
}

function elementOf(editor: PageEditorCore, block: { id: string } | undefined): Element | null | undefined {
  return block && editor.domElement?.querySelector(`[data-id="${block.id}"]`);
}
