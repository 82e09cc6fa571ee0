// @vitest-environment jsdom
import { BlockNoteEditor } from '@blocknote/core';
import { AllSelection, TextSelection } from 'prosemirror-state';
import { expect, test } from 'vitest';
import { type PagePartialBlock, pageSchema } from '../pageSchema.tsx';
import { selectAll } from './selectAll.ts';

// Each row names the types of the first and last block. Copying should include a block without
// text at either end, so the second press has to reach both blocks.
test.each([
  ['image', 'paragraph'],
  ['paragraph', 'estimate'],
  ['paragraph', 'paragraph'],
])('the second Ctrl+A selects a page from its %s to its %s', (...types) => {
  // Only paragraphs get the text. Spreading false adds nothing, so images and estimates are
  // created without content.
  const initialContent = types.map((type) => ({ type, ...(type === 'paragraph' && { content: 'Oak' }) }));
  const editor = BlockNoteEditor.create({
    schema: pageSchema,
    initialContent: initialContent as PagePartialBlock[],
    extensions: [selectAll()],
  });
  editor.mount(document.body.appendChild(document.createElement('div')));
  const view = editor.prosemirrorView;
  const line = editor.document.find(({ type }) => type === 'paragraph');
  editor.setTextCursorPosition(line?.id ?? '', 'end');
  // Presses Ctrl+A through the key handlers, stopping at the first one that returns true, then
  // lists the selected blocks. Filtering by the tested types leaves out the nodes that wrap the
  // blocks.
  const selected = () => {
    view?.someProp('handleKeyDown', (handle) =>
      handle(view, new KeyboardEvent('keydown', { key: 'a', ctrlKey: true })),
    );
    const names: string[] = [];
    editor.prosemirrorState.selection.content().content.descendants(({ type }) => {
      if (types.includes(type.name)) names.push(type.name);
    });
    return names;
  };
  // The cursor is after "Oak", at offset 3, so selectAll returns false and the editor selects the
  // line. Then the line is selected from offset 0 to its end, and the next press goes on to the
  // page.
  expect(selected()).toEqual(['paragraph']);
  expect(selected()).toEqual(types);
});

test.each(['Price', ''])('Ctrl+A selects the text of the current table cell if the last cell contains "%s"', (last) => {
  const rows = [{ cells: ['Oak', 'Tiles', last] }];
  const editor = BlockNoteEditor.create({
    schema: pageSchema,
    initialContent: [{ type: 'table', content: { type: 'tableContent', rows } }, { type: 'paragraph' }],
    extensions: [selectAll()],
  });
  editor.mount(document.body.appendChild(document.createElement('div')));
  const view = editor.prosemirrorView;
  view.state.doc.descendants((node, position) => {
    // The position of a text node is that of its first letter, so adding its size gives the end of
    // "Tiles".
    if (node.text !== 'Tiles') return;
    // Tab selects the whole text of the next cell.
    const end = position + node.nodeSize;
    editor.transact((change) => change.setSelection(TextSelection.create(change.doc, position, end)));
  });
  const press = () =>
    view.someProp('handleKeyDown', (handle) => handle(view, new KeyboardEvent('keydown', { key: 'a', ctrlKey: true })));
  press();
  // The range is unchanged, but the press has stored this selection object. The next press finds
  // the same object and selects the page. If other cells were selected too, their text would
  // follow a bar.
  const { from, to } = view.state.selection;
  expect(view.state.doc.textBetween(from, to, '|')).toBe('Tiles');
  press();
  expect(view.state.selection).toBeInstanceOf(AllSelection);
});

test('Ctrl+A on a read-only page selects the page without the notices around it', async () => {
  const editor = BlockNoteEditor.create({
    schema: pageSchema,
    initialContent: [{ type: 'image' }, { type: 'paragraph', content: 'Oak' }] as PagePartialBlock[],
    extensions: [selectAll()],
  });
  document.body.innerHTML = '<p>View only</p><button>Edit</button><div></div>';
  editor.mount(document.querySelector('div')!);
  editor.isEditable = false;
  // The key press starts at a button outside the editor and must bubble up to the listener on the
  // document.
  document.querySelector('button')?.focus();
  const key = new KeyboardEvent('keydown', { code: 'KeyA', ctrlKey: true, bubbles: true, cancelable: true });
  document.activeElement?.dispatchEvent(key);
  expect(key.defaultPrevented).toBe(true);
  expect(getSelection()?.toString()).toMatch(/Oak$/);
  expect(getSelection()?.toString()).not.toMatch(/View only|Edit/);
  // The editor reads the browser's selection later, which must not exclude the image.
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect(editor.prosemirrorState.selection).toBeInstanceOf(AllSelection);
});
