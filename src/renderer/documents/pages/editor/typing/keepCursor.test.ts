// @vitest-environment jsdom
import { BlockNoteEditor } from '@blocknote/core';
import type { Node } from 'prosemirror-model';
import { AllSelection, NodeSelection, TextSelection } from 'prosemirror-state';
import {
  addColumnAfter,
  addColumnBefore,
  addRowAfter,
  addRowBefore,
  CellSelection,
  mergeCells,
} from 'prosemirror-tables';
import { expect, test } from 'vitest';
import type { PageBlock } from '../../../../../shared/pages/pageBlocks.ts';
import { cursorInToggles } from '../closedToggles.ts';
import { blockIdAt } from '../currentBlock.ts';
import { type PageEditorCore, type PagePartialBlock, pageSchema } from '../pageSchema.tsx';
import { showBlocks } from '../showBlocks.ts';
import { keepCursor } from './keepCursor.ts';

const rows = [{ cells: ['a', 'b'] }, { cells: ['c', 'd'] }];
const TABLE = { id: 'table', type: 'table', content: { type: 'tableContent', rows } } as PagePartialBlock;

function openTable(): { editor: PageEditorCore; press: (key: string, more?: KeyboardEventInit) => void } {
  const extensions = [keepCursor(), cursorInToggles()];
  const editor = BlockNoteEditor.create({ schema: pageSchema, initialContent: [TABLE], extensions });
  editor.mount(document.body.appendChild(document.createElement('div')));
  const view = editor.prosemirrorView;
  if (!view) throw new Error('The editor is not mounted.');
  // Without a layout, the browser can't find the last line of a cell.
  view.endOfTextblock = () => true;
  return {
    editor: editor as unknown as PageEditorCore,
    press(key, more) {
      const event = new KeyboardEvent('keydown', { key, ...more });
      view.someProp('handleKeyDown', (handle) => handle(view, event));
    },
  };
}

/** Returns the cells and the text below the table. */
function textsOf(editor: PageEditorCore): string[] {
  const texts: string[] = [];
  editor.prosemirrorState.doc.descendants((node) => {
    if (node.isTextblock) texts.push(node.textContent);
  });
  return texts;
}

function positionsOfCells(doc: Node): number[] {
  const cells: number[] = [];
  doc.descendants((node, position) => {
    if (node.type.name === 'tableCell') cells.push(position);
  });
  return cells;
}

test.each(['a', 'Process'])('the key "%s" leaves a selected image, so that the letters have a place', (key) => {
  const image = { id: 'image', type: 'image' } as PagePartialBlock;
  const below = { id: 'below', type: 'paragraph', content: 'Oak' } as PagePartialBlock;
  const editor = BlockNoteEditor.create({
    schema: pageSchema,
    initialContent: [image, below],
    extensions: [keepCursor()],
  });
  editor.mount(document.body.appendChild(document.createElement('div')));
  editor.setTextCursorPosition('image');
  const press = () => editor.domElement?.dispatchEvent(new KeyboardEvent('keydown', { key, cancelable: true }));
  expect(press()).toBe(true);
  editor.insertInlineContent('!');
  press();
  expect(editor.document.map(({ type, content }) => [type, content])).toEqual([
    ['image', undefined],
    ['paragraph', [expect.objectContaining({ text: '!' })]],
    ['paragraph', [expect.objectContaining({ text: 'Oak' })]],
  ]);
});

test('Enter splits the line behind a selected seal', () => {
  const seal = { type: 'inlineImage', props: { url: 'tarvexbrd-asset:seal', name: 'seal.png' } };
  const editor = BlockNoteEditor.create({
    schema: pageSchema,
    initialContent: [{ type: 'paragraph', content: ['Signed: ', seal, 'Mina'] }] as PagePartialBlock[],
    extensions: [keepCursor()],
  });
  editor.mount(document.body.appendChild(document.createElement('div')));
  editor.transact((change) => {
    change.doc.descendants((node, position) => {
      if (node.type.name === 'inlineImage') change.setSelection(NodeSelection.create(change.doc, position));
    });
  });
  editor.domElement?.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', cancelable: true }));
  expect(editor.document).toMatchObject([
    { content: [{ text: 'Signed: ' }, seal], children: [] },
    { content: [{ text: 'Mina' }], children: [] },
  ]);
});

