/*
 * Pins down what the drawing modules accept, repair or reject when they read stored data. Overlays
 * are either passed through or rejected with a specific code, while background and pen settings
 * are repaired. Further tests cover the image ids that overlays refer to, the detection of image
 * types from bytes, and the conversion of single-page documents, which builds on the same overlay
 * checks.
 */
import { expect, test } from 'vitest';
import { MAX_IMPORTED_IMAGE_BYTES } from '../limits.ts';
import {
  assertOverlayMediaReferences,
  collectNestedOverlayMediaIds,
  collectOverlayMediaIds,
  MAX_OVERLAY_JSON_BYTES,
  normalizeBackground,
  normalizeEditorState,
  normalizeOverlayJson,
} from './drawingDocumentRepository.ts';
import { normalizeLegacyDocument } from './legacyDrawingDocument.ts';
import { decodeSourceBuffer } from './sourcePictures.ts';

/**
 * The overlay expected when the input is readable but isn't an object with content.
 */
const empty = { schemaVersion: 1, objects: [], background: null };
/**
 * "media_" followed by 32 hexadecimal digits.
 */
const ID = `media_${'ab'.repeat(16)}`;
const image = (sornDrawingMediaId: string) => ({ type: 'sorn-drawing-image', sornDrawingMediaId });

// `toBe` compares identity, so a valid overlay must come back as the same object, not a copy. The
// words "data:" and "base64" in ordinary text must not trigger the check for embedded images, and
// a nested object without a prototype must not break it.
test('a valid overlay is returned unchanged', () => {
  const overlay = {
    objects: [{ type: 'i-text', text: 'about data: URLs and base64' }],
    more: { __proto__: null, a: 1 },
  };
  expect(normalizeOverlayJson(overlay)).toBe(overlay);
  for (const value of ['null', '[]', 5, undefined]) expect(normalizeOverlayJson(value)).toEqual(empty);
});

const circular: Record<string, unknown> = {};
// JSON.stringify throws its own TypeError for such a cycle. The test expects the coded error
// instead.
circular.self = circular;
/**
 * Kept as text so that the test itself doesn't have to build or walk 200,000 nested arrays.
 */
const deep = '['.repeat(200_000) + ']'.repeat(200_000);

// The cases also fix how far the checks reach. "BLOB:x" is found despite its capitals and the
// quotes before it, a `src` key is refused even when its value is null, and the image under `a`
// and `b` shows that the search isn't confined to `objects`.
test.each([
  ['invalid JSON', '', 'drawing_document_overlay_invalid'],
  ['an embedded image', { text: 'data:image/png;base64,AA' }, 'drawing_document_overlay_unsafe'],
  ['an embedded image in a quoted string', { text: 'see "BLOB:x"' }, 'drawing_document_overlay_unsafe'],
  ['a circular reference', circular, 'drawing_document_overlay_unsafe'],
  ['extremely deep nesting', `{"objects":${deep}}`, 'drawing_document_overlay_unsafe'],
  ['an image source', { objects: [{ objects: [{ src: null }] }] }, 'drawing_document_overlay_image_unsafe'],
  ['a pattern', { objects: [{ fill: { source: 'http://127.0.0.1/' } }] }, 'drawing_document_overlay_image_unsafe'],
  ['an image with its own pixels', { a: [{ b: { type: 'image' } }] }, 'drawing_document_overlay_image_unsafe'],
])('an overlay with %s is rejected', (_case, overlay, code) => {
  expect(() => normalizeOverlayJson(overlay)).toThrow(code);
});

test('the size of an overlay is measured in bytes', () => {
  // The Korean character is one unit of a string but three bytes in UTF-8. For 20 bytes, the JSON
  // around the text takes 11 and the character 3, which leaves 6 times "x". Counting characters
  // would give 18 and let the oversized case pass.
  const sized = (bytes: number) => ({ text: `가${'x'.repeat(bytes - '{"text":""}'.length - 3)}` });
  expect(() => normalizeOverlayJson(sized(MAX_OVERLAY_JSON_BYTES))).not.toThrow();
  expect(() => normalizeOverlayJson(sized(MAX_OVERLAY_JSON_BYTES + 1))).toThrow('drawing_document_overlay_too_large');
});

