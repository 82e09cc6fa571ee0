/*
 * Switches between manual and automatic color settings. `beforeAuto` is both the switch and the
 * backup: the first call fills it with the temperature, tint and curves, and the next call puts
 * them back and clears it.
 */
import { AUTO_PRESET, NO_CURVES, type RetouchSettings } from './settings.ts';
import type { AutoAdjustment } from './toneMatch.ts';

/** Turns the automatic adjustment on, or turns it off and restores the previous settings. */
export function toggleAutoAdjust(settings: RetouchSettings, auto: AutoAdjustment): RetouchSettings {
  const { beforeAuto, filmPreset, temperature, tint, curves } = settings;
  if (beforeAuto) {
    // Only the automatic preset is removed; another one stays, with its amount.
    const isOwnPreset = filmPreset === AUTO_PRESET;
    return {
      ...settings,
      ...beforeAuto,
      beforeAuto: null,
      ...(isOwnPreset && { filmPreset: null, presetAmount: 100 }),
    };
  }
  return {
    ...settings,
    temperature: auto.temperature,
    tint: auto.tint,
    curves: { ...NO_CURVES, master: auto.curve },
    filmPreset: AUTO_PRESET,
    presetAmount: 100,
    beforeAuto: { temperature, tint, curves },
  };
}
