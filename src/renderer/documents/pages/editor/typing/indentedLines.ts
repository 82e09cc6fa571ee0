/**
 * Only text can have indented lines below it. Tab would also indent the line below a table, and deleting the table would then
 * delete that line. A selected estimate would disappear together with the line above it.
 */
import { createExtension } from '@blocknote/core';
import { type EditorState, NodeSelection, type Selection } from 'prosemirror-state';
import { isInTable } from 'prosemirror-tables';
import { placeBetweenBlocks } from '../cursorBetweenBlocks.ts';

export const indentedLines = createExtension(({ editor }) => ({
  key: 'indentedLines',
  keyboardShortcuts: {
    Tab: () => !isInTable(editor.prosemirrorState) && !canIndent(editor.prosemirrorState),
    'Shift-Tab': () => !canOutdent(editor.prosemirrorState),
  },
  mount() {
    const canNestBlock = editor.canNestBlock.bind(editor);
    const canUnnestBlock = editor.canUnnestBlock.bind(editor);
    // The buttons in the toolbar use these methods.
    Object.assign(editor, {
      canNestBlock: () => canIndent(editor.prosemirrorState) && canNestBlock(),
      canUnnestBlock: () => canOutdent(editor.prosemirrorState) && canUnnestBlock(),
    });
  },
}));

function canIndent({ selection }: EditorState): boolean {
  if (selection instanceof NodeSelection && selection.node.type.name === 'estimate') return false;
  const lines = selectedLines(selection);
  const above = lines?.parent.maybeChild(lines.startIndex - 1)?.firstChild;
  return above?.isTextblock === true && !above.type.spec.code;
}

/** The lines below an outdented block stay indented, and so become part of it. */
function canOutdent({ selection }: EditorState): boolean {
  const isBlock = selection instanceof NodeSelection && selection.node.isBlock;
  const lines = selectedLines(selection);
  return lines !== null && (!isBlock || lines.endIndex === lines.parent.childCount);
}

function selectedLines(selection: Selection) {
  const { $from, $to } = selection;
  if (placeBetweenBlocks(selection)) return null;
  return $from.blockRange($to, ({ type }) => type.isInGroup('childContainer'));
}
