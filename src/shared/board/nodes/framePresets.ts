/** The presets for frames: paper sizes, screens and free formats. */
import type { Size } from '../model.ts';

export interface FramePreset {
  id: string;
  /**
   * The label of this preset before presets had ids. Several presets may have the same label but different aspect
   * ratios.
   */
  legacyLabel: string;
  size: Size;
  /** Width divided by height. */
  ratio?: number;
  /** Only for paper sizes. */
  widthInMm?: number;
}

export const FREE_FRAME = 'free';

export const FRAME_PRESETS: readonly FramePreset[] = [
  { id: FREE_FRAME, legacyLabel: 'Frame', size: { width: 960, height: 540 } },
  { id: 'slide', legacyLabel: '16:9', size: { width: 1280, height: 720 }, ratio: 16 / 9 },
  { id: 'a4-landscape', legacyLabel: 'A4', size: { width: 1188, height: 840 }, ratio: 297 / 210, widthInMm: 297 },
  { id: 'a4-portrait', legacyLabel: 'A4', size: { width: 840, height: 1188 }, ratio: 210 / 297, widthInMm: 210 },
  { id: 'a3-landscape', legacyLabel: 'A3', size: { width: 1680, height: 1188 }, ratio: 420 / 297, widthInMm: 420 },
  { id: 'square', legacyLabel: '1:1', size: { width: 960, height: 960 }, ratio: 1 },
];

/** Users resize frames by hand, so their aspect ratio is only approximately that of the preset. */
const RATIO_TOLERANCE = 0.01;

export function framePresetIdFromLegacyLabel(label: unknown, size: Partial<Size> | null | undefined): string | null {
  const name = typeof label === 'string' ? label.trim() : '';
  if (!name) return null;
  return FRAME_PRESETS.find((preset) => preset.legacyLabel === name && hasRatioOf(preset, size))?.id ?? null;
}

function hasRatioOf({ ratio }: FramePreset, size: Partial<Size> | null | undefined): boolean {
  const [width, height] = [Number(size?.width), Number(size?.height)];
  return !ratio || (width > 0 && height > 0 && Math.abs(width / height - ratio) <= ratio * RATIO_TOLERANCE);
}

/** Returns the width of the paper in millimeters, or undefined if the frame is no sheet of paper. */
export function paperWidthOf(presetId: string | null | undefined, size: Size): number | undefined {
  return FRAME_PRESETS.find((preset) => preset.id === presetId && hasRatioOf(preset, size))?.widthInMm;
}
