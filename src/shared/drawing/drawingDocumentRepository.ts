/**
 * Validates the parts of a drawing document: overlays with drawn objects, their images, the background and the pen.
 * Every record is checked whenever it is saved or loaded.
 */

import { codedError } from '../errors/codedError.ts';
import { isRecord, type LooseRecord, recordOf } from '../records/looseValues.ts';
import { assertOverlayMediaId, overlayMediaIdOf } from './drawingIds.ts';
import { normalizeBoundedNumber, normalizeHexColor } from './drawingValues.ts';

export const MAX_OVERLAY_JSON_BYTES = 8 * 1024 * 1024;

/**
 * The type of overlay objects that show an image of the document. `sornDrawingMediaId` contains the id of the image.
 */
export const DRAWING_IMAGE_TYPE = 'sorn-drawing-image';

const BACKGROUND_PRESETS = ['none', 'solid', 'grid-light', 'grid-dark', 'dot-light', 'dot-dark'] as const;

export interface DrawingBackground {
  preset: (typeof BACKGROUND_PRESETS)[number];
  color: string;
  patternScale: number;
}

/** The pen settings of the drawing editor. */
export interface DrawingEditorState {
  color: string;
  brushSize: number;
  opacity: number;
}

/** Matches strings that start with the URL of an embedded file, also within other strings. */
const EMBEDDED_FILE = /"(?:data:[\w.+-]+\/[\w.+-]+[;,]|blob:)/i;
/** With `type` "image", these keys show that the canvas has written an image with its pixels. */
const PIXEL_KEYS = ['src', '_element', 'canvas'];
const SLICE_MS = 8;

/** Overlays that `checkOverlayInSlices` has already checked. */
const checkedOverlays = new WeakSet<LooseRecord>();

/**
 * Returns the overlay unchanged if it is valid, otherwise throws. If the value isn't a record, returns an empty
 * overlay.
 */
export function normalizeOverlayJson(value: unknown): LooseRecord {
  const overlay = typeof value === 'string' ? parsedOverlay(value) : value;
  if (!isRecord(overlay)) return { schemaVersion: 1, objects: [], background: null };
  if (!checkedOverlays.has(overlay)) for (const _part of overlayChecks(overlay));
  return overlay;
}

/**
 * Does the checks of `normalizeOverlayJson` in advance and in short slices, because a page with thousands of strokes
 * would block the event loop. The overlay must not be modified afterwards.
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

/** Returns the ids of the images on the overlay, without those in groups. */
export function collectOverlayMediaIds(overlay: unknown): Set<string> {
  return new Set(
    objectsOf(overlay)
      .filter(isDrawingImage)
      .map(({ sornDrawingMediaId }) => assertOverlayMediaId(sornDrawingMediaId)),
  );
}

/**
 * Returns the ids of all images, including those in groups, to copy or delete their files. Invalid ids in groups are
 * skipped, because saving doesn't check them.
 */
export function collectNestedOverlayMediaIds(overlay: unknown): Set<string> {
  return new Set(
    collectNestedImages(overlay).flatMap(({ sornDrawingMediaId }) => overlayMediaIdOf(sornDrawingMediaId) ?? []),
  );
}

/** Returns all objects that show an image, including those in groups. */
export function collectNestedImages(overlay: unknown): LooseRecord[] {
  const objects = objectsOf(overlay);
  for (const object of objects) for (const inner of objectsOf(object)) objects.push(inner);
  return objects.filter(isDrawingImage);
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

/** Throws if the overlay breaks a rule. Yields between short steps. */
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
    if (containsPixels(part)) throw codedError('drawing_document_overlay_image_unsafe');
    yield;
  }
  if (bytes > MAX_OVERLAY_JSON_BYTES) throw codedError('drawing_document_overlay_too_large');
}

/**
 * Yields the overlay's JSON in parts. Throws if it can't be serialized, for example because of a circular reference.
 */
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

function containsPixels(part: unknown): boolean {
  const values = [part];
  // The list grows during the loop. Recursion would exceed the call stack for deeply nested values.
  for (const value of values) {
    if (typeof value !== 'object' || value === null) continue;
    if (isRecord(value) && hasPixelShape(value)) return true;
    for (const inner of Object.values(value)) if (typeof inner === 'object' && inner !== null) values.push(inner);
  }
  return false;
}

function hasPixelShape(value: LooseRecord): boolean {
  // The canvas would load the `source` of a pattern, which another user may have set to any URL.
  const isPattern = typeof value.source === 'string' && /[:/]/.test(value.source);
  return value.type === 'image' || isPattern || PIXEL_KEYS.some((key) => Object.hasOwn(value, key));
}

function isDrawingImage(object: unknown): object is LooseRecord {
  return isRecord(object) && object.type === DRAWING_IMAGE_TYPE;
}

function objectsOf(holder: unknown): unknown[] {
  const { objects } = recordOf(holder);
  return Array.isArray(objects) ? [...objects] : [];
}
