// @vitest-environment jsdom
import { BlockNoteEditor, selectedFragmentToHTML } from '@blocknote/core';
import { BlockNoteViewRaw } from '@blocknote/react';
import { TextSelection } from 'prosemirror-state';
import { CellSelection } from 'prosemirror-tables';
import { createElement } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { type PagePartialBlock, pageSchema } from '../pageSchema.tsx';
import { copyWithPictures } from './copyWithPictures.ts';

/**
 * Only sources that begin with data: count as loaded when images are embedded, so the prefix
 * matters here and the rest is arbitrary.
 */
const OAK = 'data:image/png;base64,oak';

/** The browser's clipboard, which jsdom does not have. */
function clipboard() {
  const data = new Map<string, string>();
  return {
    // This is a getter, so that it also lists types written after the event was created. Embedding
    // reads it to find out whether the editor has written its own format.
    get types() {
      return [...data.keys()];
    },
    clearData: () => data.clear(),
    getData: (type: string) => data.get(type) ?? '',
    setData: (type: string, text: string) => void data.set(type, text),
  };
}

// Read-only pages only appear with copy. That case takes a separate path, which writes the formats
// itself instead of relying on the editor.
test.each([
  ['copy', true],
  ['cut', true],
  ['copy', false],
])('embeds the images for other programs on %s (editable: %s)', async (type, isEditable) => {
  const blocks = [
    { type: 'paragraph', content: 'Floor' },
    { type: 'image', props: { url: 'tarvexbrd-asset:oak', name: 'oak.jpg' } },
    { type: 'image', props: { url: 'tarvexbrd-asset:missing', name: 'missing.jpg' } },
    { type: 'paragraph', content: 'Wall' },
  ] as PagePartialBlock[];
  const editor = BlockNoteEditor.create({
    schema: pageSchema,
    initialContent: blocks,
    extensions: [copyWithPictures()],
    // Only the first image gets a data: address. The other one stays out of the map of loaded
    // images, so its copy becomes a span with the file name.
    resolveFileUrl: async (url) => (url.endsWith('oak') ? OAK : ''),
  });
  editor.mount(document.body.appendChild(document.createElement('div')));
  // The loaded addresses are read from the DOM at the moment of the event, so the image has to be
  // rendered before it.
  await expect.poll(() => editor.domElement?.innerHTML).toContain(OAK);
  editor.isEditable = isEditable;
  editor.setSelection(editor.document[0]!, editor.document[3]!);
  // The read-only path also checks the browser's selection, and gives up if that is collapsed or
  // outside the text. The selection of the editor alone is not enough.
  if (!isEditable) getSelection()?.selectAllChildren(editor.domElement!);
  const clipboardData = clipboard();
  // The capturing listener notes the images and the selection first, then the editor fills the
  // data, and finally the embedding listener rewrites it.
  editor.domElement?.dispatchEvent(Object.assign(new Event(type, { cancelable: true }), { clipboardData }));
  expect(clipboardData.getData('text/html')).toContain(`src="${OAK}"`);
  // Boards and slides read the images that are still loading.
  expect(clipboardData.getData('text/html')).toMatch(/<span data-asset-id="missing"[^>]*>missing.jpg<\/span>/);
  expect(clipboardData.getData('text/html') + clipboardData.getData('text/plain')).not.toContain('tarvexbrd-asset');
  // Pages in other projects need the stored image.
  expect(clipboardData.getData('blocknote/html')).toContain('tarvexbrd-asset:oak');
  expect(clipboardData.types).toContain('tarvexbrd/page-project');
});

