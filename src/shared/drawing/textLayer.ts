/**
 * The invisible text above an imported page, which makes its text selectable. Invalid parts are omitted, so that a page
 * is never rejected because of its text.
 */
import { finiteNumberOf, recordOf } from '../records/looseValues.ts';
import { cutText, removeUnpairedSurrogates } from '../records/texts.ts';

/** Position and size as fractions of the image, followed by the text. */
export type DrawingTextRun = [x: number, y: number, w: number, h: number, text: string];

export interface DrawingTextLayer {
  version: typeof DRAWING_TEXT_LAYER_VERSION;
  runs: DrawingTextRun[];
}

export const DRAWING_TEXT_LAYER_VERSION = 1;
export const DRAWING_TEXT_LAYER_MAX_RUNS = 5000;
export const DRAWING_TEXT_LAYER_MAX_RUN_CHARS = 1000;
export const DRAWING_TEXT_LAYER_MAX_BYTES = 1024 * 1024;

/** The precision with which positions are stored and checked. */
const STEPS = 100_000;
const OVERHANG = STEPS / 100;

/** Tabs and line feeds are allowed. */
const CONTROL_CHARACTERS = /[\0-\x08\x0b-\x1f\x7f]/g;
/** Patterns of embedded files. An overlay that contains them can't be saved. */
const EMBEDDED_FILE = /data:[\w.+-]+\/[\w.+-]+[;,]|blob:|^\s*data:/i;

export function normalizeDrawingTextLayer(value: unknown): DrawingTextLayer | null {
  const { version, runs } = recordOf(value);
  if (version !== DRAWING_TEXT_LAYER_VERSION || !Array.isArray(runs)) return null;
  const kept = runs
    .slice(0, DRAWING_TEXT_LAYER_MAX_RUNS)
    .map(normalizeDrawingTextRun)
    .filter((run) => run !== null);
  const layer = { version: DRAWING_TEXT_LAYER_VERSION, runs: kept } as const;
  const fits = new TextEncoder().encode(JSON.stringify(layer)).length <= DRAWING_TEXT_LAYER_MAX_BYTES;
  return kept.length > 0 && fits ? layer : null;
}

export function normalizeDrawingTextRun(value: unknown): DrawingTextRun | null {
  if (!Array.isArray(value) || typeof value[4] !== 'string') return null;
  const [x, y, w, h] = [stepsOf(value[0]), stepsOf(value[1]), stepsOf(value[2]), stepsOf(value[3])];
  const isInside = x >= -OVERHANG && y >= -OVERHANG && x + w <= STEPS + OVERHANG && y + h <= STEPS + OVERHANG;
  const cleaned = removeUnpairedSurrogates(value[4].replace(CONTROL_CHARACTERS, ''));
  const text = cutText(cleaned, DRAWING_TEXT_LAYER_MAX_RUN_CHARS);
  if (!(isInside && w > 0 && h > 0) || !text.trim() || EMBEDDED_FILE.test(text)) return null;
  return [x / STEPS, y / STEPS, w / STEPS, h / STEPS, text];
}

function stepsOf(value: unknown): number {
  return Math.round((finiteNumberOf(value) ?? Number.NaN) * STEPS) + 0;
}