test('an input method replaces the text of a page that is selected as a whole', () => {
  const initialContent = [{ type: 'image' }, ...['Oak', 'Pine'].map((content) => ({ type: 'paragraph', content }))];
  const editor = BlockNoteEditor.create({
    schema: pageSchema,
    initialContent: initialContent as PagePartialBlock[],
    extensions: [keepCursor()],
  });
  editor.mount(document.body.appendChild(document.createElement('div')));
  editor.transact((change) => change.setSelection(new AllSelection(change.doc)));
  editor.domElement?.dispatchEvent(new KeyboardEvent('keydown', { key: 'Process' }));
  const { selection, doc } = editor.prosemirrorState;
  expect(selection).toBeInstanceOf(TextSelection);
  expect(doc.textBetween(selection.from, selection.to, ' ').trim()).toMatch(/^Oak +Pine$/);
  expect(editor.document).toHaveLength(3);
});

test('text that is written above the first image does not indent the image', () => {
  const editor = BlockNoteEditor.create({
    schema: pageSchema,
    initialContent: [{ id: 'image', type: 'image' } as PagePartialBlock],
    extensions: [keepCursor()],
  });
  editor.mount(document.body.appendChild(document.createElement('div')));
  editor.setTextCursorPosition('image');
  const view = editor.prosemirrorView;
  view?.someProp('handleKeyDown', (handle) => handle(view, new KeyboardEvent('keydown', { key: 'ArrowUp' })));
  expect(view?.state.selection.empty).toBe(true);
  editor.domElement?.dispatchEvent(new KeyboardEvent('keydown', { key: 'a' }));
  editor.insertInlineContent('Oak');
  expect(editor.document.map(({ type, children }) => [type, children.length]).slice(0, 2)).toEqual([
    ['paragraph', 0],
    ['image', 0],
  ]);
});

test('Ctrl+End leads below images at the end of the page', () => {
  const { editor, press } = openTable();
  const blocks = [{ id: 'line', type: 'paragraph', content: 'a' }, { type: 'image' }] as PagePartialBlock[];
  editor.replaceBlocks(editor.document, blocks);
  editor.setTextCursorPosition('line', 'start');
  press('End', { ctrlKey: true });
  editor.insertInlineContent('b');
  expect(editor.document.map(({ type }) => type)).toEqual(['paragraph', 'image', 'paragraph']);
  expect(textsOf(editor)).toEqual(['a', 'b']);
});

test.each<[string, KeyboardEventInit, column: number, texts: string[]]>([
  ['Tab', {}, 1, ['a', 'b', 'c', 'd', '!', '']],
  ['ArrowDown', {}, 0, ['a', 'b', 'c', 'd', '!']],
  ['Enter', {}, 0, ['a', 'b', 'c', 'd', '!']],
  ['Enter', { ctrlKey: true }, 0, ['a', 'b', 'c', 'd', '!']],
])('%s %j in the last row leads out of the row', (key, more, column, texts) => {
  const { editor, press } = openTable();
  editor.setTextCursorPosition('table', 'end');
  if (column === 0) press('Tab', { shiftKey: true });
  press(key, more);
  editor.insertInlineContent('!');
  expect(textsOf(editor)).toEqual(texts);
});

test('Enter leads to the end of the cell below, so that the next letter does not replace its text', () => {
  const { editor, press } = openTable();
  editor.setTextCursorPosition('table', 'start');
  press('Enter');
  editor.insertInlineContent('!');
  expect(textsOf(editor)).toEqual(['a', 'b', 'c!', 'd']);
});

