/** The design of hotspots: a default for each kind, and fields that single hotspots override. */
import { memberOf } from '../../records/memberOf.ts';
import * as constants from '../constants/vrViewerConstants.ts';
import type { VrHotspotDesign, VrHotspotDesignField, VrHotspotDesignKind, VrHotspotDesignOverrides } from '../model.ts';
import { isObject, normalizeStrictBoolean, objectOf, recordByKeys } from '../values.ts';
import {
  colorRule,
  normalizeOptionalScaleMultiplier,
  normalizeViewerHexColor,
  scaleOf,
  scaleRule,
} from './fieldRules.ts';

export const normalizeVrHotspotIconColor = colorRule(constants.VR_VIEWER_DEFAULT_COLOR);
export const normalizeVrHotspotIconScale = scaleRule(
  'VR_HOTSPOT_ICON_SCALE',
  constants.VR_HOTSPOT_DEFAULT_ICON_SCALE,
  constants.VR_HOTSPOT_ICON_SCALE_MULTIPLIERS,
);
export const normalizeVrHotspotIconStrokeScale = scaleRule(
  'VR_HOTSPOT_ICON_STROKE_SCALE',
  constants.VR_HOTSPOT_DEFAULT_ICON_STROKE_SCALE,
);
export const normalizeVrHotspotIconBgColor = colorRule(constants.VR_HOTSPOT_DEFAULT_ICON_BG_COLOR);
export const normalizeVrHotspotLabelScale = scaleRule(
  'VR_HOTSPOT_LABEL_SCALE',
  constants.VR_HOTSPOT_DEFAULT_LABEL_SCALE,
);
export const normalizeVrHotspotLabelTextScale = scaleRule(
  'VR_HOTSPOT_LABEL_TEXT_SCALE',
  constants.VR_HOTSPOT_DEFAULT_LABEL_TEXT_SCALE,
);
export const normalizeVrHotspotLabelBgColor = colorRule(constants.VR_HOTSPOT_DEFAULT_LABEL_BG_COLOR);
export const normalizeVrHotspotLabelTextColor = colorRule(constants.VR_HOTSPOT_DEFAULT_LABEL_TEXT_COLOR);

export function normalizeVrHotspotIconBgEnabled(value?: unknown): boolean {
  return normalizeStrictBoolean(value, constants.VR_HOTSPOT_DEFAULT_ICON_BG_ENABLED);
}

export function normalizeVrHotspotShowLabel(showLabel?: unknown): boolean {
  return normalizeStrictBoolean(showLabel, true);
}

export function normalizeVrHotspotsDesignSettings(
  hotspotsDesignSettings?: unknown,
): Record<VrHotspotDesignKind, VrHotspotDesign> {
  const stored = objectOf(hotspotsDesignSettings);
  return recordByKeys(constants.VR_HOTSPOT_DESIGN_KINDS, (kind) =>
    normalizeVrHotspotDesignSettings(stored[kind], kind),
  );
}

export function normalizeVrHotspotDesignSettings(
  hotspotDesignSettings?: unknown,
  kind?: VrHotspotDesignKind,
): VrHotspotDesign {
  const stored = objectOf(hotspotDesignSettings);
  return {
    iconColor: normalizeVrHotspotIconColor(stored.iconColor),
    iconScale: normalizeVrHotspotIconScale(stored.iconScale),
    iconStrokeScale: normalizeVrHotspotIconStrokeScale(stored.iconStrokeScale),
    labelScale: normalizeVrHotspotLabelScale(stored.labelScale),
    labelTextScale: normalizeVrHotspotLabelTextScale(stored.labelTextScale),
    labelBgColor: normalizeVrHotspotLabelBgColor(stored.labelBgColor),
    labelTextColor: normalizeVrHotspotLabelTextColor(stored.labelTextColor),
    ...(kind === constants.VR_HOTSPOT_DESIGN_KIND_LINK && {
      iconBgColor: normalizeVrHotspotIconBgColor(stored.iconBgColor),
      iconBgEnabled: normalizeVrHotspotIconBgEnabled(stored.iconBgEnabled),
    }),
  };
}

/** Returns the complete design of a hotspot. */
export function resolveVrHotspotDesignSettings(
  design: unknown,
  hotspot: unknown,
  kind?: VrHotspotDesignKind,
): VrHotspotDesign {
  return { ...normalizeVrHotspotDesignSettings(design, kind), ...normalizeVrHotspotInstanceDesignFields(hotspot) };
}

export function normalizeVrHotspotInstanceDesignFields(hotspot: unknown): VrHotspotDesignOverrides {
  const stored = objectOf(hotspot);
  const overrides = constants.VR_HOTSPOT_INSTANCE_DESIGN_FIELDS.map(
    (field) => [field, normalizeVrHotspotInstanceDesignField(field, memberOf(stored, field))] as const,
  );
  return Object.fromEntries(overrides.filter(([, value]) => value !== undefined));
}

/** Returns undefined if the hotspot doesn't override the field. */
export function normalizeVrHotspotInstanceDesignField(field: VrHotspotDesignField, value: unknown) {
  return memberOf(OVERRIDE_RULES, field)?.(value);
}

export function hasVrHotspotInstanceDesignOverride(hotspot: unknown, field: VrHotspotDesignField): boolean {
  return isObject(hotspot) && normalizeVrHotspotInstanceDesignField(field, memberOf(hotspot, field)) !== undefined;
}

export function hasVrHotspotInstanceDesignOverrides(hotspot: unknown): boolean {
  return constants.VR_HOTSPOT_INSTANCE_DESIGN_FIELDS.some((field) =>
    hasVrHotspotInstanceDesignOverride(hotspot, field),
  );
}

const OVERRIDE_RULES: Readonly<
  Record<VrHotspotDesignField, (value: unknown) => string | number | boolean | undefined>
> = {
  iconColor: (value) => normalizeViewerHexColor(value),
  iconScale: ownScale('VR_HOTSPOT_ICON_SCALE', constants.VR_HOTSPOT_ICON_SCALE_MULTIPLIERS),
  iconStrokeScale: ownScale('VR_HOTSPOT_ICON_STROKE_SCALE'),
  iconBgColor: (value) => normalizeViewerHexColor(value),
  iconBgEnabled: (value) => (typeof value === 'boolean' ? value : undefined),
  labelScale: ownScale('VR_HOTSPOT_LABEL_SCALE'),
  labelTextScale: ownScale('VR_HOTSPOT_LABEL_TEXT_SCALE'),
  labelBgColor: (value) => normalizeViewerHexColor(value),
  labelTextColor: (value) => normalizeViewerHexColor(value),
};

function ownScale(...scale: Parameters<typeof scaleOf>) {
  return (value: unknown) => normalizeOptionalScaleMultiplier(value, scaleOf(...scale));
}
