/** The last viewport of a page, and its drawing scale. */
import { finiteNumberOf, recordOf } from '../records/looseValues.ts';
import { normalizeBoundedNumber, normalizeIso } from './drawingValues.ts';

export interface DrawingViewport {
  zoom: number;
  panX: number;
  panY: number;
}

export const DRAWING_MEASURE_UNITS = Object.freeze(['mm', 'm'] as const);
export type DrawingMeasureUnit = (typeof DRAWING_MEASURE_UNITS)[number];

/**
 * The drawing scale. Users set it by measuring a known length. Each page has its own, because a plan and an elevation
 * can have different scales.
 */
export interface DrawingPageMeasure {
  /** Millimeters per page unit, or null if no length has been measured. */
  mmPerPx: number | null;
  unit: DrawingMeasureUnit;
  /** Identifies the plan on which the scale was set. Null if it was set beside all images. */
  calibratedAt: string | null;
}

export const DRAWING_MEASURE_MM_PER_PX_MIN = 0.0001;
export const DRAWING_MEASURE_MM_PER_PX_MAX = 1_000_000;

export function normalizeViewport(value: unknown): DrawingViewport {
  const { zoom, panX, panY } = recordOf(value);
  return {
    zoom: normalizeBoundedNumber(zoom, 1, [0.05, 32]),
    panX: finiteNumberOf(panX) || 0,
    panY: finiteNumberOf(panY) || 0,
  };
}

export function normalizePageMeasure(value: unknown): DrawingPageMeasure {
  const { mmPerPx, unit, calibratedAt } = recordOf(value);
  const scale = finiteNumberOf(mmPerPx) ?? 0;
  const isCalibrated = scale >= DRAWING_MEASURE_MM_PER_PX_MIN && scale <= DRAWING_MEASURE_MM_PER_PX_MAX;
  return {
    mmPerPx: isCalibrated ? scale : null,
    unit: DRAWING_MEASURE_UNITS.find((known) => known === unit) ?? 'mm',
    calibratedAt: isCalibrated ? normalizeIso(calibratedAt, null) : null,
  };
}
