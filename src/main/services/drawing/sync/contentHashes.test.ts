/*
 * Checks which differences a page hash ignores and which it must notice, and that texts are hashed
 * in the form in which they are stored.
 */
import { expect, test } from 'vitest';
import { pageHash, stableJson, toStorableContent } from './contentHashes.ts';

test('gives the same content the same hash, whatever its revision, zoom and key order', async () => {
  const page = { id: 'page_1', overlayJson: { objects: [{ type: 'rect', left: 1.5 }, null], background: null } };
  const same = { overlayJson: { background: null, objects: [{ left: 1.5, type: 'rect' }, undefined] }, id: 'page_1' };
  const hash = await pageHash(page);
  expect(await pageHash({ ...same, title: undefined, revision: 7, viewport: { zoom: 2 } })).toBe(hash);
  // A title of null counts as content, whereas the undefined title above is omitted. The next line
  // shows that the order of drawn objects counts too.
  expect(await pageHash({ ...page, title: null })).not.toBe(hash);
  expect(await pageHash({ ...page, overlayJson: { objects: [null, { type: 'rect', left: 1.5 }] } })).not.toBe(hash);
});

test('hashes texts with characters that the database refuses as they will be stored', () => {
  const typed = { text: 'a\0b\ud83d', emoji: '🪑' };
  const { content } = toStorableContent(typed);
  expect(content).toEqual({ text: 'ab', emoji: '🪑' });
  expect(stableJson(typed)).toBe(stableJson(content));
});
