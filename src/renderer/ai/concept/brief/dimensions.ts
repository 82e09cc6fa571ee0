/** The size of the room or building: a preset, or custom values in millimeters. */
import { parseLength } from '../../../../shared/records/lengths.ts';
import type { Domain, RoomDimensions } from '../room/roomShape.ts';
import { CUSTOM_FIELDS, type CustomDimensionField, DIMENSION_PRESETS, type DimensionPresetId } from './choices.ts';

/**
 * The keys end in M like those of the room, but the texts hold millimeters unless the user types
 * another unit.
 */
export type CustomDraft = Record<keyof RoomDimensions, string>;

export type DimensionFailure = { isValid: false; reason: 'selectPreset' } | FieldFailure;
export interface FieldFailure {
  isValid: false;
  reason: 'required' | 'number' | 'range';
  field: CustomDimensionField;
}

export type DimensionSelection =
  | {
      isValid: true;
      dimensions: RoomDimensions;
      dimensionPresetId: DimensionPresetId;
      dimensionInputMode: 'preset' | 'custom';
    }
  | DimensionFailure;

export function customDraftOf(room: RoomDimensions): CustomDraft {
  // Rounds to whole millimeters, so 2.4 m becomes "2400".
  const text = (meters: number) => String(Math.round(meters * 1000));
  return { widthM: text(room.widthM), depthM: text(room.depthM), heightM: text(room.heightM) };
}

/** Returns the length in meters. */
export function validateCustomDimensionField(field: CustomDimensionField, draft: CustomDraft): number | FieldFailure {
  const text = draft[field.id].trim();
  const refuse = (reason: FieldFailure['reason']): FieldFailure => ({ isValid: false, reason, field });
  if (!text) return refuse('required');
  // The unit only applies to a bare number: "2400" and "240 cm" both give 2400.
  const millimeters = parseLength(text, 'mm');
  if (!Number.isFinite(millimeters)) return refuse('number');
  // The limits are in millimeters and inclusive, so they are compared before the conversion to
  // meters.
  if (millimeters < field.min || millimeters > field.max) return refuse('range');
  return millimeters / 1000;
}

export function resolveDimensionSelection(
  domain: Domain,
  presetId: string | null,
  draft: CustomDraft,
): DimensionSelection {
  const preset = DIMENSION_PRESETS[domain].find(({ id }) => id === presetId);
  // Covers null as well as an id that this domain doesn't have.
  if (!preset) return { isValid: false, reason: 'selectPreset' };
  // A preset with its own dimensions ignores the draft, even if the draft is invalid. A preset
  // without them stands for custom input.
  if (preset.dimensions) {
    const { id, dimensions } = preset;
    return { isValid: true, dimensions, dimensionPresetId: id, dimensionInputMode: 'preset' };
  }
  const dimensions = { widthM: 0, depthM: 0, heightM: 0 };
  for (const field of CUSTOM_FIELDS[domain]) {
    const length = validateCustomDimensionField(field, draft);
    // A failure is an object and a length is a number, so the type tells them apart. The first
    // failing field ends the loop, and the zeros above are not returned in its place.
    if (typeof length !== 'number') return length;
    dimensions[field.id] = length;
  }
  return { isValid: true, dimensions, dimensionPresetId: preset.id, dimensionInputMode: 'custom' };
}
