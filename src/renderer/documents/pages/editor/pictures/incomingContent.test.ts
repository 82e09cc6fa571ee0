// @vitest-environment jsdom
import { BlockNoteEditor, getNodeById } from '@blocknote/core';
import { notifications } from '@mantine/notifications';
import type { Node } from 'prosemirror-model';
import { AllSelection, NodeSelection, TextSelection } from 'prosemirror-state';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { PageRecord } from '../../../../../shared/channels/pages.ts';
import { setCurrentAccount } from '../../../../bridge/account.ts';
import { i18n } from '../../../../locales/index.ts';
import { untilImported } from '../../../../project/files/runningImports.ts';
import { pages } from '../../state/index.ts';
import { waitForInserts } from '../../state/pictureInserts.ts';
import { cursorAt } from '../cursorBetweenBlocks.ts';
import { type PageEditorCore, pageSchema } from '../pageSchema.tsx';
import { insertItems } from '../slashMenu.tsx';
import { emptyLines } from '../typing/emptyLines.ts';
import { undo } from '../undo.ts';
import { dropWithPictures, pasteWithPictures } from './incomingContent.ts';
import { choosePictureFor } from './insertPictures.ts';

/**
 * Addresses that the fake bridge can copy, with the asset id it answers. Any other address makes
 * copyImage throw, which is how gone.jpg fails. An entry that a test adds stays for the tests
 * after it, because nothing here resets the map.
 */
const copies = new Map([['https://shop.example/oak.jpg', 'oak']]);
/**
 * Answers the bridge calls in most tests. Saving bytes gives an id made from the base64 text, so
 * it is `saved-png` while toBase64 is replaced below. Every other channel is treated as a copy by
 * address, without looking at the name of the channel.
 */
const copyImage = vi.fn(async (channel: string, { url, base64Data }: { url: string; base64Data?: string }) => {
  if (channel === 'asset:save') return { assetId: `saved-${base64Data}`, assetObjectId: 'object', r2Key: 'key' };
  const assetId = copies.get(url);
  if (!assetId) throw new Error('not found');
  return { assetId };
});

const IMAGE = 'GIF89a';
/**
 * The six characters of IMAGE encode to eight base64 characters without padding, so more groups
 * can follow directly. The 100 groups add 300 bytes, which makes 306 in total. The size matters: a
 * tiny data address is expected to be left to the editor as a placeholder in a test further down.
 */
const EMBEDDED = `data:image/png;base64,${btoa(IMAGE)}${'AAAA'.repeat(100)}`;

beforeEach(() => {
  // Node.js does not have these functions yet.
  Object.assign(Uint8Array, { fromBase64: (text: string) => Uint8Array.from(Buffer.from(text, 'base64')) });
  // The result ignores the bytes, so every saved image gets the id `saved-png`, whatever it
  // contains.
  Object.assign(Uint8Array.prototype, { toBase64: () => 'png' });
  globalThis.tarvexbrdBridge = { invoke: copyImage, flags: {} } as never;
  setCurrentAccount({ userId: 'user', sessionIncarnation: 1 });
  vi.spyOn(console, 'warn').mockReturnValue();
});
afterEach(() => {
  globalThis.tarvexbrdBridge = undefined;
  // Removes the ClipboardEvent class that some tests add. Spies are not restored by this, so a
  // test that replaces something which others need has to restore it itself.
  vi.unstubAllGlobals();
  // Forgets the recorded calls but keeps the implementation, so that call counts start at zero in
  // the next test.
  copyImage.mockClear();
});

/**
 * Creates a mounted page with two paragraphs whose id is also their text, so tests can name a
 * block and recognise it in the result by the same word.
 */
function openEditor(): PageEditorCore {
  const paragraphs = ['first', 'second'].map((id) => ({ id, type: 'paragraph' as const, content: id }));
  const editor = BlockNoteEditor.create({
    schema: pageSchema,
    initialContent: paragraphs,
    extensions: [emptyLines()],
  });
  editor.mount(document.body.appendChild(document.createElement('div')));
  return editor as unknown as PageEditorCore;
}

/**
 * Has just the parts of a paste event that the tests need. A missing type gives an empty string,
 * as in a browser, but a type with an empty value is still listed in `types`; the test for the
 * editor's own content relies on that.
 */
const clipboard = (data: Record<string, string>, files: File[] = []) =>
  ({ clipboardData: { types: Object.keys(data), getData: (type: string) => data[type] ?? '', files } }) as never;

/**
 * Gives one string for each block at the top level: the address of an image, or the joined text of
 * another block. Nested blocks are left out, and a table would throw here because its content is
 * not an array.
 */
const shown = (editor: PageEditorCore) =>
  editor.document.map(({ type, content, props }) =>
    type === 'image'
      ? (props as { url: string }).url
      : (content as { text: string }[]).map(({ text }) => text).join(''),
  );

test('replaces external images with copies at the position where the user pasted them', async () => {
  const editor = openEditor();
  editor.setTextCursorPosition('first', 'end');
  const image = '<img src="https://shop.example/oak.jpg">';
  // Four parts, of which the third can not be copied: an image, a text, a missing image and the
  // first image again.
  const html = `${image}<p>Oak</p><img src="https://shop.example/gone.jpg">${image}`;
  // The result `true` means that the paste is handled here; `false` leaves it to the editor.
  expect(pasteWithPictures(clipboard({ 'text/html': html }), editor)).toBe(true);
  // The user continues typing while the images are copied.
  editor.setTextCursorPosition('second', 'end');
  // The page starts with two blocks, so more than three means that the pasted ones have arrived
  // together with their images.
  await vi.waitUntil(() => editor.document.length > 3);
  editor.insertInlineContent('!');
  expect(shown(editor).filter(Boolean)).toEqual([
    'first',
    'tarvexbrd-asset:oak',
    'Oak',
    'tarvexbrd-asset:oak',
    'second!',
  ]);
  // There are three images but two different addresses. The repeated one is requested once, and
  // the missing one accounts for the other call.
  expect(copyImage).toHaveBeenCalledTimes(2);
});