test.each([
  ['ArrowLeft', '!d'],
  ['ArrowRight', 'd!'],
])('%s leads to an end of the text that Tab has selected, and not to another cell', (key, text) => {
  const { editor, press } = openTable();
  editor.setTextCursorPosition('table', 'end');
  press('Tab', { shiftKey: true });
  press('Tab');
  press(key);
  editor.insertInlineContent('!');
  expect(textsOf(editor)).toEqual(['a', 'b', 'c', text]);
});

test.each([
  ['ArrowDown', 'above', 'below'],
  ['ArrowUp', 'below', 'above'],
])('Shift+%s extends a selection over a whole table, and keeps its start', (key, from, to) => {
  const { editor, press } = openTable();
  editor.insertBlocks([{ id: 'above', type: 'paragraph', content: 'x' }], 'table', 'before');
  editor.insertBlocks([{ id: 'below', type: 'paragraph', content: 'y' }], 'table', 'after');
  editor.setTextCursorPosition(from, 'start');
  const { anchor } = editor.prosemirrorState.selection;
  press(key, { shiftKey: true });
  const { selection } = editor.prosemirrorState;
  expect(selection.anchor).toBe(anchor);
  expect(blockIdAt(selection.$head)).toBe(to);
});

test.each([
  ['Backspace opens the list that a line moves into', 'line', 'Ash', 'Backspace'],
  ['Backspace in an empty line opens the list', 'line', '', 'Backspace'],
  ['Delete opens the list before it moves a hidden line into the title', 'toggle', 'Ash', 'Delete'],
  ['Ctrl+Shift+Down opens the list that a line moves into', 'above', 'Ash', 'ArrowDown'],
  ['the end of the page is below the list', null, null, 'End'],
])('the cursor is never hidden in a closed toggle list: %s', (_name, place, line, key) => {
  const { editor, press } = openTable();
  // The editor remembers which lists are open.
  localStorage.clear();
  const above = { id: 'above', type: 'paragraph', content: 'Pine' };
  const hidden = { type: 'paragraph', content: 'hidden' };
  const toggle = { id: 'toggle', type: 'toggleListItem', content: 'Oak', children: [hidden] };
  const below = line === null ? [] : [{ id: 'line', type: 'paragraph', content: line }];
  editor.replaceBlocks(editor.document, [above] as never);
  editor.insertBlocks([toggle, ...below] as never, 'above', 'after');
  const isOpen = () => editor.domElement?.querySelector('.bn-toggle-button')?.getAttribute('aria-expanded');
  expect(isOpen()).toBe('false');
  if (place === null) {
    editor.transact((change) => change.setSelection(new AllSelection(change.doc)));
    press(key);
    expect(editor.getTextCursorPosition()).toMatchObject({ prevBlock: { type: 'toggleListItem' } });
    const { block } = editor.getTextCursorPosition();
    editor.setTextCursorPosition('above');
    editor.removeBlocks([block]);
    press(key, { ctrlKey: true });
    expect(editor.getTextCursorPosition()).toMatchObject({ prevBlock: { type: 'toggleListItem' } });
  } else {
    editor.setTextCursorPosition(place, key === 'Delete' ? 'end' : 'start');
    press(key, { ctrlKey: key === 'ArrowDown', shiftKey: key === 'ArrowDown' });
  }
  expect(isOpen()).toBe(String(place !== null));
});

test('Enter at an image in a row continues below the row, and adds no column', () => {
  const { editor, press } = openTable();
  const row = { type: 'imageRow', children: [{ id: 'oak', type: 'image' }, { type: 'image' }] };
  editor.replaceBlocks(editor.document, [row as PagePartialBlock]);
  editor.setTextCursorPosition('oak');
  press('Enter');
  expect(editor.document).toMatchObject([{ children: [{ type: 'image' }, { type: 'image' }] }, { type: 'paragraph' }]);
  expect(editor.getTextCursorPosition().block).toEqual(editor.document[1]);
});

