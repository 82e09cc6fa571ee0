/** One key or paste never deletes what the user has not selected. */
import { createExtension } from '@blocknote/core';
import { type EditorState, NodeSelection, Plugin, Selection, TextSelection } from 'prosemirror-state';
import { CellSelection, cellAround, isInTable, nextCell, selectionCell } from 'prosemirror-tables';
import { ReplaceStep } from 'prosemirror-transform';
import type { PageEditorCore } from '../pageSchema.tsx';
import { groupOf } from '../pictures/sideBySide.ts';

export const safeTyping = createExtension(({ editor: anyEditor }) => {
  const editor = anyEditor as unknown as PageEditorCore;
  const select = (find: (state: EditorState) => Selection | null) => () => {
    const selection = find(editor.prosemirrorState);
    if (selection) editor.transact((change) => change.setSelection(selection).scrollIntoView());
    return selection !== null;
  };
  return {
    key: 'safeTyping',
    keyboardShortcuts: {
      Backspace: select((state) => blockBeside(state, -1)),
      Delete: () => removeEmptyLine(editor) || select((state) => blockBeside(state, 1))(),
      Enter: () => leaveSelectedBlock(editor) || select(endOfCellBelow)(),
      ArrowLeft: select((state) => edgeOfSelectedText(state, 'from')),
      ArrowRight: select((state) => edgeOfSelectedText(state, 'to')),
      // The editor would undo the last edit if there is nothing to redo.
      'Shift-Mod-z': () => editor.redo() || true,
    },
    prosemirrorPlugins: [
      new Plugin({
        // After a paste or merge, the next letter would replace the texts of all selected cells.
        appendTransaction(changes, before, { selection, tr }) {
          const hasContentChanged = changes.some(({ steps }) => steps.some((step) => step instanceof ReplaceStep));
          const isNew = !(before.selection instanceof CellSelection) && changes.some(({ docChanged }) => docChanged);
          if (!(selection instanceof CellSelection) || !(hasContentChanged || isNew)) return null;
          return tr.setSelection(endOfCell(selection.$headCell));
        },
        props: {
          // The editor would move the cursor to the line of a checkbox that the user ticks.
          handleDOMEvents: {
            mousedown: (_, { target }) =>
              target instanceof Element && target.closest('button, [type="checkbox"]') !== null,
          },
          handleKeyDown({ state }, { key, repeat, ctrlKey, metaKey, altKey }) {
            if (!ctrlKey && !metaKey && !altKey && (key.length === 1 || key === 'Process')) leaveSelectedBlock(editor);
            // A held key would first select the block beside the text, and then delete it.
            return repeat && /^(Backspace|Delete)$/.test(key) && state.selection instanceof NodeSelection;
          },
        },
      }),
    ],
    mount({ dom, signal }) {
      // Otherwise, Delete would remove a letter at the old cursor instead of the clicked image.
      const onClick = ({ target }: MouseEvent) => {
        const image = target instanceof HTMLImageElement && target.closest('[data-url]');
        if (!image || !editor.isEditable) return;
        const start = editor.prosemirrorView.posAtDOM(image, 0);
        editor.transact((change) => change.setSelection(NodeSelection.create(change.doc, start)));
      };
      dom.addEventListener('click', onClick, { signal });
    },
  };
});

/** Continues below a selected image or other block, which the next letter or paste would replace. Returns false for text. */
export function leaveSelectedBlock(editor: PageEditorCore): boolean {
  const { selection } = editor.prosemirrorState;
  if (!(selection instanceof NodeSelection) || selection.node.isInline || !editor.isEditable) return false;
  const { block } = editor.getTextCursorPosition();
  const [line] = editor.insertBlocks([{ type: 'paragraph' }], groupOf(editor, block) ?? block, 'after');
  if (line) editor.setTextCursorPosition(line);
  return true;
}

/** Returns the selection of an image, table or other block beside the line with the cursor. Only the next press deletes it. */
function blockBeside({ selection: { $from, empty }, doc }: EditorState, direction: 1 | -1): Selection | null {
  const { parent, parentOffset } = $from;
  if (!empty || !parent.isTextblock || cellAround($from)) return null;
  if (parentOffset !== (direction > 0 ? parent.content.size : 0)) return null;
  const edge = doc.resolve(direction > 0 ? $from.after() : $from.before(-1));
  // At the start of a line, the editor first removes its list or indent. It also removes empty lines.
  if (direction < 0 && (parent.type.name !== 'paragraph' || parent.content.size === 0 || !edge.nodeBefore)) return null;
  const next = Selection.findFrom(edge, direction);
  if (!next || next instanceof NodeSelection) return next;
  const cell = cellAround(next.$head);
  if (cell) return NodeSelection.create(doc, cell.before(-2));
  return next.$head.parent.type.spec.code ? NodeSelection.create(doc, next.$head.before(-1)) : null;
}

/** The editor would delete the block below instead. */
function removeEmptyLine(editor: PageEditorCore): boolean {
  const { $from } = editor.prosemirrorState.selection;
  const isEmpty = $from.parent.type.name === 'paragraph' && $from.parent.content.size === 0;
  const { block, nextBlock } = editor.getTextCursorPosition();
  if (!isEmpty || !nextBlock || block.children.length > 0) return false;
  editor.removeBlocks([block]);
  return true;
}

/** The editor would select the text of the cell, and the next letter would replace it. */
function endOfCellBelow(state: EditorState): Selection | null {
  const below = isInTable(state) && nextCell(selectionCell(state), 'vert', 1);
  return below ? endOfCell(below) : null;
}

/** Tab selects the text of a cell. With an arrow key, the editor would continue in the cell beside it. */
function edgeOfSelectedText(state: EditorState, edge: 'from' | 'to'): Selection | null {
  const { selection, doc } = state;
  const isText = selection instanceof TextSelection && !selection.empty && isInTable(state);
  return isText ? TextSelection.create(doc, selection[edge]) : null;
}

const endOfCell = ({ doc, pos, nodeAfter }: CellSelection['$headCell']): Selection =>
  Selection.near(doc.resolve(pos + (nodeAfter?.nodeSize ?? 1) - 1), -1);