test('continues after the pasted content, so that the next one comes below it', async () => {
  const editor = openEditor();
  editor.setTextCursorPosition('first', 'end');
  const image = '<img src="https://shop.example/oak.jpg">';
  for (const html of [`<p>Oak</p>${image}`, `${image}<p>Pine</p>`]) {
    // Taken before the paste, so that the wait below works for both rounds, although the page is
    // longer in the second.
    const { length } = editor.document;
    pasteWithPictures(clipboard({ 'text/html': html }), editor);
    // The next paste has to start after this one is in the page, since it is expected to continue
    // from where the cursor was left.
    await vi.waitUntil(() => editor.document.length > length);
  }
  editor.insertInlineContent('!');
  const address = 'tarvexbrd-asset:oak';
  // The first round adds Oak and an image, the second an image and Pine. The exclamation mark in
  // Pine shows that the cursor ended in the last pasted text.
  expect(shown(editor)).toEqual(['first', 'Oak', address, address, 'Pine!', 'second']);
  const list = '<ul><li>Floor<ul><li>Ash</li></ul></li></ul>';
  pasteWithPictures(clipboard({ 'text/html': `${image}${list}` }), editor);
  await vi.waitUntil(() => editor.document.length > 6);
  // The last pasted line is nested in another list item. The cursor has to be in that inner line,
  // not in the top-level block that contains it.
  expect(editor.getTextCursorPosition().block.content).toMatchObject([{ text: 'Ash' }]);
});

test('pastes text with an image below a row of images if one of them is selected, and keeps that one', async () => {
  const editor = openEditor();
  const images = ['oak', 'ash'].map((id) => ({ id, type: 'image' }));
  // The row takes the place of the first paragraph, so the page still has two blocks at the top
  // level and the wait below can look for more than two.
  editor.replaceBlocks(['first'], [{ type: 'imageRow', children: images } as never]);
  editor.setTextCursorPosition('oak');
  const html = '<p>Doors</p><img src="https://shop.example/oak.jpg"><p>Walls</p>';
  expect(pasteWithPictures(clipboard({ 'text/html': html }), editor)).toBe(true);
  await vi.waitUntil(() => editor.document.length > 2);
  editor.insertInlineContent('!');
  // The row must keep both of its images, including the selected one, which a paste could
  // otherwise replace. The pasted blocks follow the row instead of going into it, and the cursor
  // ends after Walls.
  expect(editor.document).toMatchObject([
    { children: images },
    { content: [{ text: 'Doors' }] },
    { type: 'image' },
    { content: [{ text: 'Walls!' }] },
    { id: 'second' },
  ]);
});

test.each([
  ['estimate', 'content'],
  ['officeFileLink', 'content'],
  ['estimate', 'whole block, as after a copy,'],
  ['image', 'content'],
  ['image', 'whole block, as after a copy,'],
])('adds a downloaded image below an %s whose %s is selected', async (type, selected) => {
  const editor = openEditor();
  editor.replaceBlocks(['first'], [{ id: 'selected', type } as never]);
  editor.setTextCursorPosition('selected');
  const { doc } = editor.prosemirrorState;
  // Selects the node around the content, found by its id. If the block were missing, position -1
  // would make the selection throw, so the test would stop here instead of testing something else.
  const whole = NodeSelection.create(doc, getNodeById('selected', doc)?.posBeforeNode ?? -1);
  // Without this step, the selection stays as setTextCursorPosition left it, which is the
  // `content` case.
  if (selected !== 'content') editor.transact((change) => change.setSelection(whole));
  const html = '<img src="https://shop.example/oak.jpg">';
  expect(pasteWithPictures(clipboard({ 'text/html': html }), editor)).toBe(true);
  await vi.waitUntil(() => editor.document.length > 2);
  // The selected block keeps its id, so it was not replaced. A paragraph follows the image, which
  // gives the cursor a line to continue in.
  expect(editor.document).toMatchObject([
    { id: 'selected' },
    { type: 'image' },
    { type: 'paragraph' },
    { id: 'second' },
  ]);
});

// Each case offers the image in another form. Addresses are copied under the id from the map,
// while embedded bytes are saved and give `saved-png`. In the address list, the line that starts
// with # is a comment and must not be taken for an address. In the last case, the embedded bytes
// win over the asset that the block names.
test.each([
  ['Markdown', { 'text/plain': '![oak](https://shop.example/oak.jpg)' }, 'oak'],
  ['an address', { 'text/uri-list': '# from the shop\r\nhttps://shop.example/oak.jpg' }, 'oak'],
  ['HTML that contains it', { 'text/html': `<img src="${EMBEDDED}">` }, 'saved-png'],
  [
    'a page that the browser has copied',
    {
      'text/html': `<p>View only</p><div data-content-type="image" data-url="tarvexbrd-asset:other"><img src="${EMBEDDED}"></div>`,
    },
    'saved-png',
  ],
])('copies the image of %s', async (_case, data, assetId) => {
  const editor = openEditor();
  expect(pasteWithPictures(clipboard(data), editor)).toBe(true);
  // This wait is also the check: if the asset does not appear in the page, it times out and the
  // test fails.
  await vi.waitUntil(() => shown(editor).includes(`tarvexbrd-asset:${assetId}`));
});

test('keeps the photos in the cells of a copied price list', async () => {
  const editor = openEditor();
  const html = '<table><tr><td><img src="https://shop.example/oak.jpg"></td><td>12,000</td></tr></table>';
  expect(pasteWithPictures(clipboard({ 'text/html': html }), editor)).toBe(true);
  await vi.waitUntil(() => editor.document.length > 2);
  // In a cell, the photo is expected as inline content and not as a block, since the cell holds
  // text.
  const photo = { type: 'inlineImage', props: { url: 'tarvexbrd-asset:oak' } };
  const table = editor.document.find(({ type }) => type === 'table');
  // The empty object matches any second cell, so just the photo is checked here.
  expect(table?.content).toMatchObject({ rows: [{ cells: [{ content: [photo] }, {}] }] });
});

const OAK = '<img src="https://shop.example/oak.jpg">';