test.each([
  ['ArrowLeft', ['!a', 'b']],
  ['Home', ['!a', 'b']],
  ['ArrowRight', ['a', 'b!']],
  ['End', ['a', 'b!']],
  ['PageDown', ['a', 'b!']],
  ['Control ArrowUp', ['!a', 'b']],
  ['Control ArrowRight', ['a', 'b!']],
])('%s leaves a page that is selected as a whole, so that the next letter does not replace it', (keys, texts) => {
  const initialContent = [{ type: 'estimate' }, ...['a', 'b'].map((content) => ({ type: 'paragraph', content }))];
  const editor = BlockNoteEditor.create({
    schema: pageSchema,
    initialContent: initialContent as PagePartialBlock[],
    extensions: [keepCursor()],
  });
  editor.mount(document.body.appendChild(document.createElement('div')));
  const view = editor.prosemirrorView;
  editor.transact((change) => change.setSelection(new AllSelection(change.doc)));
  const pressed = new KeyboardEvent('keydown', { key: keys.split(' ').at(-1), ctrlKey: keys.startsWith('Control') });
  view?.someProp('handleKeyDown', (handle) => handle(view, pressed));
  editor.insertInlineContent('!');
  expect(editor.document[0]?.type).toBe('estimate');
  expect(textsOf(editor as unknown as PageEditorCore)).toEqual(texts);
});

test('keeps the texts of merged cells when the user writes on', () => {
  const { editor } = openTable();
  const cells = positionsOfCells(editor.prosemirrorState.doc);
  editor.transact((change) => change.setSelection(CellSelection.create(change.doc, cells[0] ?? 0, cells[1])));
  editor.exec(mergeCells);
  editor.insertInlineContent('!');
  expect(textsOf(editor)).toEqual(['a', 'b!', 'c', 'd']);
});

test.each([
  { command: addRowBefore, texts: ['!', '', 'a', 'b', 'c', 'd'] },
  { command: addRowAfter, texts: ['a', 'b', '!', '', 'c', 'd'] },
  { command: addColumnBefore, texts: ['!', 'a', 'b', '', 'c', 'd'] },
  { command: addColumnAfter, texts: ['a', '!', 'b', 'c', '', 'd'] },
])('$command.name moves the cursor into the new cells', ({ command, texts }) => {
  const { editor } = openTable();
  // The menu of a row or column selects its first cell for the command.
  editor.exec((state, dispatch) => {
    const first = CellSelection.create(state.doc, positionsOfCells(state.doc)[0] ?? 0);
    return command(state.apply(state.tr.setSelection(first)), dispatch);
  });
  editor.insertInlineContent('!');
  expect(textsOf(editor)).toEqual(texts);
});

test('Tab never leaves the text, except at the start of the page', () => {
  const paragraphs = ['a', 'b'].map((id) => ({ id, type: 'paragraph' as const, content: id }));
  const extensions = [keepCursor()];
  const editor = BlockNoteEditor.create({ schema: pageSchema, initialContent: paragraphs, extensions });
  editor.mount(document.body.appendChild(document.createElement('div')));
  const leaves = (shiftKey: boolean) =>
    editor.domElement?.dispatchEvent(new KeyboardEvent('keydown', { key: 'Tab', shiftKey, cancelable: true }));
  editor.setTextCursorPosition('a', 'end');
  expect([leaves(false), leaves(true)]).toEqual([false, false]);
  editor.setTextCursorPosition('b', 'end');
  // The second press can't indent the line any further.
  expect([leaves(false), leaves(false)]).toEqual([false, false]);
  expect(editor.document[0]?.children).toHaveLength(1);
  editor.setTextCursorPosition('a', 'start');
  expect(leaves(true)).toBe(true);
});