test('saving checks the images of the page, copying also includes those in groups', () => {
  const other = `media_${'cd'.repeat(16)}`;
  const overlay = { objects: [image(ID.toUpperCase()), { objects: [image(other), image('damaged')] }] };
  // The id was given in capitals and is reported in lower case. The image in the group is left
  // out.
  expect([...collectOverlayMediaIds(overlay)]).toEqual([ID]);
  // The nested search skips the malformed id "damaged", whereas the page-level search below throws
  // for one.
  expect([...collectNestedOverlayMediaIds(overlay)]).toEqual([ID, other]);
  // `other` is missing from the list, but it is only used inside a group, so saving isn't blocked.
  expect(() => assertOverlayMediaReferences(overlay, [{ id: ID }])).not.toThrow();
  expect(() => assertOverlayMediaReferences(overlay, [])).toThrow('drawing_document_media_reference_missing');
  expect(() => collectOverlayMediaIds({ objects: [image(ID.slice(1))] })).toThrow('drawing_document_media_id_invalid');
});

test('background and pen settings are normalized', () => {
  const scales = [0.3, 0.375, 5, '2'].map((patternScale) => normalizeBackground({ patternScale }).patternScale);
  // Scales are rounded to quarters: 0.375 is 1.5 quarters and becomes 0.5. 5 is cut to the maximum
  // of 4, and the string "2" isn't read as a number, so it gives the default of 1.
  expect(scales).toEqual([0.25, 0.5, 4, 1]);
  expect(normalizeBackground({ preset: 'GRID-LIGHT', color: '#abcdef', more: 1 })).toEqual({
    preset: 'solid',
    color: '#abcdef',
    patternScale: 1,
  });
  // A size of 0 counts as not set and gives the default of 8, while -5 is raised to the minimum of
  // 1. Opacity follows the same pattern below.
  expect([0, -5, 200, 2.5].map((brushSize) => normalizeEditorState({ brushSize }).brushSize)).toEqual([8, 1, 80, 2.5]);
  expect([0, 0.01].map((opacity) => normalizeEditorState({ opacity }).opacity)).toEqual([0.55, 0.05]);
});

test('the type of an image is detected from its content', () => {
  // JPEG data starts with the bytes 255, 216, 255.
  expect(decodeSourceBuffer([255, 216, 255, 224])).toMatchObject({ mimeType: 'image/jpeg', extension: 'jpg' });
});

// The second buffer has exactly the permitted size, so it passes the size check and fails on its
// content. One more byte fails on the size.
test.each([
  ['drawing_document_source_empty', null],
  ['drawing_document_source_signature_invalid', new Uint8Array(MAX_IMPORTED_IMAGE_BYTES)],
  ['drawing_document_source_too_large', new Uint8Array(MAX_IMPORTED_IMAGE_BYTES + 1)],
])('returns %s for invalid bytes', (code, bytes) => {
  expect(() => decodeSourceBuffer(bytes)).toThrow(code);
});

/**
 * A valid document with few fields, so that each test can damage one of them.
 */
const legacy = {
  id: 'drawing_1',
  kind: 'blank-canvas',
  canvasWidth: 1920,
  canvasHeight: 1080,
  updatedAt: '2020-01-01',
};

test('documents in the old single-page format are read completely or rejected', () => {
  // createdAt is missing and takes the value of updatedAt. A date without a time is read as
  // midnight UTC.
  expect(normalizeLegacyDocument({ ...legacy, revision: 0, canvasWidth: -3 })).toMatchObject({
    title: 'Untitled Drawing',
    revision: 1,
    canvasWidth: 1684,
    canvasHeight: 1080,
    createdAt: '2020-01-01T00:00:00.000Z',
  });
  for (const damage of [
    { title: 'a base64 title' },
    { kind: 'image-overlay' },
    { sourceFile: '../source.png' },
    { canvasWidth: 0 },
    { overlayJson: { objects: [image(ID)] } },
  ]) {
    // No code is given because the cases fail in different checks. For example, the image-overlay
    // lacks a source file, and the last overlay refers to an image that isn't listed.
    expect(() => normalizeLegacyDocument({ ...legacy, ...damage })).toThrow();
  }
});
