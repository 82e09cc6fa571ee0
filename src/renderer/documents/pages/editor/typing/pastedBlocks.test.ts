// @vitest-environment jsdom
import { BlockNoteEditor } from '@blocknote/core';
import type { Node } from 'prosemirror-model';
import { TextSelection } from 'prosemirror-state';
import { expect, onTestFinished, test, vi } from 'vitest';
import { COPIED_LINES } from '../../../../board/text/testCopiedLines.ts';
import { cursorBetweenBlocks } from '../cursorBetweenBlocks.ts';
import { type PageEditorCore, type PagePartialBlock, pageSchema } from '../pageSchema.tsx';
import { beginUndoStep } from '../undo.ts';
import { correctedHtml } from './foreignClipboard.ts';
import { leavePastedCells, pasteBelowText } from './pastedBlocks.ts';
import { pasteIntoCells } from './pastedCells.ts';
import { emptyPastedLines } from './pastedText.ts';

/** Copied cells of a page. */
const CELLS = `<table data-pm-slice='3 3 -2 ["blockGroup",null,"blockContainer",{"id":"a"},"table",{}]'><tr><td><p>Oak</p></td></tr></table>`;
/** A whole page. */
const PAGE = `<div class="bn-block-group" data-node-type="blockGroup" data-pm-slice="0 0 []"><div data-node-type="blockOuter"><div data-node-type="blockContainer"><div data-content-type="paragraph"><p class="bn-inline-content">Ash</p></div></div></div><div data-node-type="blockOuter"><div data-node-type="blockContainer"><div data-content-type="table"><table><tr><td><p>1,200</p></td></tr></table></div></div></div></div>`;
/** A page that begins with two photos side by side. */
const PHOTOS = `<div class="bn-block-group" data-node-type="blockGroup" data-pm-slice="0 0 []"><div data-node-type="imageRow">${'<div data-node-type="blockOuter"><div data-node-type="blockContainer"><div data-content-type="image"></div></div></div>'.repeat(2)}</div><div data-node-type="blockOuter"><div data-node-type="blockContainer"><div data-content-type="paragraph"><p class="bn-inline-content">Ash</p></div></div></div></div>`;
const TABLE = '<table><tr><td>Total</td><td>1,200</td></tr></table>';

test.each<[string, string, string, string[]]>([
  ['a table in an empty line', '', TABLE, ['table', 'paragraph 3 days']],
  ['a table after text', 'Prices:', TABLE, ['paragraph Prices:', 'table', 'paragraph 3 days']],
  ['cells of a page in an empty line', '', CELLS, ['table', 'paragraph 3 days']],
  ['cells of a page after text', 'Prices:', CELLS, ['paragraph Prices:', 'table', 'paragraph 3 days']],
  ['a divider after text', 'Oak', '<hr><p>Ash</p>', ['paragraph Oak', 'divider', 'paragraph Ash3 days']],
  ['a page after text', 'Oak', PAGE, ['paragraph Oak', 'paragraph Ash', 'table', 'paragraph 3 days']],
  ['photos side by side in an empty line', '', PHOTOS, ['imageRow', 'paragraph Ash3 days']],
  ['text after text', 'Oak', '<p>, Ash</p>', ['paragraph Oak, Ash3 days']],
])('pastes %s without indenting it, and writes on below', (_, content, html, expected) => {
  vi.stubGlobal('ClipboardEvent', Event);
  const initialContent = [{ type: 'paragraph', content } as PagePartialBlock];
  const editor = BlockNoteEditor.create({ schema: pageSchema, initialContent, extensions: [pasteBelowText()] });
  editor.mount(document.body.appendChild(document.createElement('div')));
  const core = editor as unknown as PageEditorCore;
  core.setTextCursorPosition(core.document[0]?.id ?? '', 'end');
  leavePastedCells(core, () => core.pasteHTML(html, true));
  core.insertInlineContent('3 days');
  expect(core.document.map(typeAndText)).toEqual(expected);
  core.undo();
  core.undo();
  expect(core.document).toHaveLength(1);
});