test.each([
  ['Backspace', 'below', 'start'],
  ['Delete', 'above', 'end'],
] as const)(
  '%s selects an estimate before the next press deletes it, and emoji leave it in place',
  (key, line, edge) => {
    const blocks = [
      { id: 'above', type: 'paragraph', content: 'a' },
      { id: 'estimate', type: 'estimate' },
      { id: 'below', type: 'paragraph', content: 'b' },
    ] as PagePartialBlock[];
    const editor = BlockNoteEditor.create({ schema: pageSchema, initialContent: blocks, extensions: [keepCursor()] });
    editor.mount(document.body.appendChild(document.createElement('div')));
    const view = editor.prosemirrorView;
    const press = (repeat = false) =>
      view?.someProp('handleKeyDown', (handle) => handle(view, new KeyboardEvent('keydown', { key, repeat })));
    editor.setTextCursorPosition(line, edge);
    press();
    press(true);
    expect(editor.document.map(({ id }) => id)).toEqual(['above', 'estimate', 'below']);
    expect(editor.getTextCursorPosition().block.id).toBe('estimate');
    editor.domElement?.dispatchEvent(new InputEvent('beforeinput', { inputType: 'insertText', data: '🙂' }));
    expect(textsOf(editor as unknown as PageEditorCore)).toEqual(['a', '🙂', 'b']);
    editor.setTextCursorPosition('estimate');
    press();
    expect(editor.getBlock('estimate')).toBeUndefined();
  },
);

test('moves the cursor behind dictated words that replace selected cells, so that the next ones follow', () => {
  const editor = BlockNoteEditor.create({ schema: pageSchema, initialContent: [TABLE], extensions: [keepCursor()] });
  editor.mount(document.body.appendChild(document.createElement('div')));
  const [first = 0, second] = positionsOfCells(editor.prosemirrorState.doc);
  editor.transact((change) => change.setSelection(CellSelection.create(change.doc, first, second)));
  editor.domElement?.dispatchEvent(new InputEvent('beforeinput', { inputType: 'insertText', data: 'Oak' }));
  const { selection } = editor.prosemirrorState;
  expect(selection).toBeInstanceOf(TextSelection);
  expect(selection.$from.nodeBefore?.text).toBe('Oak');
});

const IMAGE_ROW = { type: 'imageRow', children: [{ type: 'image' }, { type: 'image' }] } as PagePartialBlock;

test.each<[name: string, key: string, blocks: PagePartialBlock[]]>([
  ['a table', 'Delete', [{ id: 'line', type: 'paragraph', content: 'a' }, TABLE]],
  [
    'a code block',
    'Delete',
    [
      { id: 'line', type: 'paragraph', content: 'a' },
      { type: 'codeBlock', content: 'b' },
    ],
  ],
  ['a row of images', 'Delete', [{ id: 'line', type: 'paragraph', content: 'a' }, IMAGE_ROW]],
  ['a row of images', 'Backspace', [IMAGE_ROW, { id: 'line', type: 'paragraph', content: 'a' }]],
  ['an image', 'Delete', [{ id: 'line', type: 'paragraph', content: 'a' }, { type: 'image' }]],
  ['an image', 'Backspace', [{ type: 'image' }, { id: 'line', type: 'paragraph', content: 'a' }]],
  ['an indented table', 'Delete', [{ id: 'line', type: 'paragraph', content: 'a', children: [TABLE] }]],
  [
    'an indented estimate',
    'Backspace',
    [
      { type: 'paragraph', content: 'a', children: [{ type: 'estimate' }] },
      { id: 'line', type: 'paragraph', content: 'b' },
    ],
  ],
  [
    'a less indented estimate',
    'Delete',
    [{ type: 'paragraph', children: [{ id: 'line', type: 'paragraph', content: 'a' }] }, { type: 'estimate' }],
  ],
])('does not change %s when %s is pressed beside it', (_name, key, initialContent) => {
  const editor = BlockNoteEditor.create({ schema: pageSchema, initialContent, extensions: [keepCursor()] });
  editor.mount(document.body.appendChild(document.createElement('div')));
  const before = editor.document;
  editor.setTextCursorPosition('line', key === 'Delete' ? 'end' : 'start');
  const view = editor.prosemirrorView;
  view?.someProp('handleKeyDown', (handle) => handle(view, new KeyboardEvent('keydown', { key })));
  expect(editor.document).toEqual(before);
});