// The expected lists name the type and text of each block. A photo in the middle of a text divides
// it: Oak, photo and Pine in one paragraph become three blocks. The parts keep the type of their
// block, such as a heading or a list item, and the photo stands where it was between them.
test.each([
  ['a paragraph', `<p>Oak<br>${OAK}<br>Pine</p>`, ['paragraph Oak', 'image', 'paragraph Pine']],
  ['a link', `<p>Oak <a href="https://shop.example">${OAK}</a></p>`, ['paragraph Oak', 'image']],
  ['a heading', `<h2>${OAK}Oak</h2>`, ['image', 'heading Oak']],
  ['a quote', `<blockquote><p>Oak</p><p>${OAK}</p></blockquote>`, ['quote Oak', 'image']],
  ['a list', `<ul><li><p>Oak${OAK}</p></li><li>Ash</li></ul>`, ['bulletListItem Oak', 'image', 'bulletListItem Ash']],
  [
    'a title of a toggle list',
    `<details><summary>Oak${OAK}</summary><p>Ash</p></details>`,
    ['toggleListItem Oak', 'image', 'paragraph Ash'],
  ],
  ['Markdown', '- Oak ![](https://shop.example/oak.jpg)\n- Ash', ['bulletListItem Oak', 'image', 'bulletListItem Ash']],
])('keeps a photo between the lines of %s', async (_case, content, expected) => {
  const editor = openEditor();
  // The cases with tags are pasted as HTML; the Markdown case starts with a hyphen and is pasted
  // as plain text.
  const type = content.startsWith('<') ? 'text/html' : 'text/plain';
  expect(pasteWithPictures(clipboard({ [type]: content }), editor)).toBe(true);
  await waitForInserts();
  const pasted: string[] = [];
  // Visits nested blocks too, which `editor.document` alone would give only inside their parents.
  // Returning true continues the visit.
  editor.forEachBlock(({ type, content }) => {
    // Images have no content and tables have an object, so both count as a block without words.
    // The trim below then leaves just the type.
    const words = Array.isArray(content) ? content.map((part) => ('text' in part ? part.text : '')).join('') : '';
    pasted.push(`${type} ${words}`.trim());
    return true;
  });
  // Removes the two paragraphs that the page had before, and empty ones. An empty paragraph is
  // exactly `paragraph` after the trim, so a pasted `paragraph Oak` stays.
  expect(pasted.filter((block) => !/ first| second|^paragraph$/.test(block))).toEqual(expected);
});

test('keeps an icon within its sentence', async () => {
  const editor = openEditor();
  // Replaces the first `>`, which closes the tag, so the image gets a width of 20. That small
  // width is what differs from the photos above, which become blocks of their own.
  const html = `<p>Call ${OAK.replace('>', ' width="20">')} us</p>`;
  pasteWithPictures(clipboard({ 'text/html': html }), editor);
  await waitForInserts();
  // The content of an image block is undefined, for which JSON.stringify returns undefined and not
  // a string; hence the optional call.
  const call = editor.document.find(({ content }) => JSON.stringify(content)?.includes('Call'));
  const icon = { type: 'inlineImage', props: { previewWidth: 20 } };
  expect(call?.content).toMatchObject([{ text: 'Call ' }, icon, { text: ' us' }]);
});

test.each([
  ['counts photos that the page can not show as failed', 'object', 'picturesFailed'],
  ['says that photos were added if all are on the page', 'p', 'picturesCopied'],
] as const)('%s', async (_case, tag, key) => {
  // Makes each translation return its key, so that the notice can be recognised by the key instead
  // of by its wording.
  const texts = vi.spyOn(i18n, 't').mockImplementation(String as never);
  // The cleanup after each test does not restore spies, and later tests compare with the real
  // wording.
  onTestFinished(() => texts.mockRestore());
  const notice = vi.spyOn(notifications, 'update');
  // Both photos can now be copied. The tag around the second one therefore decides the outcome:
  // within `object` it is counted as failed, within `p` it is added.
  copies.set('https://shop.example/ash.jpg', 'ash');
  const html = `${OAK}<${tag}>Ash ${OAK.replace('oak', 'ash')}</${tag}>`;
  pasteWithPictures(clipboard({ 'text/html': html }), openEditor());
  await waitForInserts();
  // Polls because the last update of the notice may come after the inserts have finished.
  await expect.poll(() => JSON.stringify(notice.mock.lastCall)).toContain(`pages:editor.${key}`);
});

// In these cases the answer has to be false at once, since the editor's own paste can not wait for
// a copy. The last case has an image that could be copied, but the type `blocknote/html` marks it
// as the editor's content, even with an empty value.
test.each([
  ['text without images', { 'text/html': '<p>Oak</p>' }],
  ['placeholders of images', { 'text/html': '<img src="data:image/gif;base64,R0lGODlhAQABAAAAACw=">' }],
  ['its own content', { 'blocknote/html': '', 'text/html': '<img src="https://shop.example/oak.jpg">' }],
])('leaves %s to the editor', (_case, data) => {
  expect(pasteWithPictures(clipboard(data), openEditor())).toBe(false);
});

test.each([
  [
    'copies the images of blocks from another project',
    'team',
    ['firstOak', 'tarvexbrd-asset:saved-png', '', 'second!'],
  ],
  ['leaves blocks of the same project to the editor', 'own', ['first', 'second!']],
])('%s', async (_case, projectId, expected) => {
  // jsdom does not have this class, which the editor needs to paste blocks.
  vi.stubGlobal('ClipboardEvent', Event);
  // The project that receives the paste. The project id in the clipboard is compared with it:
  // `team` is another project, `own` is the same.
  pages.store.setState({ activeBoardId: 'own' as never });
  const editor = openEditor();
  editor.setTextCursorPosition('first', 'end');
  // Wraps the content in the two levels of elements that the editor's HTML has around each block.
  const block = (content: string) =>
    `<div data-node-type="blockOuter"><div data-node-type="blockContainer">${content}</div></div>`;
  const picture = (id: string) => block(`<div data-content-type="image" data-url="tarvexbrd-asset:${id}"></div>`);
  const text = block('<div data-content-type="paragraph"><div class="bn-inline-content">Oak</div></div>');
  // The blocks name two assets, but the HTML has the bytes of just one, oak. That one is saved as
  // `saved-png`; the address of the other is not in the expected page.
  const data = {
    'blocknote/html': `<div data-node-type="blockGroup">${text}${picture('oak')}${picture('gone')}</div>`,
    // The other project no longer gives access to images that were cut.
    'text/html': `<img data-asset-id="oak" src="${EMBEDDED}">`,
    'tarvexbrd/page-project': projectId,
  };
  expect(pasteWithPictures(clipboard(data), editor)).toBe(projectId === 'team');
  // Moves away while the images are being saved. The exclamation mark has to end up in this line,
  // so the arriving blocks must not take the cursor with them.
  editor.setTextCursorPosition('second', 'end');
  await waitForInserts();
  editor.insertInlineContent('!');
  // From another project, the first pasted text joins the line with the cursor and gives
  // `firstOak`. For the same project nothing is inserted here, because the call returned false.
  expect(shown(editor)).toEqual(expected);
});