test('copies any part of a table with merged cells', () => {
  const cell = (content: string, rowspan = 1) => ({ type: 'tableCell', content, props: { rowspan } });
  // As a grid, the rows are a b c, d b e and d b f. The last row only has f as a cell of its own,
  // because b and d reach into it from above.
  const rows = [[cell('a'), cell('b', 3), cell('c')], [cell('d', 2), cell('e')], [cell('f')]];
  const table = { type: 'table', content: { type: 'tableContent', rows: rows.map((cells) => ({ cells })) } };
  const blocks = [{ type: 'paragraph', content: 'Above' }, table, { type: 'paragraph', content: 'Below' }];
  const editor = BlockNoteEditor.create({
    schema: pageSchema,
    initialContent: blocks as PagePartialBlock[],
    extensions: [copyWithPictures()],
  });
  editor.mount(document.body.appendChild(document.createElement('div')));
  const places: { text: string; cell: number | null; start: number }[] = [];
  editor.prosemirrorState.doc.descendants((node, position, parent) => {
    const isInCell = parent?.type.name === 'tableCell';
    // A cell begins one position before its first paragraph, and that is the position a cell
    // selection needs. The text begins one position after the start of its block.
    if (node.isTextblock && node.textContent)
      places.push({ text: node.textContent, cell: isInCell ? position - 1 : null, start: position + 1 });
  });
  // The tests share one document, and the read-only case above leaves a browser selection behind.
  getSelection()?.removeAllRanges();
  const copied: Record<string, string> = {};
  // Eight texts, each paired with itself and all later ones, give 36 selections.
  for (const [index, first] of places.entries())
    for (const last of places.slice(index)) {
      editor.transact((change) => {
        // Two ends within the table select a rectangle of cells. If one end is outside, the
        // selection is a text selection that runs from the start of the first text to the end of
        // the last.
        const isArea = first.cell !== null && last.cell !== null;
        const selection = isArea
          ? CellSelection.create(change.doc, first.cell ?? 0, last.cell ?? 0)
          : TextSelection.create(change.doc, first.start, last.start + last.text.length);
        change.setSelection(selection as never);
      });
      // People often copy a selection twice.
      const [, clipboardData] = [clipboard(), clipboard()].map((data) => {
        const event = Object.assign(new Event('copy', { cancelable: true }), { clipboardData: data });
        editor.domElement?.dispatchEvent(event);
        return data;
      }) as [unknown, ReturnType<typeof clipboard>];
      // Only the second copy is checked. It goes wrong if the first one changes the selection or
      // the table.
      const { body } = new DOMParser().parseFromString(clipboardData.getData('text/html'), 'text/html');
      // Cells are joined by commas and rows by slashes, with the row span after the text if it is
      // above 1. An empty cell that spans two rows is written as 2.
      const lines = [...body.querySelectorAll('tr')].map(({ cells }) =>
        [...cells].map(({ textContent, rowSpan }) => textContent + (rowSpan > 1 ? rowSpan : '')).join(),
      );
      copied[`${first.text}-${last.text}`] = lines.join('/') || (body.textContent ?? '');
    }
  // Rows without a cell of their own are dropped, and spans shrink to match. From a to b, the area
  // covers three rows, but the third has neither a nor a new cell, so b shrinks from 3 to 2 and d
  // from 2 to 1. From e on, two empty cells with a span of 2 hold the columns of d and b, so that
  // e and f stay in the third one.
  expect(copied).toMatchObject({
    'a-d': 'a/d',
    'b-b': 'b',
    'a-b': 'a,b2/d',
    'Above-b': 'a,b',
    'Above-e': 'a,b2,c/d,e',
    'b-Below': ',b3,c/d2,e/f',
    'e-Below': '2,2,e/f',
  });
  // Every other pair must at least copy something. Comparing with an empty list shows the failing
  // pairs by name.
  expect(Object.entries(copied).filter(([, content]) => !content)).toEqual([]);
});

test('embeds the image of a block that is dragged by its handle', async () => {
  const editor = BlockNoteEditor.create({
    schema: pageSchema,
    initialContent: [{ type: 'image', props: { url: 'tarvexbrd-asset:oak' } } as PagePartialBlock],
    extensions: [copyWithPictures()],
    resolveFileUrl: async () => OAK,
  });
  editor.mount(document.body.appendChild(document.createElement('div')));
  await expect.poll(() => editor.domElement?.innerHTML).toContain(OAK);
  const handle = document.body.appendChild(document.createElement('button'));
  const dataTransfer = clipboard();
  // The handle is outside the editor's element and fills the data itself. The event has to bubble,
  // so that the listener on the root embeds the image after this one has run.
  handle.addEventListener('dragstart', () => {
    // The content does not matter, but without this type the embedding stops before it changes
    // anything.
    dataTransfer.setData('blocknote/html', '<div></div>');
    dataTransfer.setData('text/html', '<img src="tarvexbrd-asset:oak">');
  });
  handle.dispatchEvent(Object.assign(new Event('dragstart', { bubbles: true }), { dataTransfer }));
  expect(dataTransfer.getData('text/html')).toContain(`src="${OAK}"`);
  expect(dataTransfer.types).toContain('tarvexbrd/page-project');
});

