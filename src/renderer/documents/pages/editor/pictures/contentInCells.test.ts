// @vitest-environment jsdom
import { BlockNoteEditor } from '@blocknote/core';
import { TextSelection } from 'prosemirror-state';
import { expect, test, vi } from 'vitest';
import { cellLines } from '../layout/cellLines.ts';
import { type PageEditorCore, type PagePartialBlock, pageSchema } from '../pageSchema.tsx';
import { imagesInCells } from './contentInCells.ts';
import { pasteWithPictures } from './incomingContent.ts';

const url = `tarvexbrd-asset:${'a'.repeat(64)}`;
const block = (content: string) =>
  `<div data-node-type="blockOuter"><div data-node-type="blockContainer">${content}</div></div>`;
const text = (words: string) =>
  block(`<div data-content-type="paragraph"><div class="bn-inline-content">${words}</div></div>`);
const image = block(`<div data-content-type="image" data-url="${url}" data-name="oak" data-caption="Floor"></div>`);
const table = block('<div data-content-type="table"><table><tr><td><p>1</p></td></tr></table></div>');
const estimate = block('<div data-content-type="estimate"></div>');

test.each([
  ['an image', image, '12inlineImage|Floor0', []],
  ['a text and an image', text('Oak') + image, '12Oak|inlineImage|Floor0', []],
  ['a text and a table', text('Oak') + table, '120', ['paragraph', 'table']],
  ['an estimate', estimate, '120', ['estimate']],
])('keeps %s that is pasted into a cell', (_case, content, cell, below) => {
  // jsdom does not have this class, which the editor needs to paste blocks.
  vi.stubGlobal('ClipboardEvent', Event);
  const rows = [{ cells: ['120', 'Door'] }];
  const editor = BlockNoteEditor.create({
    schema: pageSchema,
    initialContent: [{ type: 'table', content: { type: 'tableContent', rows } } as PagePartialBlock],
    extensions: [cellLines(), imagesInCells()],
  });
  editor.mount(document.body.appendChild(document.createElement('div')));
  // Between the digits of "120".
  editor.transact((change) => change.setSelection(TextSelection.create(change.doc, 8)));
  const html = `<div data-node-type="blockGroup">${content}</div>`;
  const getData = (type: string) => (type === 'blocknote/html' ? html : '');
  const clipboardData = { types: ['blocknote/html'], getData, files: [] };
  if (!pasteWithPictures({ clipboardData } as never, editor as unknown as PageEditorCore)) editor.pasteHTML(html, true);
  const shown: string[] = [];
  editor.prosemirrorState.doc.descendants((node) => {
    if (node.type.name !== 'tableCell' || shown.length > 0) return;
    shown.push(node.textBetween(0, node.content.size, '', ({ type }) => (type.name === 'hardBreak' ? '|' : type.name)));
  });
  expect(shown).toEqual([cell]);
  expect(editor.document.slice(1).map(({ type }) => type)).toEqual(below);
});
