// @vitest-environment jsdom
import { BlockNoteEditor } from '@blocknote/core';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { setCurrentAccount } from '../../../../bridge/account.ts';
import { pages } from '../../state/index.ts';
import { type PageEditorCore, pageSchema } from '../pageSchema.tsx';
import { takeOutsideContent } from './outsideContent.ts';

const copyImage = vi.fn(async (channel: string, { url }: { url: string }) => {
  if (channel === 'asset:save') return { assetId: 'saved', assetObjectId: 'object', r2Key: 'key' };
  if (!url.includes('oak')) throw new Error('not found');
  return { assetId: 'oak' };
});
const OAK = '<img src="https://shop.example/oak.jpg">';
const GONE = '<img src="https://shop.example/gone.jpg">';
const EMBEDDED = `data:image/png;base64,${btoa('GIF89a')}${'AAAA'.repeat(100)}`;

beforeEach(() => {
  // Node.js does not have these functions yet.
  Object.assign(Uint8Array, { fromBase64: (text: string) => Uint8Array.from(Buffer.from(text, 'base64')) });
  Object.assign(Uint8Array.prototype, { toBase64: () => 'png' });
  vi.stubGlobal('tarvexbrdBridge', { invoke: copyImage, flags: {} });
  setCurrentAccount({ userId: 'user', sessionIncarnation: 1 });
  vi.spyOn(console, 'warn').mockReturnValue();
});
afterEach(() => {
  vi.unstubAllGlobals();
  copyImage.mockClear();
});

function openEditor(): PageEditorCore {
  const initialContent = ['first', 'second'].map((id) => ({ id, type: 'paragraph' as const, content: id }));
  const editor = BlockNoteEditor.create({ schema: pageSchema, initialContent });
  editor.mount(document.body.appendChild(document.createElement('div')));
  return editor as unknown as PageEditorCore;
}

function take(editor: PageEditorCore, data: Record<string, string>): boolean {
  const transfer = { types: Object.keys(data), getData: (type: string) => data[type] ?? '', files: [] };
  return takeOutsideContent(editor, transfer as never);
}

const shown = ({ document: blocks }: PageEditorCore) =>
  blocks.map(({ props, content }) =>
    'url' in props ? props.url : Array.isArray(content) && content.map((part) => 'text' in part && part.text).join(''),
  );

test('inserts copies of external images where the user has pasted them, and leaves out those that fail', async () => {
  const editor = openEditor();
  expect(take(editor, { 'text/html': `${OAK}<p>Oak</p>${GONE}${OAK}` })).toBe(true);
  // The user continues to write while the images are copied.
  editor.setTextCursorPosition('second', 'end');
  await vi.waitUntil(() => editor.document.length > 3);
  editor.insertInlineContent('!');
  expect(shown(editor)).toEqual(['first', 'tarvexbrd-asset:oak', 'Oak', 'tarvexbrd-asset:oak', 'second!']);
  expect(copyImage).toHaveBeenCalledTimes(2);
});

test.each([
  ['Markdown', { 'text/plain': '![oak](https://shop.example/oak.jpg)' }, 'oak'],
  ['an address', { 'text/uri-list': '# from the shop\r\nhttps://shop.example/oak.jpg' }, 'oak'],
  ['HTML that contains it', { 'text/html': `<img src="${EMBEDDED}">` }, 'saved'],
  [
    'blocks of another project',
    {
      'blocknote/html': '<div data-content-type="image" data-url="tarvexbrd-asset:ash"></div>',
      'text/html': `<img data-asset-id="ash" src="${EMBEDDED}">`,
      'tarvexbrd/page-project': 'other',
    },
    'saved',
  ],
])('copies the image of %s', async (_case, data, assetId) => {
  pages.store.setState({ activeBoardId: 'own' as never });
  const editor = openEditor();
  expect(take(editor, data)).toBe(true);
  await vi.waitUntil(() => shown(editor).includes(`tarvexbrd-asset:${assetId}`));
});

test('keeps the photos in the cells of a price list', async () => {
  const editor = openEditor();
  take(editor, { 'text/html': `<table><tr><td>${OAK}</td><td>12,000</td></tr></table>` });
  await vi.waitUntil(() => editor.document.length > 2);
  const photo = { type: 'inlineImage', props: { url: 'tarvexbrd-asset:oak' } };
  expect(editor.document[1]?.content).toMatchObject({ rows: [{ cells: [{ content: [photo] }, {}] }] });
});

test('inserts nothing if the account changes meanwhile', async () => {
  const editor = openEditor();
  take(editor, { 'text/html': `<p>Oak</p>${OAK}` });
  setCurrentAccount({ userId: 'other', sessionIncarnation: 2 });
  await vi.waitUntil(() => copyImage.mock.settledResults.length > 0);
  await new Promise((resolve) => setTimeout(resolve));
  expect(shown(editor)).toEqual(['first', 'second']);
});

test.each([
  ['text without images', { 'text/html': '<p>Oak</p>' }],
  ['placeholders of images', { 'text/html': '<img src="data:image/gif;base64,R0lGODlhAQABAAAAACw=">' }],
  ['blocks of the same project', { 'blocknote/html': '<p>Oak</p>', 'text/html': OAK, 'tarvexbrd/page-project': 'own' }],
])('leaves %s to the editor', (_case, data) => {
  pages.store.setState({ activeBoardId: 'own' as never });
  expect(take(openEditor(), data)).toBe(false);
});
