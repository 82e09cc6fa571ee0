/** The definition of the form for inquiries from visitors. It never contains data that somebody has entered. */

import { clampNumber } from '../records/numbers.ts';
import {
  VR_PROJECT_DEFAULT_FORM_CONFIG,
  VR_PROJECT_FORM_CONSENT_LABEL_MAX_LENGTH,
  VR_PROJECT_FORM_CONSENT_PURPOSE_MAX_LENGTH,
  VR_PROJECT_FORM_FIELD_KEYS,
  VR_PROJECT_FORM_RETENTION_DAYS_MAX,
  VR_PROJECT_FORM_RETENTION_DAYS_MIN,
  VR_PROJECT_FORM_SUBMIT_LABEL_MAX_LENGTH,
  VR_PROJECT_FORM_TITLE_MAX_LENGTH,
} from './constants/vrProjectConstants.ts';
import type { VrFormFieldConfig, VrFormFieldKey, VrProjectFormConfig } from './model.ts';
import { limitText, normalizeStrictBoolean, objectOf, recordByKeys } from './values.ts';
import { normalizeViewerHexColor } from './viewer/fieldRules.ts';

/**
 * Supplies the fallback for each field on its own, so one invalid value doesn't reset the rest of
 * the form.
 */
const DEFAULTS = VR_PROJECT_DEFAULT_FORM_CONFIG;

/**
 * Builds the result from a fixed set of members instead of spreading the stored form, so unknown
 * members are left out. A new setting must therefore be added here as well as to the type, or it
 * is lost at the next normalization. The nested parts go through `objectOf` first, so that reading
 * their members doesn't fail if a part is missing.
 */
export function normalizeVrProjectFormConfig(formConfig?: unknown): VrProjectFormConfig {
  const form = objectOf(formConfig);
  const reservation = objectOf(form.reservation);
  const consent = objectOf(form.consent);
  return {
    enabled: normalizeStrictBoolean(form.enabled, DEFAULTS.enabled),
    title: normalizeClampedString(form.title, DEFAULTS.title, VR_PROJECT_FORM_TITLE_MAX_LENGTH),
    submitLabel: normalizeClampedString(
      form.submitLabel,
      DEFAULTS.submitLabel,
      VR_PROJECT_FORM_SUBMIT_LABEL_MAX_LENGTH,
    ),
    fabBackgroundColor: normalizeViewerHexColor(form.fabBackgroundColor, DEFAULTS.fabBackgroundColor),
    fabTextColor: normalizeViewerHexColor(form.fabTextColor, DEFAULTS.fabTextColor),
    fields: recordByKeys(VR_PROJECT_FORM_FIELD_KEYS, (key) => normalizeVrProjectFormFieldConfig(key, form.fields)),
    reservation: {
      enabled: normalizeStrictBoolean(reservation.enabled, DEFAULTS.reservation.enabled),
      dateEnabled: normalizeStrictBoolean(reservation.dateEnabled, DEFAULTS.reservation.dateEnabled),
      timeEnabled: normalizeStrictBoolean(reservation.timeEnabled, DEFAULTS.reservation.timeEnabled),
    },
    consent: {
      purposeText: normalizeClampedString(
        consent.purposeText,
        DEFAULTS.consent.purposeText,
        VR_PROJECT_FORM_CONSENT_PURPOSE_MAX_LENGTH,
      ),
      label: normalizeClampedString(consent.label, DEFAULTS.consent.label, VR_PROJECT_FORM_CONSENT_LABEL_MAX_LENGTH),
      retentionDays: normalizeFormRetentionDays(consent.retentionDays),
    },
  };
}

/**
 * Takes the whole `fields` value and looks up the entry itself, because both the container and the
 * entry can be missing or malformed. `enabled` and `required` are decided independently, each with
 * the default of this particular field.
 */
function normalizeVrProjectFormFieldConfig(fieldKey: VrFormFieldKey, fields: unknown): VrFormFieldConfig {
  const { enabled, required } = objectOf(objectOf(fields)[fieldKey]);
  const defaults = DEFAULTS.fields[fieldKey];
  return {
    enabled: normalizeStrictBoolean(enabled, defaults.enabled),
    required: normalizeStrictBoolean(required, defaults.required),
  };
}

/** Keeps an empty string, because the author may have deleted the text. */
function normalizeClampedString(value: unknown, fallback: string, maxLength: number): string {
  // Only values that aren't strings, such as null or 5, get the fallback, which is returned
  // without being shortened.
  return typeof value === 'string' ? limitText(value, maxLength) : fallback;
}

/**
 * Accepts real numbers only: the string '30' leads to the default, not to 30.
 */
function normalizeFormRetentionDays(value: unknown): number {
  // Must come before the clamping. `Math.trunc` keeps NaN and Infinity as they are, and Infinity
  // should count as invalid input rather than as a wish for the longest period.
  if (typeof value !== 'number' || !Number.isFinite(value)) return DEFAULTS.consent.retentionDays;
  // The fraction is cut off, not rounded, before the limits apply: 30.9 is treated as 30.
  return clampNumber(Math.trunc(value), VR_PROJECT_FORM_RETENTION_DAYS_MIN, VR_PROJECT_FORM_RETENTION_DAYS_MAX);
}
