// @vitest-environment jsdom
import { BlockNoteEditor } from '@blocknote/core';
import { type Command, TextSelection } from 'prosemirror-state';
import { CellSelection } from 'prosemirror-tables';
import { expect, it, test } from 'vitest';
import { type PageEditorCore, type PagePartialBlock, pageSchema } from '../pageSchema.tsx';
import {
  clearTableCells,
  evenColumnWidths,
  selectedCellFormatting,
  setCellBorders,
  setCellFormat,
  setTableZoom,
} from './tableCommands.ts';
import { sliceForClipboard } from './tableSlices.ts';

const TABLE = {
  id: 'table',
  type: 'table',
  props: { cellFormat: '[["m"],["b"],["m2"]]', rowHeights: '[40,50,60]' },
  content: {
    type: 'tableContent',
    columnWidths: [300, 100],
    rows: [{ cells: ['a', 'b'] }, { cells: ['c', 'd'] }, { cells: ['e', 'f'] }],
  },
} as PagePartialBlock;

function openTable(): PageEditorCore {
  const editor = BlockNoteEditor.create({ schema: pageSchema, initialContent: [TABLE, { type: 'paragraph' }] });
  editor.mount(document.body.appendChild(document.createElement('div')));
  // Focusing scrolls to the cursor, which fails without a layout.
  editor.focus = () => {};
  return editor as unknown as PageEditorCore;
}

/** Returns the document positions before the cells, row by row. */
function cellsOf(editor: PageEditorCore): number[] {
  const cells: number[] = [];
  editor.prosemirrorState.doc.descendants((node, position) => {
    if (node.type.name === 'tableCell') cells.push(position);
  });
  return cells;
}

function select(editor: PageEditorCore, first: number, last: number): void {
  const cells = cellsOf(editor);
  editor.transact((change) =>
    change.setSelection(CellSelection.create(change.doc, cells[first] ?? 0, cells[last] ?? 0) as never),
  );
}

const propsOf = (editor: PageEditorCore) => editor.getBlock('table')?.props as Record<string, string>;

it.each<[string, Command, string, string]>([
  ['a format', setCellFormat({ valign: 'bottom' }), 'cellFormat', '[["m"],["b","b"],["b2","b"]]'],
  ['the size of the table', setTableZoom(0.75), 'zoom', '0.75'],
  ['borders around the selection', setCellBorders('outer'), 'cellBorders', '[[],["t--t","tt--"],["--tt","-tt-"]]'],
])('changes %s of the selected cells, and says when there is nothing to change', (_case, command, prop, text) => {
  const editor = openTable();
  select(editor, 2, 5);
  expect(editor.exec(command)).toBe(true);
  expect(propsOf(editor)[prop]).toBe(text);
  expect(editor.exec(command)).toBe(false);
});

test('clears a cell format that has become the default', () => {
  const editor = openTable();
  select(editor, 0, 5);
  editor.exec(setCellFormat({ valign: 'top', line: null }));
  expect(propsOf(editor).cellFormat).toBe('');
  expect(editor.exec(setCellFormat({ valign: 'center' as never }))).toBe(false);
});

test('shows the format of the first selected cell, and none outside of a table', () => {
  const editor = openTable();
  select(editor, 4, 5);
  expect(selectedCellFormatting(editor)).toMatchObject({ valign: 'middle', line: 2, backgroundColor: 'default' });
  editor.setTextCursorPosition(editor.document.at(-1)?.id ?? '');
  expect(selectedCellFormatting(editor)).toBeNull();
});

test('empties the selected cells only', () => {
  const editor = openTable();
  select(editor, 0, 3);
  expect(clearTableCells(editor)).toBe(true);
  expect(editor.prosemirrorState.doc.textContent).toBe('ef');
  select(editor, 0, 3);
  expect(clearTableCells(editor)).toBe(false);
});

test('distributes the width of the table evenly', () => {
  const editor = openTable();
  select(editor, 0, 0);
  editor.exec(evenColumnWidths);
  expect(editor.getBlock('table')?.content).toMatchObject({ columnWidths: [200, 200] });
});

test('copies the heights of the copied rows, and no formats of rows that are missing', () => {
  const editor = openTable();
  const { doc } = editor.prosemirrorState;
  const { $from } = TextSelection.create(doc, (cellsOf(editor)[2] ?? 0) + 2);
  const copied = sliceForClipboard(doc.slice($from.pos, doc.content.size), 1);
  const tables: unknown[] = [];
  copied.content.descendants((node) => {
    if (node.type.name === 'table') tables.push([node.childCount, node.attrs.rowHeights, node.attrs.cellFormat]);
  });
  expect(tables).toEqual([[2, '[50,60]', '']]);
});