test('copies the linked Hangul documents of blocks from another project', async () => {
  // Three ids of the same form with different digits: a document that can be copied, one that can
  // not, and the copy.
  const [plan, gone, copy] = ['1', '2', '3'].map((digit) => `office_${digit.repeat(24)}`);
  // Looks at the file id and not at the channel, so the missing document fails on any call,
  // whichever comes first.
  const invoke = vi.fn(async (_channel: string, { fileId }: { fileId: string }) =>
    fileId === plan
      ? { success: true, edits: [], file: { id: copy } }
      : { success: false, error: 'office_file_not_found' },
  );
  globalThis.tarvexbrdBridge = { invoke, flags: {} } as never;
  vi.stubGlobal('ClipboardEvent', Event);
  pages.store.setState({ activeBoardId: 'own' as never });
  const editor = openEditor();
  // The same document is linked twice with the missing one in between, which covers both the
  // repeated link and the failed one.
  const links = [plan, gone, plan].map((fileId) => ({
    type: 'officeFileLink' as const,
    props: { fileId, name: 'Plan', kind: 'hwp' },
  }));
  // A second editor, which is never mounted, just turns the blocks into the HTML that a copy would
  // put on the clipboard.
  const copied = BlockNoteEditor.create({ schema: pageSchema }).blocksToFullHTML(links);
  const data = { 'blocknote/html': copied, 'tarvexbrd/page-project': 'team' };
  expect(pasteWithPictures(clipboard(data), editor)).toBe(true);
  await waitForInserts();
  const pasted: unknown[] = [];
  editor.forEachBlock(({ type, props, content }) => {
    // Links are collected by their props and other blocks by their first text, so a link that was
    // replaced by its name appears as the plain string `Plan`.
    pasted.push(type === 'officeFileLink' ? props : (content as { text: string }[])[0]?.text);
    return true;
  });
  const link = { fileId: copy, name: 'Plan', kind: 'hwp' };
  // Other blocks of the page and the order do not matter in this comparison. The string between
  // the links is what remains of the missing document: its name without a link.
  expect(pasted).toEqual(expect.arrayContaining([link, 'Plan', link]));
  expect(pasted).not.toContainEqual(expect.objectContaining({ fileId: gone }));
  const copies = invoke.mock.calls.filter(([channel]) => channel === 'office-files:copy');
  // Three links lead to one call on this channel, so the two links to the same document share a
  // copy.
  expect(copies).toHaveLength(1);
});

test('copies the images of blocks that are dragged from another project', async () => {
  pages.store.setState({ activeBoardId: 'own' as never });
  const initialContent = [{ id: 'first', type: 'paragraph' as const, content: 'first' }];
  const editor = BlockNoteEditor.create({ schema: pageSchema, initialContent, extensions: [dropWithPictures()] });
  editor.mount(document.body.appendChild(document.createElement('div')));
  // There is no layout in jsdom, so the position under the pointer is given. The text starts at
  // position 3, so 4 is after the `f` of `first`; the word is still expected whole, with the image
  // below it.
  vi.spyOn(editor.prosemirrorView, 'posAtCoords').mockReturnValue({ pos: 4, inside: -1, affinity: 1 });
  const block = '<div data-content-type="image" data-url="tarvexbrd-asset:oak"></div>';
  const data: Record<string, string> = {
    'blocknote/html': `<div data-node-type="blockGroup"><div data-node-type="blockOuter"><div data-node-type="blockContainer">${block}</div></div></div>`,
    'text/html': `<img data-asset-id="oak" src="${EMBEDDED}">`,
    'tarvexbrd/page-project': 'team',
  };
  const dataTransfer = { types: Object.keys(data), getData: (type: string) => data[type] ?? '', files: [] };
  // Must be cancelable, as otherwise preventDefault would have no effect and the check of
  // `defaultPrevented` below would fail.
  const drop = Object.assign(new Event('drop', { bubbles: true, cancelable: true }), { dataTransfer });
  editor.domElement?.dispatchEvent(drop);
  expect(drop.defaultPrevented).toBe(true);
  await waitForInserts();
  expect(shown(editor as unknown as PageEditorCore).filter(Boolean)).toEqual(['first', 'tarvexbrd-asset:saved-png']);
});

// If the page appears below the files right before the drop, there is only a `dragenter` event.
test.each(['dragenter', 'dragover'])('accepts files on %s beside the text', (type) => {
  const editor = BlockNoteEditor.create({ schema: pageSchema, extensions: [dropWithPictures()] });
  editor.mount(document.body.appendChild(document.createElement('div')));
  // There is no list of files, since a browser shows just the type `Files` until the drop.
  // Accepting the drag has to work from that alone.
  const dataTransfer = { types: ['Files'] };
  const drag = Object.assign(new Event(type, { bubbles: true, cancelable: true }), { dataTransfer });
  // Sent to the body and not to the editor, so a listener on the editor's own element would miss
  // it.
  document.body.dispatchEvent(drag);
  expect(drag.defaultPrevented).toBe(true);
});

