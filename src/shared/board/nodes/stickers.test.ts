/*
 * Checks how sticker styles adapt to a new shape, and how old frame labels are mapped to presets
 * with the help of the frame size.
 */
import { expect, it } from 'vitest';
import { framePresetIdFromLegacyLabel } from './framePresets.ts';
import { normalizeStickerStyle } from './stickers.ts';

const sanitize = (html: string) => html.replace('<script>', '');

// 37 is no default size of any sticker, so it counts as chosen and the patch has no text style. 16
// is the default of a note, so it becomes 14 for a callout while the color stays.
it.each([
  ['a font size that the user has chosen', { textStyle: { fontSize: 37, color: 'red' } }, 'callout', undefined],
  ['a default font size', { textStyle: { fontSize: 16, color: 'red' } }, 'callout', { fontSize: 14, color: 'red' }],
  ['no font size', {}, 'note', { fontSize: 16 }],
])('sets the text style of a sticker with %s for its new shape', (_case, style, shape, textStyle) => {
  expect(normalizeStickerStyle(style, shape, { sanitize }).patch.textStyle).toEqual(textStyle);
});

it('sanitizes the text of a label and returns it only if it has changed', () => {
  const patchOf = (textHtml: string) => normalizeStickerStyle({ textHtml }, 'text', { sanitize }).patch;
  expect(patchOf('<script>Oak').textHtml).toBe('Oak');
  expect(patchOf('Oak')).not.toHaveProperty('textHtml');
});

// The same label gives either orientation, depending on the longer side. 842 instead of 840 is
// still accepted, but 900 is not.
it.each([
  ['A4', { width: 1188, height: 840 }, 'a4-landscape'],
  [' A4 ', { width: 842, height: 1188 }, 'a4-portrait'],
  ['A4', { width: 900, height: 840 }, null],
  ['Frame', null, 'free'],
  ['', { width: 1, height: 1 }, null],
])('maps the old label %j of a frame of %j to the preset %j', (label, size, preset) => {
  expect(framePresetIdFromLegacyLabel(label, size)).toBe(preset);
});
