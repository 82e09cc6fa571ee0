// @vitest-environment jsdom
import { BlockNoteEditor } from '@blocknote/core';
import * as fc from 'fast-check';
import { TextSelection } from 'prosemirror-state';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { PageBlock } from '../../../../shared/pages/pageBlocks.ts';
import { normalizeEstimateData, serializeEstimateData } from '../../../../shared/pages/pageEstimateContract.ts';
import { changeWithoutUndo, clearHistory, keepForeignText } from './foreignText.ts';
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
  const others = [line('floor', 'Floor: oak, oiled'), end as PagePartialBlock, line('walls', 'Walls: lime')];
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

it.each<[change: string, block: object, left: string]>([
  ['ticked the item', { props: { checked: true } }, ''],
  ['aligned the line', { props: { textAlignment: 'center' } }, ''],
  ['corrected the text', { content: 'Floor: oak' }, 'Floor: oak'],
])('can still undo own edits after a colleague has %s', (_change, block, left) => {
  const editor = open({ id: 'floor', type: 'checkListItem' }, line('walls', ''));
  type(editor, 'walls', 'Walls');
  type(editor, 'floor', 'Flor: oak');
  const [floor, ...others] = editor.document;
  showBlocks(editor, [{ ...floor, ...block }, ...others] as PageBlock[]);
  for (const _ of 'ab') editor.undo();
  expect(textsOf(editor).slice(0, 2)).toEqual([left, '']);
});

it('does not remove a moved block with undo after a colleague has deleted its old place', () => {
  const editor = open(line('sofa', 'Sofa'), line('lamp', 'Lamp'), line('desk', 'Desk'), line('end', 'End'));
  type(editor, 'end', '!');
  vi.advanceTimersByTime(5_000);
  editor.setTextCursorPosition('lamp');
  for (const _ of 'ab') editor.moveBlocksDown();
  showBlocks(editor, editor.document.filter(({ id }) => id === 'lamp' || id === 'end') as PageBlock[]);
  editor.undo();
  expect(textsOf(editor)).toEqual(['End', 'Lamp']);
});

/** Empty blocks of all kinds that a colleague can fill in. */
const EMPTY_BLOCKS: readonly object[] = [
  ...['paragraph', 'heading', 'quote', 'bulletListItem', 'checkListItem', 'callout', 'codeBlock'].map((type) => ({
    type,
  })),
  { type: 'toggleListItem', children: [{ type: 'paragraph' }] },
  { type: 'table', content: { type: 'tableContent', rows: Array(3).fill({ cells: ['', ''] }) } },
  { type: 'image' },
  { type: 'imageRow', children: [{ type: 'image' }, { type: 'image' }] },
  { type: 'estimate' },
];

const flatten = (blocks: readonly PageBlock[]): PageBlock[] =>
  blocks.flatMap((block) => [block, ...flatten(block.children ?? [])]);

/** Adds a word to a block as a colleague would, or changes its look. Returns false if it can't contain words. */
function fillIn(block: PageBlock, word: string, place: number): boolean {
  const { type, props = {}, content } = block;
  if (type === 'image') block.props = { ...props, caption: props.caption + word };
  else if (type === 'estimate') {
    const data = normalizeEstimateData(props.data);
    block.props = { ...props, data: serializeEstimateData({ ...data, notes: data.notes + word }) };
  } else if (type === 'table') {
    const { rows } = content as { rows: { cells: { content: object[] }[] }[] };
    rows[place % rows.length]?.cells[place % 2]?.content.push({ type: 'text', text: word, styles: {} });
  } else if (Array.isArray(content)) {
    const text = { type: 'text', text: word, styles: {} };
    const isLink = place % 3 === 0 && type !== 'codeBlock';
    content.push(isLink ? { type: 'link', href: 'https://shop.example', content: [text] } : text);
    if (type === 'checkListItem') block.props = { ...props, checked: true };
    if (type === 'callout') block.props = { ...props, tone: 'warning' };
  } else return false;
  return true;
}

/** The user inserts an empty block, the colleague fills it in, and the user undoes too much. */
const undoTooMuch = (place: number) =>
  ['add', 'theirs', 'write', 'undo', 'undo'].map((what) => ({ what, block: what === 'theirs' ? 1 : 0, place }));