test.each([
  ['the top of an estimate', 30, ['image', 'estimate']],
  ['the end of an estimate', 70, ['estimate', 'image']],
])('adds a letterhead that is dropped on %s', async (_case, clientY, types) => {
  const initialContent = [{ type: 'estimate' as const }];
  const editor = BlockNoteEditor.create({ schema: pageSchema, initialContent, extensions: [dropWithPictures()] });
  editor.mount(document.body.appendChild(document.createElement('div')));
  // Every element now seems to reach from 0 to 100. The middle is at 50, so a drop at 30 is in the
  // upper half and one at 70 in the lower half. This affects all elements, so it is restored when
  // the test ends.
  const box = vi.spyOn(Element.prototype, 'getBoundingClientRect').mockReturnValue({ top: 0, height: 100 } as DOMRect);
  onTestFinished(() => box.mockRestore());
  // The position is the same in both cases, so the side on which the image is added can only come
  // from the height of the pointer.
  vi.spyOn(editor.prosemirrorView, 'posAtCoords').mockReturnValue({ pos: 2, inside: 2, affinity: 1 });
  const files = [new File([IMAGE], 'letterhead.png', { type: 'image/png' })];
  const dataTransfer = { types: ['Files'], getData: () => '', files };
  const drop = Object.assign(new Event('drop', { bubbles: true }), { dataTransfer, clientX: 50, clientY });
  editor.domElement?.dispatchEvent(drop);
  await waitForInserts();
  await vi.waitUntil(() => editor.document.some(({ type }) => type === 'image'));
  // Compares the first two blocks, so that a line which may follow them does not matter.
  expect(editor.document.map(({ type }) => type).slice(0, 2)).toEqual(types);
});

test('pastes text from Word without its images, which are local files, and tells how to add them', async () => {
  const notice = vi.spyOn(notifications, 'update');
  const editor = openEditor();
  const html = '<p>Oak</p><img src="file:///C:/Temp/clip_image001.png">';
  expect(pasteWithPictures(clipboard({ 'text/html': html }), editor)).toBe(true);
  await vi.waitUntil(() => shown(editor).includes('Oak'));
  expect(editor.document.some(({ type }) => type === 'image')).toBe(false);
  // Addresses of local files must not reach the bridge at all, neither to copy nor to save.
  expect(copyImage).not.toHaveBeenCalled();
  const words = i18n.t('canvas:notices.imagesNotPasted');
  await expect.poll(() => JSON.stringify(notice.mock.lastCall)).toContain(words);
});

// The clipboard has a file in each case, together with different HTML. The file must win: the
// image of the website could also be copied by its address, but that would give the id `oak`
// instead of `saved-png`. The title of the slide is not pasted as text either.
test.each([
  ['a screenshot', ''],
  ['a single image from Word, which is also an address', '<p><img src="file:///C:/Temp/1.png"><o:p></o:p></p>'],
  ['an image of a website, which is also an address', '<img src="https://shop.example/oak.jpg" alt="Oak">'],
  ['a shape of a slide', '<span data-slide-objects="1"></span>'],
  ['a photo of a slide with its title', '<span data-slide-objects="1" data-slide-photos>Oak</span>'],
])('pastes %s, and moves the cursor below it', async (_case, html) => {
  const editor = openEditor();
  editor.setTextCursorPosition('second', 'end');
  const file = new File([IMAGE], 'image.png', { type: 'image/png' });
  expect(pasteWithPictures(clipboard({ 'text/html': html }, [file]), editor)).toBe(true);
  await waitForInserts();
  // The two paragraphs, the image and an empty line below it, which then takes the word typed
  // next.
  await vi.waitUntil(() => editor.document.length === 4);
  editor.insertInlineContent('below');
  expect(shown(editor)).toEqual(['first', 'second', 'tarvexbrd-asset:saved-png', 'below']);
});

test('pastes images in their order above a line if the cursor is at its start, such as a letterhead', async () => {
  const editor = openEditor();
  editor.setTextCursorPosition('first', 'start');
  const files = ['oak', 'ash'].map((name) => new File([IMAGE], name, { type: 'image/png' }));
  pasteWithPictures(clipboard({}, files), editor);
  await waitForInserts();
  await vi.waitUntil(() => editor.document.filter(({ type }) => type === 'image').length === 2);
  // Paragraphs have no name and give an empty string, so the list shows that both images are above
  // the two lines and in the order of the files.
  expect(editor.document.map(({ props }) => ('name' in props ? props.name : ''))).toEqual(['oak', 'ash', '', '']);
  // The cursor stays in its line, which has moved down, so the user can continue there.
  expect(editor.getTextCursorPosition().block.id).toBe('first');
});

test.each([
  ['a line with text', 'second', 'secondbelow'],
  ['an empty line', '', 'below'],
])('keeps words together that the user writes while a photo is pasted into %s', async (_case, content, words) => {
  const editor = openEditor();
  // An empty string spreads to nothing, so the second case creates the block without any content.
  editor.replaceBlocks(['second'], [{ id: 'second', type: 'paragraph', ...(content && { content }) }]);
  editor.setTextCursorPosition('second', 'end');
  pasteWithPictures(clipboard({}, [new File([IMAGE], 'image.png', { type: 'image/png' })]), editor);
  // Typed before the photo has been saved. With `updateSelection` the cursor moves behind the new
  // text, as it does when a user types.
  editor.insertInlineContent('be', { updateSelection: true });
  await waitForInserts();
  await vi.waitUntil(() => editor.document.some(({ type }) => type === 'image'));
  editor.insertInlineContent('low', { updateSelection: true });
  // The two halves have to meet as `below` in the same line. If the arriving photo moved the
  // cursor or divided the line, `low` would end up elsewhere.
  expect(shown(editor).filter(Boolean)).toEqual(['first', words, 'tarvexbrd-asset:saved-png']);
});

test('undo cancels an image that is still being copied instead of reverting the edit before', async () => {
  const editor = openEditor();
  editor.setTextCursorPosition('second', 'end');
  editor.insertInlineContent('!');
  pasteWithPictures(clipboard({}, [new File([IMAGE], 'image.png', { type: 'image/png' })]), editor);
  pasteWithPictures(clipboard({ 'text/html': '<img src="https://shop.example/oak.jpg">' }), editor);
  editor.setTextCursorPosition('first', 'end');
  editor.insertInlineContent('?');
  // Takes back the newest step first, in the order of the list. All of it runs before the copies
  // can finish, so the two images count as steps although they are not in the page yet. The
  // exclamation mark is older than these three and has to remain.
  for (const _ of ['the question mark', 'the link', 'the photo']) undo(editor);
  await waitForInserts();
  expect(shown(editor).filter(Boolean)).toEqual(['first', 'second!']);
});

