// @vitest-environment jsdom
import { BlockNoteEditor } from '@blocknote/core';
import * as fc from 'fast-check';
import { TextSelection } from 'prosemirror-state';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { PageBlock } from '../../../../shared/pages/pageBlocks.ts';
import { clearHistory, keepForeignText } from './foreignText.ts';
import { followTables } from './layout/followTables.ts';
import { type PageEditorCore, type PagePartialBlock, pageSchema } from './pageSchema.tsx';
import { showBlocks } from './showBlocks.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const line = (id: string, text: string) => ({ id, type: 'paragraph', content: text }) as PagePartialBlock;

function open(...blocks: PagePartialBlock[]) {
  const editor = BlockNoteEditor.create({
    schema: pageSchema,
    initialContent: blocks,
    extensions: [keepForeignText(), followTables()],
  });
  editor.mount(document.body.appendChild(document.createElement('div')));
  return editor as unknown as PageEditorCore;
}

const textsOf = (editor: PageEditorCore) => editor.document.map(({ id }) => textOf(editor, id));
function textOf(editor: PageEditorCore, id: string): string {
  const content = editor.getBlock(id)?.content;
  return Array.isArray(content) ? content.map((part) => ('text' in part ? part.text : '')).join('') : '';
}

function type(editor: PageEditorCore, id: string, text: string, at?: number): void {
  // Slower than the time in which the editor combines edits into one undo step.
  vi.advanceTimersByTime(5_000);
  editor.setTextCursorPosition(id, 'start');
  const start = editor.prosemirrorState.selection.from;
  editor.transact((change) => {
    const place = start + (at ?? textOf(editor, id).length);
    change.setSelection(TextSelection.create(change.doc, place)).insertText(text, place);
  });
}

it('undoes only the own words after somebody has continued the line and added a paragraph', () => {
  const editor = open(line('floor', ''));
  type(editor, 'floor', 'Floor: oak');
  vi.advanceTimersByTime(5_000);
  editor.transact((change) => change.split(change.selection.from, 2));
  const [, end] = editor.document;
  const others = [line('floor', 'Floor: oak, oiled'), line('walls', 'Walls: lime'), end as PagePartialBlock];
  showBlocks(editor, others as PageBlock[]);
  editor.undo();
  expect(textsOf(editor)).toEqual(['Floor: oak, oiled', 'Walls: lime']);
  editor.undo();
  expect(textsOf(editor)).toEqual([', oiled', 'Walls: lime']);
  editor.redo();
  expect(textsOf(editor)).toEqual(['Floor: oak, oiled', 'Walls: lime']);
});

it('does not insert deleted words twice after the user has taken the version of somebody else', () => {
  const editor = open(line('floor', 'Floor: oak, oiled'));
  type(editor, 'floor', ' twice');
  vi.advanceTimersByTime(5_000);
  editor.transact((change) => change.delete(change.selection.from - 12, change.selection.from));
  showBlocks(editor, [line('floor', 'Floor: oak, oiled')] as PageBlock[]);
  clearHistory(editor);
  editor.undo();
  expect(textsOf(editor)).toEqual(['Floor: oak, oiled']);
  type(editor, 'floor', '!');
  editor.undo();
  expect(textsOf(editor)).toEqual(['Floor: oak, oiled']);
});

/** Undoing the second split removes the line of somebody else, which then took the place of an own empty line. */
const THEIR_LINE_BETWEEN_SPLIT_LINES = [
  { what: 'split', block: 1, place: 0 },
  { what: 'split', block: 2, place: 0 },
  { what: 'their line', block: 2, place: 0 },
  ...Array(5).fill({ what: 'write', block: 0, place: 0 }),
];