test.each<[string, string, string, string[], string[]]>([
  ['lines', 'Doors ', '<p>and</p><p>Walls</p>', ['toggleListItem Doors and', 'paragraph Walls'], ['paragraph Hinges']],
  ['lines', '', '<p>Doors</p><p>Walls</p>', ['toggleListItem Doors', 'paragraph Walls'], ['paragraph Hinges']],
  [
    'indented lines',
    'Doors ',
    '<ul><li>and<ul><li>Frames</li></ul></li><li>Walls</li></ul>',
    ['toggleListItem Doors and', 'bulletListItem Walls'],
    ['bulletListItem Frames', 'paragraph Hinges'],
  ],
])('keeps the content of a closed toggle when %s are pasted behind its title "%s"', (_, title, html, titles, lines) => {
  vi.stubGlobal('ClipboardEvent', Event);
  const initialContent = [line('toggleListItem', title, [line('paragraph', 'Hinges')])];
  const editor = BlockNoteEditor.create({ schema: pageSchema, initialContent, extensions: [pasteBelowText()] });
  editor.mount(document.body.appendChild(document.createElement('div')));
  const core = editor as unknown as PageEditorCore;
  core.setTextCursorPosition(core.document[0]?.id ?? '', 'end');
  core.pasteHTML(html);
  expect(core.document.map(typeAndText)).toEqual(titles);
  expect(core.document[0]?.children.map(typeAndText)).toEqual(lines);
});

function typeAndText({ type, content }: PageEditorCore['document'][number]): string {
  return [type, ...(Array.isArray(content) ? content.map((part) => ('text' in part ? part.text : '')) : [])].join(' ');
}

const line = (type: string, content: string, children: PagePartialBlock[] = []) =>
  ({ type, content, children }) as PagePartialBlock;
const ROOMS = [
  line('heading', 'Rooms'),
  line('bulletListItem', 'Kitchen', [
    line('bulletListItem', 'Oak floor'),
    line('numberedListItem', 'Lime wall', [line('paragraph', 'Two layers')]),
  ]),
  line('toggleListItem', 'Details', [line('paragraph', 'Brass knobs')]),
  line('callout', 'Fragile'),
  line('quote', 'Warm light'),
  { type: 'imageRow', children: [{ type: 'image' }, { type: 'image' }] } as PagePartialBlock,
  line('paragraph', 'Below'),
  line('paragraph', 'Target', [line('paragraph', 'Inner target')]),
  { type: 'table', content: { type: 'tableContent', rows: [{ cells: ['Cell', 'Price'] }] } } as PagePartialBlock,
  line('paragraph', ''),
];

test.each([
  ['a heading and an item', 'Rooms', 'Kitchen'],
  ['an item and the one indented below it', 'chen', 'Oak'],
  ['a word of an indented item', 'Oak', 'Oak'],
  ['two indented items', 'Oak floor', 'Lime wall'],
  ['a line that is indented twice', 'Two layers', 'Two layers'],
  ['an indented line and one that is not', 'layers', 'Details'],
  ['a line of a toggle list', 'Brass knobs', 'Brass knobs'],
  ['a line of a toggle list and a callout', 'knobs', 'Fragile'],
  ['lines above and below photos', 'light', 'Below'],
])('pastes %s into every kind of line', (_, first, last) => {
  vi.stubGlobal('ClipboardEvent', Event);
  for (const target of ['Target', 'Inner target', 'Cell', '']) {
    const extensions = [pasteBelowText(), pasteIntoCells()];
    const editor = BlockNoteEditor.create({ schema: pageSchema, initialContent: ROOMS, extensions });
    editor.mount(document.body.appendChild(document.createElement('div')));
    const view = editor.prosemirrorView;
    const { doc } = view.state;
    const select = (from: number, to = from) =>
      view.dispatch(view.state.tr.setSelection(TextSelection.create(doc, from, to)));
    const [start, end] = [positionOf(doc, first), positionOf(doc, last) + last.length];
    select(start, end);
    const { dom } = view.serializeForClipboard(view.state.selection.content());
    select(target ? positionOf(doc, target) + 2 : TextSelection.atEnd(doc).from);
    editor.pasteHTML(dom.innerHTML, true);
    view.state.doc.check();
    expect(view.state.doc.textContent.split(doc.textBetween(start, end))).toHaveLength(3);
  }
});