test('undo restores selected text that was replaced by an image after another edit', async () => {
  const editor = openEditor();
  // The text of the first paragraph starts at position 3, after the openings of the group, the
  // block and the paragraph. Its five letters end at 8, so the whole word is selected.
  editor.transact((change) => change.setSelection(TextSelection.create(change.doc, 3, 3 + 'first'.length)));
  pasteWithPictures(clipboard({ 'text/html': '<img src="https://shop.example/oak.jpg">' }), editor);
  editor.setTextCursorPosition('second', 'end');
  editor.insertInlineContent('!');
  await vi.waitUntil(() => editor.document.some(({ type }) => type === 'image'));
  expect(shown(editor).filter(Boolean)).toEqual(['tarvexbrd-asset:oak', 'second!']);
  // One step removes the image and brings back the word it replaced. The exclamation mark was
  // typed between the paste and the arrival of the image, and has to survive.
  undo(editor);
  expect(shown(editor).filter(Boolean)).toEqual(['first', 'second!']);
});

test('pastes a photo into the table cell with the cursor', async () => {
  const editor = openEditor();
  const rows = [{ cells: ['Oak', ''] }];
  const table = { id: 'table', type: 'table', content: { type: 'tableContent', rows } } as never;
  editor.replaceBlocks(['second'], [table]);
  // Puts the cursor before `Oak` in the first cell, so photos and typed words meet at the same
  // place.
  editor.setTextCursorPosition('table', 'start');
  const photos = ['oak', 'ash'].map((name) => new File([IMAGE], name, { type: 'image/png' }));
  pasteWithPictures(clipboard({}, photos), editor);
  // Typed while the photos are still being saved. They must nevertheless end up before these
  // words, in the order of the files.
  editor.insertInlineContent('typed meanwhile', { updateSelection: true });
  await waitForInserts();
  await vi.waitUntil(() => JSON.stringify(editor.getBlock('table')).match(/inlineImage.*inlineImage/));
  // In this order, no word is split.
  expect(JSON.stringify(editor.getBlock('table'))).toMatch(/inlineImage.*oak.*inlineImage.*ash.*typed meanwhile/);
  // No photo may become a block beside the table.
  expect(editor.document.map(({ type }) => type)).not.toContain('image');
});

test('a closing window waits until all pasted images are in the page', async () => {
  const editor = openEditor();
  const files = ['oak.png', 'ash.png'].map((name) => new File([IMAGE], name, { type: 'image/png' }));
  // This HTML names a local image, but there are two files, and both of them count.
  pasteWithPictures(clipboard({ 'text/html': '<img src="file:///C:/Temp/oak.png">' }, files), editor);
  pasteWithPictures(clipboard({ 'text/html': '<img src="https://shop.example/oak.jpg">' }), editor);
  // Nothing else is awaited before the check, so this promise has to cover both pastes, including
  // the second one that started while the first was running. The result is two files plus one
  // image from the website.
  await waitForInserts();
  expect(editor.document.filter(({ type }) => type === 'image')).toHaveLength(3);
});

test('adds the images among several files', async () => {
  const editor = openEditor();
  const photo = new File([IMAGE], 'oak.png', { type: 'image/png' });
  // The drawing comes first and has no image type. It must not prevent the photo after it from
  // being added.
  pasteWithPictures(clipboard({}, [new File(['dwg'], 'plan.dwg'), photo]), editor);
  await waitForInserts();
  await vi.waitUntil(() => editor.document.some(({ type }) => type === 'image'));
});

test('warns at the end if one of several images could not be saved', async () => {
  const update = vi.spyOn(notifications, 'update');
  // Applies to the next call only, so one of the two images fails and the other is saved as usual.
  copyImage.mockRejectedValueOnce(new Error('offline'));
  const files = ['oak.png', 'ash.png'].map((name) => new File([IMAGE], name, { type: 'image/png' }));
  pasteWithPictures(clipboard({}, files), openEditor());
  await waitForInserts();
  // With `autoClose` set to false the notice stays until the user closes it, so the warning can
  // not be missed while the other image succeeds.
  await vi.waitUntil(() => update.mock.lastCall?.[0].autoClose === false);
});

test.each([
  ['below a line', 'second'],
  ['in a table cell', 'table'],
])('adds the remaining images %s of a page that the user has left', async (_case, blockId) => {
  const page = { id: 'p', boardId: 'own', title: '', scopeType: 'personal' } as PageRecord;
  pages.store.setState({ activeBoardId: 'own', selectedPageId: 'p', pagesByBoard: { own: [page] } });
  // Catches the change meant for a page that is no longer open. Its arguments are the page id and
  // a function that receives the page's blocks and returns the new ones.
  const changeClosed = vi.spyOn(pages.detail, 'changeClosed').mockResolvedValue(true);
  const editor = openEditor();
  const rows = [{ cells: ['Oak', ''] }];
  editor.insertBlocks([{ id: 'table', type: 'table', content: { type: 'tableContent', rows } } as never], 'second');
  editor.setTextCursorPosition(blockId, 'end');
  const files = ['oak.png', 'ash.png'].map((name) => new File([IMAGE], name, { type: 'image/png' }));
  pasteWithPictures(clipboard({}, files), editor);
  // Leaves the page right after the paste, before the files have been saved.
  editor.unmount();
  await vi.waitUntil(() => changeClosed.mock.calls.length > 0);
  const [id, add] = changeClosed.mock.lastCall ?? [];
  // The content of the closed page as it might be read later. The middle block has the id where
  // the cursor was, even in the table case, although it is a paragraph here: the place is found by
  // the id.
  const content = ['first', blockId, 'last'].map((block) => ({ id: block, type: 'paragraph' }));
  const types = add?.(content).map(({ type }) => type);
  // Both images come below the middle block and before the last one. For a cell that means below
  // the table, as image blocks.
  expect([id, types]).toEqual(['p', ['paragraph', 'paragraph', 'image', 'image', 'paragraph']]);
  pages.store.resetForAccountCleanup();
});

