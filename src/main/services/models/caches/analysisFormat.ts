/** The format of a stored scene analysis ("analysis.json"): its surfaces and the names of their mask files. */
import { isRecord, type LooseRecord, listOf, recordOf, textOf } from '../../../../shared/records/looseValues.ts';
import { clampNumber, numberOf } from '../../../../shared/records/numbers.ts';
import type { AnalysisElement } from '../../../../shared/vision/caches.ts';
import { safeSegment, sha256Text } from './storedFields.ts';

export const ANALYSIS_CACHE_VERSION = 1;
export const ANALYSIS_FILE_NAME = 'analysis.json';
export const MAX_MASK_BYTES = 8 * 1024 * 1024;

export const ANALYSIS_CACHE_STATE = {
  COMPLETE_EMPTY: 'complete_empty',
  COMPLETE_WITH_MASKS: 'complete_with_masks',
  INCOMPLETE: 'incomplete',
} as const;
export type AnalysisCacheState = (typeof ANALYSIS_CACHE_STATE)[keyof typeof ANALYSIS_CACHE_STATE];

export type StoredElement = AnalysisElement & { maskFile?: string };

export interface AnalysisDocument {
  version: typeof ANALYSIS_CACHE_VERSION;
  assetKey: string;
  cacheState: AnalysisCacheState;
  incompleteReason?: IncompleteReason;
  savedAt: string;
  elements: readonly StoredElement[];
}

export type IncompleteReason = 'invalid_elements' | 'missing_mask_bytes';

const SCALE = 1000;
const MASK_FILE_NAME = /^mask-[A-Za-z0-9._-]+\.png$/;

/** Returns null for an element without a box, a pin or a prompt, because it could not be selected. */
export function sanitizeAnalysisElement(value: unknown, index: number, maskFile: string | null): StoredElement | null {
  const element = recordOf(value);
  const box = readBox(element.box_2d);
  const pin = readPin(element.pin_position ?? element.coord);
  const prompt = textOf(element.sam_prompt);
  if (!box || !pin || !prompt) return null;
  const id = elementIdOf(element, index);
  const isUnavailable = !maskFile && (element.maskUnavailable === true || element.isMaskAvailable === false);
  return {
    id,
    label: textOf(element.label) || id,
    surface: textOf(element.surface) || prompt,
    ...filled('material', element.material),
    ...filled('displayLabel', element.displayLabel),
    box_2d: box,
    pin_position: pin,
    sam_prompt: prompt,
    ...filled('sam_hint', element.sam_hint),
    ...(maskFile ? { maskFile } : {}),
    ...(isUnavailable ? { maskUnavailable: true } : {}),
  };
}

export function elementIdOf(element: LooseRecord, index: number): string {
  return textOf(element.id) || `surface_${index + 1}`;
}

export function maskFileNameOf(id: string, index: number): string {
  const segment = safeSegment(id, 72) || `surface-${index + 1}`;
  return `mask-${segment}-${sha256Text(`${index}:${id}`).slice(0, 8)}.png`;
}

/** Returns null if the name is not that of a mask file. */
export function sanitizeMaskFileName(value: unknown): string | null {
  const name = textOf(value).split(/[\\/]/).at(-1) ?? '';
  return MASK_FILE_NAME.test(name) ? name : null;
}

/** Returns the stored elements, or the reason why the document can't be used. */
export function readAnalysisDocument(document: unknown, assetKey: string): readonly unknown[] | string {
  if (!isRecord(document) || document.version !== ANALYSIS_CACHE_VERSION) return 'version_mismatch';
  const { cacheState, elements } = document;
  if (document.assetKey !== assetKey) return 'identity_mismatch';
  if (!Array.isArray(elements)) return 'invalid_elements';
  if (cacheState === ANALYSIS_CACHE_STATE.INCOMPLETE) return textOf(document.incompleteReason) || 'incomplete';
  const isMarkedEmpty = cacheState === ANALYSIS_CACHE_STATE.COMPLETE_EMPTY;
  const isStateRight = cacheState === undefined || isMarkedEmpty === (elements.length === 0);
  return isStateRight ? elements : 'invalid_empty_state';
}

/** The order is ymin, xmin, ymax, xmax. */
function readBox(value: unknown): AnalysisElement['box_2d'] | null {
  const [top, left, bottom, right] = listOf(value).slice(0, 4).map(roundedOf);
  if (top === undefined || left === undefined || bottom === undefined || right === undefined) return null;
  const isArea = [top, left, bottom, right].every(Number.isFinite) && bottom > top && right > left;
  if (!isArea) return null;
  // A surface outside the image keeps a narrow box at its edge. An empty box would make the stored analysis invalid, and
  // the image would be analyzed again each time.
  const [innerTop, innerLeft] = [clampNumber(top, 0, SCALE - 1), clampNumber(left, 0, SCALE - 1)];
  return [innerTop, innerLeft, clampNumber(bottom, innerTop + 1, SCALE), clampNumber(right, innerLeft + 1, SCALE)];
}

function readPin(value: unknown) {
  const [x, y] = [roundedOf(recordOf(value).x), roundedOf(recordOf(value).y)];
  return Number.isFinite(x) && Number.isFinite(y) ? { x: onScale(x), y: onScale(y) } : null;
}

function roundedOf(value: unknown): number {
  return Math.round(numberOf(value));
}

function onScale(value: number): number {
  return clampNumber(value, 0, SCALE);
}

function filled<Name extends string>(name: Name, value: unknown): { [Key in Name]?: string } {
  const text = textOf(value);
  const record: { [Key in Name]?: string } = {};
  if (text) record[name] = text;
  return record;
}