it('keeps late images and everything that a colleague has filled in, whatever the user undoes and redoes', async () => {
  const what = fc.constantFrom(
    'write',
    'split',
    'add',
    'add',
    'remove',
    'undo',
    'undo',
    'redo',
    'theirs',
    'their line',
    'late image',
  );
  const action = fc.record({ what, block: fc.nat(99), place: fc.nat(30) });
  await fc.assert(
    fc.asyncProperty(fc.array(action, { minLength: 5, maxLength: 30 }), async (actions) => {
      const editor = open(line('first', 'Floor.'), line('end', ''));
      /** The words of the colleague and the names of late images, with the type and look of the blocks that contain them. */
      const filledIn = new Map<string, string>();
      const read = () => flatten(structuredClone(editor.document) as PageBlock[]);
      const lookOf = ({ type, props, content }: PageBlock) =>
        JSON.stringify([type, props, type === 'table' && content]);
      for (const [index, { what, block, place }] of actions.entries()) {
        vi.advanceTimersByTime(5_000);
        const page = structuredClone(editor.document) as PageBlock[];
        const blocks = flatten(page);
        const chosen = blocks[block % blocks.length] as PageBlock;
        const lines = blocks.filter(({ type }) => type === 'paragraph');
        const { id = '' } = lines[block % lines.length] ?? {};
        const at = place % (textOf(editor, id).length + 1);
        // One letter, so that the user can't write in the middle of it.
        const word = String.fromCharCode(0x4e00 + index);
        if (what === 'write' && id) type(editor, id, `own${index} `, at);
        else if (what === 'undo') editor.undo();
        else if (what === 'redo') editor.redo();
        else if (what === 'add' && id) {
          const [added] = editor.insertBlocks([line(`own${index}`, '')], id, 'after');
          vi.advanceTimersByTime(5_000);
          if (added) editor.updateBlock(added, EMPTY_BLOCKS[place % EMPTY_BLOCKS.length] as PagePartialBlock);
        } else if (what === 'remove' && id) {
          editor.removeBlocks([chosen.id ?? '']);
          editor.undo();
          expect(editor.document).toEqual(page);
          // Otherwise, a redo would remove the block again.
          type(editor, id, 'x', at);
        } else if (what === 'split' && id) {
          type(editor, id, 'x', at);
          editor.transact((change) => change.split(change.selection.from, 2));
        } else if (what === 'their line') {
          page.splice(place % (page.length + 1), 0, line(`their${index}`, word) as PageBlock);
          showBlocks(editor, page);
          filledIn.set(word, '');
        } else if (what === 'late image' && id) {
          const image = { type: 'image', props: { name: word } } as PagePartialBlock;
          changeWithoutUndo(editor, () => editor.insertBlocks([image], id, 'after'));
          filledIn.set(word, '');
        } else if (what === 'theirs' && fillIn(chosen, word, place)) {
          showBlocks(editor, page);
          filledIn.set(word, '');
        }
        await null;
        const shown = read();
        const changes = ['theirs', 'their line', 'late image'].includes(what);
        for (const [theirs, look] of filledIn) {
          const places = shown.filter(({ children: _, ...own }) => JSON.stringify(own).includes(theirs));
          expect(places, theirs).toHaveLength(1);
          const current = lookOf(places[0] as PageBlock);
          if (changes) filledIn.set(theirs, current);
          else expect(current).toBe(look);
        }
      }
      // What the user writes after that can still be undone and redone.
      const before = editor.document;
      const { id = '' } = read().find(({ type }) => type === 'paragraph') ?? {};
      if (!id) return;
      for (const text of ['one', 'two']) type(editor, id, text);
      const written = editor.document;
      for (const _ of 'ab') editor.undo();
      expect(editor.document).toEqual(before);
      for (const _ of 'ab') editor.redo();
      expect(editor.document).toEqual(written);
    }),
    { seed: 1, numRuns: 100, examples: EMPTY_BLOCKS.map((_, place) => [undoTooMuch(place)]) },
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