test('keeps a seal in its line when the line is copied', async () => {
  const seal = { type: 'inlineImage', props: { url: 'tarvexbrd-asset:seal', name: 'seal.png', previewWidth: 48 } };
  const line = { type: 'paragraph', content: ['Signed: Mina Kim ', seal, ' Client: Hana Kim'] };
  const blocks = [{ type: 'paragraph', content: 'Contract' }, line] as PagePartialBlock[];
  const editor = BlockNoteEditor.create({ schema: pageSchema, initialContent: blocks });
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  // This test renders the editor with React instead of mounting it directly. Rendering is
  // asynchronous, hence the wait below.
  root.render(createElement(BlockNoteViewRaw, { editor: editor as never }));
  await expect.poll(() => editor.domElement?.isConnected).toBe(true);
  const [title, signed] = editor.document;
  editor.setSelection(title!, signed!);
  const { clipboardHTML } = selectedFragmentToHTML(editor.prosemirrorView, editor);
  const pasted = editor.tryParseHTMLToBlocks(clipboardHTML);
  // Copying and parsing again must return the same content, with the seal between the two pieces
  // of text rather than in a block of its own.
  expect(pasted.map(({ content }) => content)).toEqual([title!.content, signed!.content]);
  root.unmount();
});

test('copies the numbers of a list as the page shows them', () => {
  const item = (content: string, ...children: object[]) => ({ type: 'numberedListItem', content, children });
  const text = (content: string) => ({ type: 'paragraph', content });
  const blocks = [item('Term', text('30 days')), item('Price', item('Deposit')), item('Warranty'), text('Signature')];
  const editor = BlockNoteEditor.create({
    schema: pageSchema,
    initialContent: blocks as PagePartialBlock[],
    extensions: [copyWithPictures()],
  });
  editor.mount(document.body.appendChild(document.createElement('div')));
  // The selection ends at the signature each time, so only the first list item varies. Index 2 is
  // the third item, whose number has to stay 3 although the copy begins with it.
  const copyFrom = (index: number) => {
    editor.setSelection(editor.document[index]!, editor.document[3]!);
    const clipboardData = clipboard();
    editor.domElement?.dispatchEvent(Object.assign(new Event('copy', { cancelable: true }), { clipboardData }));
    return clipboardData;
  };
  // The nested list counts from 1 again and is indented, while the paragraph below the first item
  // gets no number and doesn't interrupt the count.
  expect(copyFrom(0).getData('text/plain')).toBe('1. Term\n30 days\n2. Price\n  1. Deposit\n3. Warranty\nSignature');
  expect(copyFrom(2).getData('text/plain')).toBe('3. Warranty\nSignature');
  expect(copyFrom(2).getData('text/html')).toContain('<ol start="3"><li value="3">');
});

test('pastes cut cells where they were', () => {
  // Pasting HTML creates a ClipboardEvent, which jsdom does not have.
  vi.stubGlobal('ClipboardEvent', Event);
  const rows = [
    ['Oak', '12', 'a'],
    ['Ash', '15', 'b'],
    ['Sum', '', ''],
  ].map((cells) => ({ cells }));
  const editor = BlockNoteEditor.create({
    schema: pageSchema,
    initialContent: [{ type: 'table', content: { type: 'tableContent', rows } }],
    extensions: [copyWithPictures()],
  });
  editor.mount(document.body.appendChild(document.createElement('div')));
  const cells: number[] = [];
  editor.prosemirrorState.doc.descendants((node, position) => {
    if (node.type.name === 'tableCell') cells.push(position);
  });
  const before = editor.prosemirrorState.doc.toString();
  // Indices count the cells row by row. The first two pairs are the same area, 12 and 15, selected
  // downwards and upwards, and the third is the whole second row. The cursor has to end up in the
  // top left cell in each case.
  for (const [first, last] of [
    [1, 4],
    [4, 1],
    [3, 5],
  ]) {
    editor.transact((change) =>
      change.setSelection(CellSelection.create(change.doc, cells[first ?? 0] ?? 0, cells[last ?? 0])),
    );
    const clipboardData = clipboard();
    editor.domElement?.dispatchEvent(Object.assign(new Event('cut', { cancelable: true }), { clipboardData }));
    // Without this check, the test would also pass if neither cutting nor pasting did anything.
    expect(editor.prosemirrorState.doc.toString()).not.toBe(before);
    // The paste starts at the cursor, which cutting has moved to the first cell. It restores the
    // table, so the positions collected above stay valid for the next pair.
    editor.pasteHTML(clipboardData.getData('blocknote/html'), true);
    expect(editor.prosemirrorState.doc.toString()).toBe(before);
  }
});