test.each<[string, Record<string, string>, File[]]>([
  ['a photo', {}, [new File([IMAGE], 'oak.png', { type: 'image/png' })]],
  ['an image of a website', { 'text/html': '<img src="https://shop.example/oak.jpg">' }, []],
])('adds %s between the same two images if the user leaves the page', async (_case, data, files) => {
  const page = { id: 'p', boardId: 'own', title: '', scopeType: 'personal' } as PageRecord;
  pages.store.setState({ activeBoardId: 'own', selectedPageId: 'p', pagesByBoard: { own: [page] } });
  // The spy of an earlier test is still in place and would keep its calls, so the wait below could
  // end too early without clearing it.
  const changeClosed = vi.spyOn(pages.detail, 'changeClosed').mockClear().mockResolvedValue(true);
  const editor = openEditor();
  const images = ['plan', 'view'].map((id) => ({ id, type: 'image' }));
  editor.replaceBlocks(editor.document, images as never);
  editor.transact((change) => {
    const between = getNodeById('view', change.doc)?.posBeforeNode ?? -1;
    // A cursor between the two images, not in either of them. There is no line of text there whose
    // id could mark the place.
    change.setSelection(cursorAt(change.doc.resolve(between)));
  });
  expect(pasteWithPictures(clipboard(data, files), editor)).toBe(true);
  editor.unmount();
  await vi.waitUntil(() => changeClosed.mock.calls.length > 0);
  const content = changeClosed.mock.lastCall?.[1](images);
  // The ids of the two images are unchanged, and the new one gets an id of its own.
  expect(content?.map(({ id }) => id)).toEqual(['plan', expect.any(String), 'view']);
  pages.store.resetForAccountCleanup();
});

test('adds chosen images to the page where the file dialog was opened', async () => {
  const [page, other] = ['p', 'other'].map((id) => ({ id, boardId: 'own', title: '', scopeType: 'personal' }));
  const pagesByBoard = { own: [page, other] as PageRecord[] };
  pages.store.setState({ activeBoardId: 'own', selectedPageId: 'p', pagesByBoard });
  const changeClosed = vi.spyOn(pages.detail, 'changeClosed').mockClear().mockResolvedValue(true);
  const editor = openEditor();
  choosePictureFor(editor);
  editor.unmount();
  // The user is on another page by the time the file is chosen. The image still has to go to `p`,
  // so the page must be remembered when the dialog opens.
  pages.store.setState({ selectedPageId: 'other' });
  const dialog = document.querySelector<HTMLInputElement>('input[type="file"]');
  // The browser's property does not accept a plain array, so it is replaced on this element.
  Object.defineProperty(dialog, 'files', { value: [new File([IMAGE], 'oak.png', { type: 'image/png' })] });
  dialog?.dispatchEvent(new Event('change'));
  await vi.waitUntil(() => changeClosed.mock.calls.length > 0);
  expect(changeClosed.mock.lastCall?.[0]).toBe('p');
  pages.store.resetForAccountCleanup();
});

test('adds a chosen image to the text of a table cell', async () => {
  const editor = openEditor();
  const rows = [{ cells: ['Mina', 'Seal'] }];
  editor.replaceBlocks(['first'], [{ id: 'table', type: 'table', content: { type: 'tableContent', rows } } as never]);
  editor.setTextCursorPosition('table');
  choosePictureFor(editor);
  const dialog = document.querySelector<HTMLInputElement>('input[type="file"]');
  Object.defineProperty(dialog, 'files', { value: [new File([IMAGE], 'seal.png', { type: 'image/png' })] });
  dialog?.dispatchEvent(new Event('change'));
  await vi.waitUntil(() => JSON.stringify(editor.document).includes('seal.png'));
  // The wait above accepts the image anywhere in the page. This checks that it is within the
  // table, which took the place of the first block.
  expect(JSON.stringify(editor.document[0])).toContain('seal.png');
});

test('adds a line for an inline image below a selected image only if the user chooses a file', async () => {
  const editor = openEditor();
  editor.replaceBlocks(['first'], [{ id: 'oak', type: 'image' } as never]);
  editor.setTextCursorPosition('oak');
  const title = i18n.t('pages:inlineImage.title');
  // Runs the menu item from the click to the answer of the dialog. It returns after the input has
  // left the document, as the next round would otherwise find the old input first.
  const answerDialog = async (event: string, files: File[] = []) => {
    insertItems(editor)
      .find((item) => item.title === title)
      ?.onItemClick();
    const dialog = document.querySelector<HTMLInputElement>('input[type="file"]');
    Object.defineProperty(dialog, 'files', { value: files });
    dialog?.dispatchEvent(new Event(event));
    await vi.waitUntil(() => !dialog?.isConnected);
  };
  await answerDialog('cancel');
  // Opening the dialog and cancelling it must leave no empty line behind.
  expect(editor.document.map(({ id }) => id)).toEqual(['oak', 'second']);
  await answerDialog('change', [new File([IMAGE], 'seal.png', { type: 'image/png' })]);
  await vi.waitUntil(() => JSON.stringify(editor.document[1]).includes('seal.png'));
  expect(editor.document).toMatchObject([{ id: 'oak' }, { type: 'paragraph' }, { id: 'second' }]);
  // With the whole page selected there is no single line with the cursor. The second image is
  // still expected in the second block.
  editor.transact((change) => change.setSelection(new AllSelection(change.doc)));
  await answerDialog('change', [new File([IMAGE], 'logo.png', { type: 'image/png' })]);
  await vi.waitUntil(() => JSON.stringify(editor.document[1]).includes('logo.png'));
});

