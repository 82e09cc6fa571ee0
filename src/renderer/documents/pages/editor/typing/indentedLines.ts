/**
 * Only text can have indented lines below it. Tab would also indent the line below a table, and deleting the table would then
 * delete that line. A selected estimate would disappear together with the line above it.
 */
import { createExtension } from '@blocknote/core';
import { type EditorState, NodeSelection } from 'prosemirror-state';
import { isInTable } from 'prosemirror-tables';

export const indentedLines = createExtension(({ editor }) => ({
  key: 'indentedLines',
  keyboardShortcuts: {
    Tab: () => !isInTable(editor.prosemirrorState) && !canIndent(editor.prosemirrorState),
  },
  mount() {
    const canNestBlock = editor.canNestBlock.bind(editor);
    // The button in the toolbar uses this method.
    Object.assign(editor, { canNestBlock: () => canIndent(editor.prosemirrorState) && canNestBlock() });
  },
}));

function canIndent({ selection }: EditorState): boolean {
  const { $from, $to } = selection;
  if (selection instanceof NodeSelection && selection.node.type.name === 'estimate') return false;
  const lines = $from.blockRange($to, ({ type }) => type.isInGroup('childContainer'));
  const above = lines?.parent.maybeChild(lines.startIndex - 1)?.firstChild;
  return above?.isTextblock === true && !above.type.spec.code;
}
