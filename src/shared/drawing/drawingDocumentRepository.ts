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

/** The overlay as it was given, once it is sound. What is no record at all is an empty overlay. */
export function normalizeOverlayJson(value: unknown): LooseRecord {
  const overlay = typeof value === 'string' ? parsedOverlay(value) : value;
  if (!isRecord(overlay)) return { schemaVersion: 1, objects: [], background: null };
  const json = serializedOverlay(overlay);
  if (EMBEDDED_FILE.test(json)) throw codedError('drawing_document_overlay_unsafe');
  if (holdsPixels(overlay)) throw codedError('drawing_document_overlay_image_unsafe');
  if (new TextEncoder().encode(json).length > MAX_OVERLAY_JSON_BYTES) {
    throw codedError('drawing_document_overlay_too_large');
  }
  return overlay;
}

/** The pictures that the overlay's own objects name; those inside groups are not looked at. */
export function collectOverlayMediaIds(overlay: unknown): Set<string> {
  return new Set(
    objectsOf(overlay)
      .filter(isDrawingImage)
      .map(({ sornDrawingMediaId }) => assertOverlayMediaId(sornDrawingMediaId)),
  );
}

/** For copying or deleting the files of pictures. No save has tested what groups hold, so a damaged id is passed over. */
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

/** Fails for what cannot be stored, such as a record that holds itself or lies too deep. */
function serializedOverlay(overlay: LooseRecord): string {
  try {
    return JSON.stringify(overlay);
  } catch (cause) {
    throw codedError('drawing_document_overlay_unsafe', { cause });
  }
}

function holdsPixels(overlay: LooseRecord): boolean {
  const values: object[] = [overlay];
  // The list grows while it is walked: a nested call for each level would end at a deep one.
  for (const value of values) {
    if (isRecord(value) && (value.type === 'image' || PIXEL_KEYS.some((key) => Object.hasOwn(value, key)))) return true;
    for (const inner of Object.values(value)) if (typeof inner === 'object' && inner !== null) values.push(inner);
  }
  return false;
}

function isDrawingImage(object: unknown): object is LooseRecord {
  return isRecord(object) && object.type === DRAWING_IMAGE_TYPE;
}

function objectsOf(holder: unknown): unknown[] {
  const { objects } = recordOf(holder);
  return Array.isArray(objects) ? [...objects] : [];
}