test.each([
  ['above a heading', 'Rooms', 'Fragile', 'Warm light', ['callout Fragile', 'heading Rooms']],
  ['above a callout', 'Fragile', 'Rooms', 'Kitchen', ['heading Rooms', 'callout Fragile']],
  ['with an indented line below them', 'Rooms', 'Kitchen', 'Oak floor', ['bulletListItem Kitchen', 'heading Rooms']],
  ['above an empty line', '', 'Fragile', 'Warm light', ['callout Fragile', 'paragraph']],
])('pastes whole lines %s without changing types', (_, target, first, next, expected) => {
  vi.stubGlobal('ClipboardEvent', Event);
  const editor = BlockNoteEditor.create({ schema: pageSchema, initialContent: ROOMS, extensions: [pasteBelowText()] });
  editor.mount(document.body.appendChild(document.createElement('div')));
  const view = editor.prosemirrorView;
  const { doc } = view.state;
  const copied = TextSelection.create(doc, positionOf(doc, first), positionOf(doc, next));
  const { dom } = view.serializeForClipboard(copied.content());
  const cursor = target ? positionOf(doc, target) : TextSelection.atEnd(doc).from;
  view.dispatch(view.state.tr.setSelection(TextSelection.create(doc, cursor)));
  editor.pasteHTML(dom.innerHTML, true);
  const core = editor as unknown as PageEditorCore;
  const { block, prevBlock } = core.getTextCursorPosition();
  expect([prevBlock ?? block, block].map(typeAndText)).toEqual(expected);
  expect(prevBlock?.children).toEqual([]);
});

function positionOf(doc: Node, text: string): number {
  let found = -1;
  doc.descendants((node, position) => {
    if (found < 0 && node.text?.includes(text)) found = position + node.text.indexOf(text);
  });
  return found;
}

test('pastes lines below a row of images if one of them is selected, and not as columns', () => {
  vi.stubGlobal('ClipboardEvent', Event);
  const images = ['oak', 'ash'].map((id) => ({ id, type: 'image' }));
  const initialContent = [{ type: 'imageRow', children: images }] as PagePartialBlock[];
  const editor = BlockNoteEditor.create({ schema: pageSchema, initialContent, extensions: [pasteBelowText()] });
  editor.mount(document.body.appendChild(document.createElement('div')));
  editor.setTextCursorPosition('oak');
  editor.pasteHTML('<p>Doors</p><p>Walls</p>', true);
  editor.insertInlineContent('!');
  expect(editor.document).toMatchObject([{ children: images }, {}, { content: [{ text: 'Walls!' }] }]);
});

test('pastes a cut image beside the selected one in a row, and does not replace it', () => {
  vi.stubGlobal('ClipboardEvent', Event);
  const images = ['oak', 'ash', 'elm'].map((id) => ({ id, type: 'image', props: { name: id } }));
  const initialContent = [{ type: 'imageRow', children: images }] as PagePartialBlock[];
  const editor = BlockNoteEditor.create({ schema: pageSchema, initialContent, extensions: [pasteBelowText()] });
  editor.mount(document.body.appendChild(document.createElement('div')));
  editor.setTextCursorPosition('ash');
  const { dom } = editor.prosemirrorView.serializeForClipboard(editor.prosemirrorState.selection.content());
  editor.removeBlocks(['ash']);
  editor.setTextCursorPosition('elm');
  editor.pasteHTML(dom.innerHTML, true);
  const names = editor.document[0]?.children.map(({ props }) => 'name' in props && props.name);
  expect(names).toEqual(['oak', 'elm', 'ash']);
});

test.each(['callout', 'quote'])('pastes plain text into the line of a %s', (type) => {
  vi.stubGlobal('ClipboardEvent', Event);
  const initialContent = [{ id: 'line', type, content: 'Oak' } as PagePartialBlock];
  const extensions = [emptyPastedLines(), pasteBelowText()];
  const editor = BlockNoteEditor.create({ schema: pageSchema, initialContent, extensions });
  editor.mount(document.body.appendChild(document.createElement('div')));
  editor.setTextCursorPosition('line', 'end');
  editor.pasteText(', Ash');
  expect(editor.document).toMatchObject([{ type, content: [{ text: 'Oak, Ash' }] }]);
});

