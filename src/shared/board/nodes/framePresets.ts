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
}

export const FREE_FRAME = 'free';

export const FRAME_PRESETS: readonly FramePreset[] = [
  { id: FREE_FRAME, legacyLabel: 'Frame', size: { width: 960, height: 540 } },
  { id: 'slide', legacyLabel: '16:9', size: { width: 1280, height: 720 }, ratio: 16 / 9 },
  { id: 'a4-landscape', legacyLabel: 'A4', size: { width: 1188, height: 840 }, ratio: 297 / 210 },
  { id: 'a4-portrait', legacyLabel: 'A4', size: { width: 840, height: 1188 }, ratio: 210 / 297 },
  { id: 'a3-landscape', legacyLabel: 'A3', size: { width: 1680, height: 1188 }, ratio: 420 / 297 },
  { id: 'square', legacyLabel: '1:1', size: { width: 960, height: 960 }, ratio: 1 },
];

/** Users resize frames by hand, so their aspect ratio is only approximately that of the preset. */
const RATIO_TOLERANCE = 0.01;

export function framePresetIdFromLegacyLabel(label: unknown, size: Partial<Size> | null | undefined): string | null {
  const name = typeof label === 'string' ? label.trim() : '';
  if (!name) return null;
  const ratio = Number(size?.width) / Number(size?.height);
  const isUsable = Number(size?.width) > 0 && Number(size?.height) > 0 && Number.isFinite(ratio);
  const fits = (preset: FramePreset) =>
    !preset.ratio || (isUsable && Math.abs(ratio - preset.ratio) <= preset.ratio * RATIO_TOLERANCE);
  return FRAME_PRESETS.find((preset) => preset.legacyLabel === name && fits(preset))?.id ?? null;
}
