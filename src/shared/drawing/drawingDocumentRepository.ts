/**
 * What the document repository takes into a drawing document: the overlays with the drawn objects, the pictures that
 * they name, the background and the pen. Every record passes these rules at every save and every reading.
 */

import { codedError } from '../errors/codedError.ts';
import { isRecord, type LooseRecord, recordOf } from '../records/looseValues.ts';
import { assertOverlayMediaId, overlayMediaIdOf } from './drawingIds.ts';
import { normalizeBoundedNumber, normalizeHexColor } from './drawingValues.ts';

export const MAX_OVERLAY_JSON_BYTES = 8 * 1024 * 1024;

/** An object of an overlay that shows one of the document's pictures, named in `sornDrawingMediaId`. */
export const DRAWING_IMAGE_TYPE = 'sorn-drawing-image';

const BACKGROUND_PRESETS = ['none', 'solid', 'grid-light', 'grid-dark', 'dot-light', 'dot-dark'] as const;

export interface DrawingBackground {
  preset: (typeof BACKGROUND_PRESETS)[number];
  color: string;
  patternScale: number;
}

/** The pen of the drawing editor. */
export interface DrawingEditorState {
  color: string;
  brushSize: number;
  opacity: number;
}

/** A text that begins with the address of an embedded file, also inside a quoted text. */
const EMBEDDED_FILE = /"(?:data:[\w.+-]+\/[\w.+-]+[;,]|blob:)/i;
/** Together with `type` "image": what the canvas writes for a picture that holds its own pixels. */
const PIXEL_KEYS = ['src', '_element', 'canvas'];
const SLICE_MS = 8;

/** Overlays that `checkOverlayInSlices` has passed. */
const checkedOverlays = new WeakSet<LooseRecord>();

/** The overlay as it was given, once it is sound. What is no record at all is an empty overlay. */
export function normalizeOverlayJson(value: unknown): LooseRecord {
  const overlay = typeof value === 'string' ? parsedOverlay(value) : value;
  if (!isRecord(overlay)) return { schemaVersion: 1, objects: [], background: null };
  if (!checkedOverlays.has(overlay)) for (const _part of overlayChecks(overlay));
  return overlay;
}

/**
 * Does the work of `normalizeOverlayJson` ahead of it, with a pause between slices: a page with thousands of strokes
 * would hold up the event loop. Only for overlays that nobody changes in place afterwards.
 */
export async function checkOverlayInSlices(value: unknown, betweenSlices: () => Promise<void>): Promise<void> {
  if (!isRecord(value) || checkedOverlays.has(value)) return;
  let sliceStart = performance.now();
  for (const _part of overlayChecks(value)) {
    if (performance.now() - sliceStart < SLICE_MS) continue;
    await betweenSlices();
    sliceStart = performance.now();
  }
  checkedOverlays.add(value);
}

/** The pictures that the overlay's own objects name; those inside groups are not looked at. */
export function collectOverlayMediaIds(overlay: unknown): Set<string> {
  return new Set(
    objectsOf(overlay)
      .filter(isDrawingImage)
      .map(({ sornDrawingMediaId }) => assertOverlayMediaId(sornDrawingMediaId)),
  );
}

/**
 * For copying or deleting the files of pictures. No save has tested what groups hold, so a damaged id is passed over.
 */
export function collectNestedOverlayMediaIds(overlay: unknown): Set<string> {
  const ids = new Set<string>();
  const objects = objectsOf(overlay);
  for (const object of objects) {
    const id = isDrawingImage(object) && overlayMediaIdOf(object.sornDrawingMediaId);
    if (id) ids.add(id);
    for (const inner of objectsOf(object)) objects.push(inner);
  }
  return ids;
}

export function assertOverlayMediaReferences(overlay: unknown, media: readonly { id: string }[]): void {
  const known = new Set(media.map(({ id }) => id));
  for (const id of collectOverlayMediaIds(overlay)) {
    if (!known.has(id)) throw codedError('drawing_document_media_reference_missing');
  }
}

export function normalizeBackground(value: unknown): DrawingBackground {
  const { preset, color, patternScale } = recordOf(value);
  const isScale = typeof patternScale === 'number' && Number.isFinite(patternScale);
  return {
    preset: BACKGROUND_PRESETS.find((known) => known === preset) ?? 'solid',
    color: normalizeHexColor(color, '#FFFFFF'),
    patternScale: isScale ? Math.round(Math.min(4, Math.max(0.25, patternScale)) * 4) / 4 : 1,
  };
}

export function normalizeEditorState(value: unknown): DrawingEditorState {
  const { color, brushSize, opacity } = recordOf(value);
  return {
    color: normalizeHexColor(color, '#FF3B3B'),
    brushSize: normalizeBoundedNumber(brushSize, 8, [1, 80]),
    opacity: normalizeBoundedNumber(opacity, 0.55, [0.05, 1]),
  };
}

function parsedOverlay(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch (cause) {
    throw codedError('drawing_document_overlay_invalid', { cause });
  }
}

/** Fails at the first rule that the overlay breaks. It yields between parts that each take little time. */
function* overlayChecks(overlay: LooseRecord): Generator<void> {
  const encoder = new TextEncoder();
  let bytes = 0;
  for (const json of overlayTexts(overlay)) {
    if (EMBEDDED_FILE.test(json)) throw codedError('drawing_document_overlay_unsafe');
    bytes += encoder.encode(json).length;
    yield;
  }
  if (hasPixelShape(overlay)) throw codedError('drawing_document_overlay_image_unsafe');
  for (const part of partsOf(overlay)) {
    if (holdsPixels(part)) throw codedError('drawing_document_overlay_image_unsafe');
    yield;
  }
  if (bytes > MAX_OVERLAY_JSON_BYTES) throw codedError('drawing_document_overlay_too_large');
}

/** Joined, they are the overlay's JSON. Fails for what cannot be stored, such as a record that holds itself. */
function* overlayTexts(overlay: LooseRecord): Generator<string> {
  try {
    let separator = '{';
    for (const [key, value] of Object.entries(overlay)) {
      if (value === undefined) continue;
      yield `${separator}${JSON.stringify(key)}:`;
      separator = ',';
      if (!Array.isArray(value) || value.length === 0) yield JSON.stringify(value);
      else {
        for (const [index, item] of value.entries()) yield (index ? ',' : '[') + (JSON.stringify(item) ?? 'null');
        yield ']';
      }
    }
    yield separator === '{' ? '{}' : '}';
  } catch (cause) {
    throw codedError('drawing_document_overlay_unsafe', { cause });
  }
}

function partsOf(overlay: LooseRecord): unknown[] {
  return Object.values(overlay).flatMap((value) => (Array.isArray(value) ? value : [value]));
}

function holdsPixels(part: unknown): boolean {
  const values = [part];
  // The list grows while it is walked: a nested call for each level would end at a deep one.
  for (const value of values) {
    if (typeof value !== 'object' || value === null) continue;
    if (isRecord(value) && hasPixelShape(value)) return true;
    for (const inner of Object.values(value)) if (typeof inner === 'object' && inner !== null) values.push(inner);
  }
  return false;
}

function hasPixelShape(value: LooseRecord): boolean {
  return value.type === 'image' || PIXEL_KEYS.some((key) => Object.hasOwn(value, key));
}

function isDrawingImage(object: unknown): object is LooseRecord {
  return isRecord(object) && object.type === DRAWING_IMAGE_TYPE;
}

function objectsOf(holder: unknown): unknown[] {
  const { objects } = recordOf(holder);
  return Array.isArray(objects) ? [...objects] : [];
}