test('pastes a table above a line if the cursor is at its start, and writes on in that line', () => {
  vi.stubGlobal('ClipboardEvent', Event);
  const initialContent: PagePartialBlock[] = [{ id: 'line', type: 'heading', content: 'Contract' }];
  const editor = BlockNoteEditor.create({ schema: pageSchema, initialContent, extensions: [pasteBelowText()] });
  editor.mount(document.body.appendChild(document.createElement('div')));
  const core = editor as unknown as PageEditorCore;
  core.setTextCursorPosition('line', 'start');
  leavePastedCells(core, () => core.pasteHTML(TABLE, true));
  core.insertInlineContent('Our ');
  expect(core.document.map(({ type }) => type)).toEqual(['table', 'heading']);
  expect(core.getBlock('line')?.content).toMatchObject([{ text: 'Our Contract' }]);
});

test('keeps the cells that were pasted into a table when the user writes on', () => {
  vi.stubGlobal('ClipboardEvent', Event);
  const rows = [{ cells: ['', ''] }, { cells: ['', ''] }];
  const initialContent = [{ id: 'table', type: 'table', content: { type: 'tableContent', rows } } as PagePartialBlock];
  const editor = BlockNoteEditor.create({ schema: pageSchema, initialContent });
  editor.mount(document.body.appendChild(document.createElement('div')));
  const core = editor as unknown as PageEditorCore;
  core.setTextCursorPosition('table', 'start');
  leavePastedCells(core, () => core.pasteHTML('<table><tr><td>Oak</td><td>12</td></tr></table>', true));
  core.insertInlineContent('0');
  expect(core.domElement?.querySelector('table')?.textContent).toBe('Oak120');
});

test('undoes a pasted table and the new line below it in one step, even if the table was slow to appear', () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  vi.stubGlobal('ClipboardEvent', Event);
  const initialContent: PagePartialBlock[] = ['Intro', ''].map((content) => ({ type: 'paragraph', content }));
  const extensions = [pasteBelowText(), cursorBetweenBlocks()];
  const editor = BlockNoteEditor.create({ schema: pageSchema, initialContent, extensions });
  editor.mount(document.body.appendChild(document.createElement('div')));
  const core = editor as unknown as PageEditorCore;
  core.setTextCursorPosition(core.document[1]?.id ?? '', 'end');
  const table = '<table><tr><td>Oak</td><td>12</td></tr><tr><td>Door</td><td>2</td></tr></table>';
  leavePastedCells(core, () => {
    core.pasteHTML(`<p>Kitchen notes</p>${table}`, true);
    vi.setSystemTime(Date.now() + 1_000);
  });
  expect(core.document.map(({ type }) => type)).toEqual(['paragraph', 'paragraph', 'table', 'paragraph']);
  core.undo();
  expect(core.document.map(({ type }) => type)).toEqual(['paragraph', 'paragraph']);
});

test('undoes a paste without the text that was typed right before it', () => {
  vi.stubGlobal('ClipboardEvent', Event);
  const editor = BlockNoteEditor.create({ schema: pageSchema });
  editor.mount(document.body.appendChild(document.createElement('div')));
  const core = editor as unknown as PageEditorCore;
  core.insertInlineContent('Prices: ');
  beginUndoStep(core);
  core.pasteHTML('<p>Oak</p>', true);
  core.undo();
  expect(core.domElement?.textContent).toBe('Prices: ');
});

test.each(COPIED_LINES)('keeps the lines of %s', (html, lines) => {
  vi.stubGlobal('ClipboardEvent', Event);
  const editor = BlockNoteEditor.create({ schema: pageSchema });
  editor.mount(document.body.appendChild(document.createElement('div')));
  const corrected = correctedHtml({ html, text: '' }, false);
  editor.pasteHTML(corrected, true);
  const { doc } = editor.prosemirrorState;
  expect(doc.textBetween(0, doc.content.size, '\n', '\n').split(/\n+/).filter(Boolean)).toEqual(lines);
  // The corrected content is pasted again, so it must not change any more.
  expect(correctedHtml({ html: corrected, text: '' }, false)).toBe(corrected);
});
