// @vitest-environment jsdom
import { BlockNoteEditor } from '@blocknote/core';
import { type Command, TextSelection } from 'prosemirror-state';
import {
  addColumnAfter,
  addRowBefore,
  CellSelection,
  deleteColumn,
  deleteRow,
  toggleHeaderRow,
} from 'prosemirror-tables';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { parseBorderGrid, serializeBorderGrid } from '../../../../../shared/pages/pageCellBorders.ts';
import { type PageEditorCore, type PagePartialBlock, pageSchema } from '../pageSchema.tsx';
import { type BorderChoice, cellBorderStyleText, withBorders } from './cellGrids.ts';
import { followTables } from './followTables.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

describe('cell borders', () => {
  const cells = [
    { place: [0, 0], edges: [true, false, false, true] },
    { place: [0, 1], edges: [true, true, false, false] },
    { place: [1, 0], edges: [false, false, true, true] },
    { place: [1, 1], edges: [false, true, true, false] },
  ] as const;

  it.each<[BorderChoice, string]>([
    ['outer', '[["t--t","tt--"],["--tt","-tt-"]]'],
    ['default', ''],
  ])('are stored as one text: %s', (choice, text) => {
    expect(serializeBorderGrid(withBorders([], cells, choice))).toBe(text);
  });

  it('ignore damaged entries', () => {
    expect(parseBorderGrid('[["t--t","wrong"],5]')).toEqual([['t--t', null], []]);
    expect(parseBorderGrid('no json')).toEqual([]);
  });

  it('are dashed in the editor and invisible on paper when they are hidden', () => {
    expect(cellBorderStyleText('n---', false)).toBe('border-top-style: none');
    expect(cellBorderStyleText('n---', true)).toContain('dashed');
    expect(cellBorderStyleText(null, true)).toBe('');
  });
});

describe('formats and row heights', () => {
  const FORMATS = '[["b",null,"b2"],["m"],[null,"m2"]]';
  const HEIGHTS = '[40,null,60]';

  function openTable() {
    const rows = [0, 1, 2].map((row) => ({ cells: [0, 1, 2].map((column) => `${row} ${column}`) }));
    const table = {
      id: 'table',
      type: 'table',
      props: { cellFormat: FORMATS, rowHeights: HEIGHTS },
      content: { type: 'tableContent', rows },
    } as PagePartialBlock;
    const editor = BlockNoteEditor.create({
      schema: pageSchema,
      initialContent: [table, { type: 'paragraph' }],
      extensions: [followTables()],
    });
    editor.mount(document.body.appendChild(document.createElement('div')));
    return editor as unknown as PageEditorCore;
  }

  function looksOf(editor: PageEditorCore): unknown[] {
    const { cellFormat, rowHeights } = (editor.getBlock('table')?.props ?? {}) as Record<string, string>;
    return [cellFormat, rowHeights];
  }

  const inCell = (row: number, column: number, command: Command) => (editor: PageEditorCore) => {
    let cell = 0;
    editor.prosemirrorState.doc.descendants((node, position, _parent, index) => {
      if (node.type.name === 'tableRow' && index === row) cell = position + 1;
      return node.type.name !== 'tableRow';
    });
    const cells = editor.prosemirrorState.doc.resolve(cell);
    const place = cells.posAtIndex(column) + 2;
    editor.transact((change) => change.setSelection(TextSelection.create(change.doc, place)));
    editor.exec(command);
  };

  /** The editor rebuilds the table after a drag. */
  const drag = (orientation: 'row' | 'col', from: number, to: number) => (editor: PageEditorCore) => {
    const table = editor.getBlock('table');
    if (table?.type !== 'table') throw new Error('no table');
    const rows = table.content.rows.map(({ cells }) => ({ cells: [...cells] }));
    if (orientation === 'row') rows.splice(to, 0, ...rows.splice(from, 1));
    else for (const { cells } of rows) cells.splice(to, 0, ...cells.splice(from, 1));
    editor.updateBlock(table, { type: 'table', content: { ...table.content, rows } } as PagePartialBlock);
  };

  const addColumnAtEnd = (editor: PageEditorCore) => {
    const table = editor.getBlock('table');
    if (table?.type !== 'table') throw new Error('no table');
    const rows = table.content.rows.map(({ cells }) => ({ cells: [...cells, ''] }));
    editor.updateBlock(table, { type: 'table', content: { type: 'tableContent', rows } } as PagePartialBlock);
  };

  it.each<[string, (editor: PageEditorCore) => void, string, string]>([
    ['a deleted row', inCell(0, 0, deleteRow), '[["m"],[null,"m2"]]', '[null,60]'],
    ['a new row above', inCell(0, 0, addRowBefore), '[[],["b",null,"b2"],["m"],[null,"m2"]]', '[null,40,null,60]'],
    ['a deleted column', inCell(1, 0, deleteColumn), '[[null,"b2"],[],["m2"]]', HEIGHTS],
    ['a new column', inCell(1, 0, addColumnAfter), '[["b",null,null,"b2"],["m"],[null,null,"m2"]]', HEIGHTS],
    ['a header row', inCell(0, 0, toggleHeaderRow), FORMATS, HEIGHTS],
    ['a row dragged down', drag('row', 0, 2), '[["m"],[null,"m2"],["b",null,"b2"]]', '[null,60,40]'],
    ['a column dragged to the front', drag('col', 2, 0), '[["b2","b"],[null,"m"],[null,null,"m2"]]', HEIGHTS],
    ['a column added by its handle', addColumnAtEnd, FORMATS, HEIGHTS],
  ])('stay with them after %s, and undo takes one step', (_case, edit, formats, heights) => {
    const editor = openTable();
    edit(editor);
    expect(looksOf(editor)).toEqual([formats, heights]);
    editor.undo();
    expect(looksOf(editor)).toEqual([FORMATS, HEIGHTS]);
    expect(editor.getBlock('table')?.content).toMatchObject({ rows: { length: 3 } });
  });

  it('are copied with a table whose cells are all selected', () => {
    const editor = openTable();
    const cells: number[] = [];
    editor.prosemirrorState.doc.descendants((node, position) => {
      if (node.type.name === 'tableCell') cells.push(position);
    });
    editor.transact((change) =>
      change.setSelection(CellSelection.create(change.doc, cells[0] ?? 0, cells.at(-1) ?? 0) as never),
    );
    const view = editor.prosemirrorView;
    const { slice } = view?.serializeForClipboard(view.state.selection.content()) ?? {};
    expect(slice?.content.firstChild?.attrs).toMatchObject({ cellFormat: FORMATS, rowHeights: HEIGHTS });
  });

  it('stay with a table that is cut and pasted', () => {
    vi.stubGlobal('ClipboardEvent', Event);
    const editor = openTable();
    const { doc } = editor.prosemirrorState;
    const copied = editor.prosemirrorView?.serializeForClipboard(doc.slice(0, doc.content.size)).dom.innerHTML;
    editor.replaceBlocks(editor.document, [{ type: 'paragraph' }]);
    editor.pasteHTML(copied ?? '', true);
    expect(looksOf(editor)).toEqual([FORMATS, HEIGHTS]);
  });
});
