/** Enter, and Delete in empty lines. */
import { createExtension } from '@blocknote/core';
import { TextSelection } from 'prosemirror-state';
import { findBlockBelow, isEmptyParagraph } from '../currentBlock.ts';
import type { PageEditorCore } from '../pageSchema.tsx';
import { beginUndoStep, insertsOf } from '../undo.ts';

export const emptyLines = createExtension(({ editor: anyEditor }) => {
  const editor = anyEditor as unknown as PageEditorCore;
  return {
    key: 'emptyLines',
    keyboardShortcuts: {
      Enter() {
        // Otherwise, undo would remove all paragraphs that were typed without a pause.
        beginUndoStep(editor);
        // An image that arrives later may be placed between the two lines. Undo can't join them then, only remove the new text.
        if (insertsOf(editor).hasPending()) queueMicrotask(() => beginUndoStep(editor));
        removeTextFromEmptyLine(editor);
        return continueOuterList(editor) || leaveToggle(editor);
      },
      Delete: () => removeEmptyLine(editor),
    },
  };
});

/** If the selection begins in an empty line, the editor would only remove the text, and not add a line. */
function removeTextFromEmptyLine(editor: PageEditorCore): void {
  const { selection } = editor.prosemirrorState;
  const isFromEmptyLine = selection instanceof TextSelection && selection.$anchor.parent.content.size === 0;
  if (isFromEmptyLine && !selection.empty) editor.transact((change) => change.deleteSelection());
}

/**
 * Continues the outer list, as in other text editors. Otherwise, Enter would only remove the number or bullet, and everything
 * that the user writes next would belong to the outer list item.
 */
function continueOuterList(editor: PageEditorCore): boolean {
  const { $from: place, empty } = editor.prosemirrorState.selection;
  if (!empty || !place.parent.type.isInGroup('blockContent') || place.parent.content.size > 0) return false;
  const { block, parentBlock } = editor.getTextCursorPosition();
  if (!isListItem(block) || !parentBlock || !isListItem(parentBlock) || block.children.length > 0) return false;
  const { type } = parentBlock;
  editor.transact(() => {
    editor.unnestBlock();
    if (type !== block.type) editor.updateBlock(block, { type });
  });
  return true;
}

/** Continues below the toggle after its last line. Otherwise, everything that follows would be hidden when it is closed. */
function leaveToggle(editor: PageEditorCore): boolean {
  if (!editor.prosemirrorState.selection.empty) return false;
  const { block, parentBlock, prevBlock, nextBlock } = editor.getTextCursorPosition();
  if (parentBlock?.type !== 'toggleListItem' || !isEmptyParagraph(block) || !prevBlock || nextBlock) return false;
  editor.unnestBlock();
  return true;
}

const LIST_ITEMS: readonly string[] = ['bulletListItem', 'numberedListItem', 'checkListItem'];
const isListItem = ({ type }: { type: string }) => LIST_ITEMS.includes(type);

/**
 * The editor would write the text of the next line into the empty one, so that a heading loses its look. It would also
 * delete a table or an estimate below the line.
 */
function removeEmptyLine(editor: PageEditorCore): boolean {
  const { $from: place, empty } = editor.prosemirrorState.selection;
  if (!empty || !place.parent.type.isInGroup('blockContent') || place.parent.content.size > 0) return false;
  const { block } = editor.getTextCursorPosition();
  const below = findBlockBelow(editor, block);
  if (block.children.length > 0 || !below) return false;
  editor.transact(() => {
    editor.setTextCursorPosition(below, 'start');
    editor.removeBlocks([block]);
  });
  return true;
}