it('never loses or repeats the words of others, in whatever order the user writes, undoes and redoes', async () => {
  const what = fc.constantFrom('write', 'write', 'split', 'add', 'undo', 'undo', 'redo', 'their word', 'their line');
  const action = fc.record({ what, block: fc.nat(9), place: fc.nat(30) });
  await fc.assert(
    fc.asyncProperty(fc.array(action, { minLength: 5, maxLength: 30 }), async (actions) => {
      const editor = open(line('first', 'Floor.'), line('end', ''));
      const words: string[] = [];
      for (const [index, { what, block, place }] of actions.entries()) {
        const blocks = editor.document as PageBlock[];
        const id = blocks[block % blocks.length]?.id ?? '';
        const at = place % (textOf(editor, id).length + 1);
        // One letter, so that the user can't write in the middle of it.
        const word = String.fromCharCode(0x4e00 + index);
        if (what === 'write') type(editor, id, `own${index} `, at);
        else if (what === 'undo') editor.undo();
        else if (what === 'redo') editor.redo();
        else if (what === 'add') {
          vi.advanceTimersByTime(5_000);
          editor.insertBlocks([line(`own${index}`, 'mine'), line(`own${index}b`, 'mine')], id, 'after');
        } else if (what === 'split') {
          type(editor, id, 'x', at);
          editor.transact((change) => change.split(change.selection.from, 2));
        } else {
          words.push(word);
          const text = textOf(editor, id);
          const changed =
            what === 'their word'
              ? [line(id, text.slice(0, at) + word + text.slice(at))]
              : [line(id, text), line(`their${index}`, word)];
          showBlocks(
            editor,
            blocks.flatMap((each) => (each.id === id ? (changed as PageBlock[]) : each)),
          );
        }
        await null;
        const text = textsOf(editor).join(' ');
        expect(words.map((each) => text.split(each).length - 1)).toEqual(words.map(() => 1));
      }
      // All own steps can still be undone, and redone after that.
      for (const _ of actions) editor.redo();
      const written = textsOf(editor);
      for (const _ of actions) editor.undo();
      const letters = (text: string) => [...text].sort().join('');
      expect(letters(textsOf(editor).join(''))).toBe(letters(`Floor.${words.join('')}`));
      for (const _ of actions) editor.redo();
      expect(textsOf(editor)).toEqual(written);
    }),
    { seed: 1, numRuns: 40, examples: [[THEIR_LINE_BETWEEN_SPLIT_LINES]] },
  );
});

it('shows exactly the new version, whatever has changed', async () => {
  const text = fc.record({
    type: fc.constant('text'),
    text: fc.constantFrom('oak ', 'oiled ', 'wall ', 'a', 'aa'),
    styles: fc.constantFrom({}, { bold: true }),
  });
  const id = fc.constantFrom('a', 'b', 'c', 'd', 'e');
  const content = fc.array(text, { maxLength: 4 });
  const paragraph = fc.record({
    id,
    type: fc.constantFrom('paragraph', 'heading', 'bulletListItem'),
    props: fc.constantFrom({}, { textAlignment: 'center' }),
    content,
  });
  const rows = fc.array(fc.constantFrom('1', '2', ''), { minLength: 1, maxLength: 3 });
  const table = fc.record({
    id,
    type: fc.constant('table'),
    props: fc.constantFrom({}, { cellFormat: '[["b"],["m"]]' }),
    content: rows.map((cells) => ({ type: 'tableContent', rows: cells.map((cell) => ({ cells: [cell, 'x'] })) })),
  });
  const nested = fc
    .record({ id, type: fc.constant('paragraph'), content, children: fc.tuple(paragraph) })
    .map((block) => ({
      ...block,
      children: block.children.map((child) => ({ ...child, id: `${child.id} in ${block.id}` })),
    }));
  const other = fc.record({ id, type: fc.constantFrom('divider', 'image') });
  const page = fc.uniqueArray(fc.oneof(paragraph, table, nested, other), {
    selector: (block) => block.id,
    minLength: 1,
  });
  await fc.assert(
    fc.property(page, page, (before, after) => {
      const [editor, expected] = [before, after].map((blocks) => open(...(blocks as PagePartialBlock[])));
      if (!editor || !expected) return;
      showBlocks(editor, expected.document as PageBlock[]);
      expect(editor.document).toEqual(expected.document);
    }),
    { numRuns: 60 },
  );
});
