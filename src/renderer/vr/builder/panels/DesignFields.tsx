/*
 * Describes the design settings of a tour as tables and turns such a table into input fields. A
 * table maps the name of a field to its control: a color, a switch, a scale with its limits, or a
 * set of named options. `DesignFields` walks through the table, takes each value from the object
 * it is given and reports a change with the name of the field, so storing it is up to the caller.
 */
import { useTranslation } from 'react-i18next';
import type { VrHotspotDesignKind, VrViewerDesign } from '../../../../shared/vr/model.ts';
import { type Scale, scaleOf } from '../../../../shared/vr/viewer/fieldRules.ts';
import type { VrTexts } from '../../../../shared/vr/vrTexts.ts';
import { ChoiceField, ColorField, ScaleField, SwitchField } from '../fields.tsx';
import { useVrTexts } from '../useVrTexts.ts';

/** The names of the options are keys of `VrTexts`, the texts that all parts of a tour share. */
type Control = 'color' | 'switch' | Scale | keyof Pick<VrTexts, 'buttonStyles' | 'menuLayouts' | 'menuAligns'>;
/**
 * The order of the entries is also the order of the fields on the screen.
 */
type Fields = Readonly<Record<string, Control>>;

const BUTTONS: Fields = {
  style: 'buttonStyles',
  buttonScale: scaleOf('VR_VIEWER_BUTTON_SCALE'),
  textScale: scaleOf('VR_VIEWER_TEXT_SCALE'),
  bgColor: 'color',
  textColor: 'color',
};
/**
 * The fields that all kinds of hotspots have in common.
 */
const HOTSPOT: Fields = {
  iconColor: 'color',
  iconScale: scaleOf('VR_HOTSPOT_ICON_SCALE'),
  iconStrokeScale: scaleOf('VR_HOTSPOT_ICON_STROKE_SCALE'),
  labelScale: scaleOf('VR_HOTSPOT_LABEL_SCALE'),
  labelTextScale: scaleOf('VR_HOTSPOT_LABEL_TEXT_SCALE'),
  labelBgColor: 'color',
  labelTextColor: 'color',
};

/**
 * Links add a switch and a color for the icon background. The other two kinds share one table, so
 * a change to it affects both.
 */
export const HOTSPOT_DESIGN_FIELDS: Readonly<Record<VrHotspotDesignKind, Fields>> = {
  link: { ...HOTSPOT, iconBgEnabled: 'switch', iconBgColor: 'color' },
  info: HOTSPOT,
  individual: HOTSPOT,
};

/**
 * `satisfies` makes the compiler demand a table for every part of the design except the font and
 * the hotspots, while `as const` keeps the exact field names in the type.
 */
export const DESIGN_FIELDS = {
  menu: {
    layout: 'menuLayouts',
    align: 'menuAligns',
    scale: scaleOf('VR_VIEWER_MENU_SCALE'),
    textScale: scaleOf('VR_VIEWER_TEXT_SCALE'),
    barBgColor: 'color',
    panelColor: 'color',
    textColor: 'color',
    showDividers: 'switch',
  },
  groupButtons: BUTTONS,
  toggleButtons: BUTTONS,
  minimap: {
    titleScale: scaleOf('VR_VIEWER_MINIMAP_TITLE_SCALE'),
    mapScale: scaleOf('VR_VIEWER_MINIMAP_MAP_SCALE'),
    pointerScale: scaleOf('VR_VIEWER_MINIMAP_POINTER_SCALE'),
    bgColor: 'color',
    baseColor: 'color',
    pointColor: 'color',
  },
  notice: { scale: scaleOf('VR_VIEWER_NOTICE_SCALE'), bgColor: 'color', textColor: 'color' },
  controls: {
    buttonScale: scaleOf('VR_VIEWER_BUTTON_SCALE'),
    iconScale: scaleOf('VR_VIEWER_CONTROLS_ICON_SCALE'),
    iconColor: 'color',
  },
} as const satisfies Record<keyof Omit<VrViewerDesign, 'fontFamily' | 'hotspots'>, Fields>;

export interface DesignFieldsProps {
  fields: Fields;
  values: object;
  onChange: (field: string, value: unknown) => void;
}

/**
 * Works without knowing the part of the design it edits, so names and values are plain strings and
 * unknowns here, and each control gets its value converted.
 */
export function DesignFields({ fields, values, onChange }: DesignFieldsProps) {
  const { t } = useTranslation('vrBuilder');
  const texts = useVrTexts();
  const held = values as Readonly<Record<string, unknown>>;
  return Object.entries(fields).map(([field, control]) => {
    // The cast only satisfies the type check. At run time, the key contains the real name, such as
    // "design.fields.bgColor", so a new field in a table needs a text too.
    const label = t(`design.fields.${field}` as 'design.fields.scale');
    const set = (value: unknown) => onChange(field, value);
    const value = held[field];
    if (control === 'color') return <ColorField key={field} label={label} value={String(value)} onChange={set} />;
    if (control === 'switch') return <SwitchField key={field} label={label} value={value === true} onChange={set} />;
    // Colors and switches have returned above, so a string that is left names a set of options in
    // `texts`.
    if (typeof control === 'string') {
      return (
        <ChoiceField key={field} label={label} choices={texts[control]} value={String(value) as never} onChange={set} />
      );
    }
    // What remains is a scale object, which supplies the limits and the step of the slider.
    return <ScaleField key={field} label={label} scale={control} value={Number(value)} onChange={set} />;
  });
}