// Both waits have to last until the blocks have been handed over, since the test looks at the
// result directly after them. The second one waits for a project, here the one that receives the
// blocks.
test.each([
  ['the window closes', waitForInserts],
  ['its project is copied', () => untilImported('own')],
])('adds the blocks of another project to a page that the user has left before %s', async (_, wait) => {
  const page = { id: 'p', boardId: 'own', title: '', scopeType: 'personal' } as PageRecord;
  pages.store.setState({ activeBoardId: 'own', selectedPageId: 'p', pagesByBoard: { own: [page] } });
  const changeClosed = vi.spyOn(pages.detail, 'changeClosed').mockClear().mockResolvedValue(true);
  const editor = openEditor();
  editor.setTextCursorPosition('first', 'end');
  const copied = BlockNoteEditor.create({ schema: pageSchema }).blocksToFullHTML([
    { type: 'heading', content: 'Oak' },
    { type: 'image', props: { url: 'tarvexbrd-asset:oak' } },
  ]);
  const data = {
    'blocknote/html': copied,
    'text/html': `<img data-asset-id="oak" src="${EMBEDDED}">`,
    'tarvexbrd/page-project': 'other',
  };
  expect(pasteWithPictures(clipboard(data), editor)).toBe(true);
  editor.unmount();
  await wait();
  // The block with the cursor may have become part of a row since then. The same function is
  // therefore tried with the block at the top level and inside a row.
  const row = { id: 'row', type: 'imageRow', children: [{ id: 'first', type: 'image' }] };
  for (const place of [{ id: 'first', type: 'paragraph' }, row]) {
    // In the second round the pasted blocks must come below the whole row and not inside it, which
    // would divide the images.
    expect(changeClosed.mock.lastCall?.[1]([place])).toMatchObject([
      place,
      { type: 'heading', content: [{ text: 'Oak' }] },
      { type: 'image', props: { url: 'tarvexbrd-asset:saved-png' } },
    ]);
  }
  pages.store.resetForAccountCleanup();
});

test('reports images as missing if the user has left the page meanwhile', async () => {
  const report = vi.spyOn(console, 'error').mockReturnValue();
  const editor = openEditor();
  expect(pasteWithPictures(clipboard({ 'text/html': '<img src="https://shop.example/oak.jpg">' }), editor)).toBe(true);
  // This test selects no page in the store before leaving, and the images are expected to be
  // reported as an error instead of being dropped silently.
  editor.unmount();
  await vi.waitUntil(() => report.mock.calls.length > 0);
  expect(shown(editor)).toEqual(['first', 'second']);
});

// Text with several lines goes into the cell with line breaks, so `b` becomes `bOak` and `Ash`
// below it. Content with a table can not go into a cell: both cells stay as they were, and the
// text and the new table follow below.
test.each([
  ['a copied text with several lines', { 'text/html': '<p>Oak</p><p>Ash</p>' }, ['a', 'bOak\nAsh'], ['paragraph']],
  ['a plain text with several lines', { 'text/plain': 'Oak\nAsh' }, ['a', 'bOak\nAsh'], ['paragraph']],
  [
    'a text with a table',
    { 'text/html': '<p>Oak</p><table><tr><td>c</td></tr></table>' },
    ['a', 'b'],
    ['paragraph', 'table', 'paragraph'],
  ],
])('keeps the table whole when %s is dropped into a cell', (_name, data: Record<string, string>, cells, below) => {
  vi.stubGlobal('ClipboardEvent', Event);
  const initialContent = [
    { type: 'table', content: { type: 'tableContent', rows: [{ cells: ['a', 'b'] }] } },
    { id: 'cursor', type: 'paragraph' },
  ];
  const editor = BlockNoteEditor.create({
    schema: pageSchema,
    initialContent: initialContent as never,
    extensions: [dropWithPictures()],
  });
  editor.mount(document.body.appendChild(document.createElement('div')));
  editor.focus = () => {};
  // The cursor is outside the table, so text that arrives in the cell must have followed the drop
  // position and not the cursor.
  editor.setTextCursorPosition('cursor');
  const view = editor.prosemirrorView;
  let end = 0;
  view.state.doc.descendants((node, position) => {
    // The text is one character long, so one more than its start is the position behind it, at the
    // end of the second cell.
    if (node.text === 'b') end = position + 1;
  });
  vi.spyOn(view, 'posAtCoords').mockReturnValue({ pos: end, inside: end, affinity: 1 });
  const dataTransfer = { types: Object.keys(data), getData: (type: string) => data[type] ?? '', files: [] };
  const drop = Object.assign(new Event('drop', { bubbles: true, cancelable: true }), { dataTransfer });
  // The event comes from the first cell, but the position given above is in the second, which is
  // where the text is expected.
  editor.domElement?.querySelector('td')?.dispatchEvent(drop);
  // The group, the first block and its table, one level each.
  const table = editor.prosemirrorState.doc.firstChild?.firstChild?.firstChild;
  // Writes both line breaks and borders between blocks as a newline, so the lines within a cell
  // can be compared as one string.
  const textOf = (cell: Node) => cell.textBetween(0, cell.content.size, '\n', '\n');
  expect(table?.children.map((row) => row.children.map(textOf))).toEqual([cells]);
  expect(editor.document.slice(1).map(({ type }) => type)).toEqual(below);
});

test('adds screenshots above the first image in their order, if the cursor is there', async () => {
  const editor = openEditor();
  editor.replaceBlocks(editor.document, [{ id: 'plan', type: 'image', props: { name: 'plan' } }]);
  editor.setTextCursorPosition('plan');
  const view = editor.prosemirrorView;
  // Offers the key to the editor's handlers in turn until one accepts it. Arrow up on the first
  // image brings the cursor above it, where there is no line.
  view?.someProp('handleKeyDown', (handle) => handle(view, new KeyboardEvent('keydown', { key: 'ArrowUp' })));
  for (const name of ['a', 'b']) {
    pasteWithPictures(clipboard({}, [new File([IMAGE], name, { type: 'image/png' })]), editor);
    // The screenshots are pasted one after the other. For `b` to come below `a`, the cursor has to
    // stay between the new image and `plan` after the first paste.
    await waitForInserts();
  }
  const names = editor.document.map(({ props }) => ('name' in props ? props.name : ''));
  expect(names.slice(0, 3)).toEqual(['a', 'b', 'plan']);
});
