// @vitest-environment jsdom
import { BlockNoteEditor, getNodeById } from '@blocknote/core';
import { NodeSelection } from 'prosemirror-state';
import { expect, test } from 'vitest';
import { type PagePartialBlock, pageSchema } from '../pageSchema.tsx';
import { keepCursor } from './keepCursor.ts';
import { selectSeveralBlocks } from './selectSeveralBlocks.ts';

/**
 * Takes only the id, so it can be passed to map directly, which also hands over an index.
 */
const image = (id: string) => ({ id, type: 'image' }) as PagePartialBlock;
/**
 * The row is one block in the outer list and has a list of its own for c, d and e. Arrow keys move
 * within one list, so they step from b to the whole row and never to c.
 */
const BLOCKS = [
  image('a'),
  image('b'),
  { id: 'row', type: 'imageRow', children: ['c', 'd', 'e'].map(image) } as PagePartialBlock,
  { id: 'text', type: 'paragraph', content: 'Oak' } as PagePartialBlock,
];

// Each row has the image selected first, the steps with Shift, and the ids left in the outer list
// after deleting the selection. From b, the second ArrowUp finds no block above a, so a and b stay
// selected. From b, a click on d selects the whole row, because only the outer list contains both
// ends. From e, the same click stays within the row.
test.each([
  ['a', ['ArrowDown'], ['row', 'text']],
  ['a', ['ArrowDown', 'ArrowDown', 'ArrowUp'], ['row', 'text']],
  ['b', ['ArrowUp', 'ArrowUp'], ['row', 'text']],
  ['b', ['ArrowDown', 'ArrowDown', 'ArrowDown'], ['a']],
  ['a', ['click b'], ['row', 'text']],
  ['b', ['click d'], ['a', 'text']],
  ['e', ['click d'], ['a', 'b', 'row', 'text']],
])('extends the selection from image %s with %j', (first, steps, left) => {
  const extensions = [selectSeveralBlocks(), keepCursor()];
  const editor = BlockNoteEditor.create({ schema: pageSchema, initialContent: BLOCKS, extensions });
  editor.mount(document.body.appendChild(document.createElement('div')));
  editor.setTextCursorPosition(first);
  for (const step of steps) {
    // "click b" gives the id b. An arrow key has no second word, so clicked is undefined and the
    // step is sent as a key press.
    const [, clicked] = step.split(' ');
    const target = clicked
      ? editor.domElement?.querySelector(`[data-id=${clicked}] [data-content-type=image]`)
      : editor.domElement;
    const more = { shiftKey: true, bubbles: true, cancelable: true };
    target?.dispatchEvent(
      clicked ? new MouseEvent('mousedown', more) : new KeyboardEvent('keydown', { ...more, key: step }),
    );
  }
  const view = editor.prosemirrorView;
  // Deleting shows exactly which blocks were selected, whatever the type of the selection is.
  view.dispatch(view.state.tr.deleteSelection());
  expect(editor.document.map(({ id }) => id)).toEqual(left);
  if (first === 'e') expect(editor.getBlock('row')?.children.map(({ id }) => id)).toEqual(['c']);
});

// The range around both images consists of one block, the outer one. It must not be taken for a
// return to the image that was selected first, or deleting would leave the other image.
test.each([
  ['inner', 'outer'],
  ['outer', 'inner'],
])('selects both images after a click on one that is indented below the other: %s, %s', (first, clicked) => {
  const outer = { ...image('outer'), children: [image('inner')] } as PagePartialBlock;
  const extensions = [selectSeveralBlocks(), keepCursor()];
  const editor = BlockNoteEditor.create({ schema: pageSchema, initialContent: [outer, image('last')], extensions });
  editor.mount(document.body.appendChild(document.createElement('div')));
  editor.setTextCursorPosition(first);
  editor.domElement
    ?.querySelector(`[data-id=${clicked}] [data-content-type=image]`)
    ?.dispatchEvent(new MouseEvent('mousedown', { shiftKey: true, bubbles: true, cancelable: true }));
  const view = editor.prosemirrorView;
  view.dispatch(view.state.tr.deleteSelection());
  expect(editor.document.map(({ id }) => id)).toEqual(['last']);
});

test.each(['a', 'row', 'table'])('returns to the block "%s" that was selected first', (id) => {
  const table = { id: 'table', type: 'table', content: { type: 'tableContent', rows: [{ cells: ['Oak'] }] } };
  const editor = BlockNoteEditor.create({
    schema: pageSchema,
    initialContent: [...BLOCKS, table as PagePartialBlock, image('last')],
    extensions: [selectSeveralBlocks(), keepCursor()],
  });
  editor.mount(document.body.appendChild(document.createElement('div')));
  const view = editor.prosemirrorView;
  // Selects the block node itself, not the content inside it, so the selection starts between
  // blocks. If the id were missing, position -1 would throw an error instead of testing something
  // else.
  const first = getNodeById(id, view.state.doc);
  view.dispatch(view.state.tr.setSelection(NodeSelection.create(view.state.doc, first?.posBeforeNode ?? -1)));
  const selected = view.state.selection;
  for (const key of ['ArrowDown', 'ArrowUp']) {
    editor.domElement?.dispatchEvent(
      new KeyboardEvent('keydown', { key, shiftKey: true, bubbles: true, cancelable: true }),
    );
    // ArrowDown must change the selection, and ArrowUp must restore an equal one. A range around
    // just the first block would not be equal to the original node selection.
    expect(view.state.selection.eq(selected)).toBe(key === 'ArrowUp');
  }
});

test('letters go to a line below several selected images, and do not replace them', () => {
  const extensions = [selectSeveralBlocks(), keepCursor()];
  const editor = BlockNoteEditor.create({ schema: pageSchema, initialContent: BLOCKS, extensions });
  editor.mount(document.body.appendChild(document.createElement('div')));
  editor.setTextCursorPosition('a');
  const press = (key: string, shiftKey = false) =>
    editor.domElement?.dispatchEvent(new KeyboardEvent('keydown', { key, shiftKey, bubbles: true, cancelable: true }));
  press('ArrowDown', true);
  // Browsers report the key "Process" when an input method handles the key press, as with Korean
  // letters. The new line must already exist before the text arrives.
  press('Process');
  editor.insertInlineContent('!');
  expect(editor.document.map(({ type }) => type)).toEqual(['image', 'image', 'paragraph', 'imageRow', 'paragraph']);
});
