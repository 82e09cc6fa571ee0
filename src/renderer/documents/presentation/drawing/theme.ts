/** The theme of a master: colors, fonts and style presets. */
import { attributeOf, childOf, childrenOf, type XmlElement } from '../../../../shared/office/xmlElements.ts';

export const SCHEME_SLOTS = [
  ...['dk1', 'lt1', 'dk2', 'lt2', 'accent1', 'accent2', 'accent3', 'accent4', 'accent5', 'accent6'],
  ...['hlink', 'folHlink'],
] as const;

export interface PptxTheme {
  /** "#RRGGBB" by slot. Undefined slots are missing. */
  colors: ReadonlyMap<string, string>;
  /** Maps names such as "bg1" to slots. Depends on the slide. */
  clrMap?: ReadonlyMap<string, string>;
  majorFont?: string;
  minorFont?: string;
  majorEaFont?: string;
  minorEaFont?: string;
  majorCsFont?: string;
  minorCsFont?: string;
  /** By script, such as "Hang". */
  majorScriptFonts?: ReadonlyMap<string, string>;
  minorScriptFonts?: ReadonlyMap<string, string>;
  /** Shapes refer to these styles by index, starting at 1, or at 1001 for backgrounds. */
  fillStyles?: readonly XmlElement[];
  lnStyles?: readonly XmlElement[];
  effectStyles?: readonly XmlElement[];
  bgFillStyles?: readonly XmlElement[];
}

/** Takes the root element of a theme part. */
export function readTheme(root: XmlElement): PptxTheme {
  return readThemeElements(childOf(root, 'a:themeElements') ?? childOf(root, 'themeElements'));
}

/** Applies a chart's own colors and fonts to the theme of the slide. */
export function applyThemeOverride(base: PptxTheme | undefined, override: XmlElement): PptxTheme {
  const theme = base ?? { colors: new Map() };
  if (override.name !== 'a:themeOverride') return theme;
  const own = Object.entries(readThemeElements(override)).filter(([, value]) => value !== undefined);
  const merged: PptxTheme = Object.assign({ ...theme }, Object.fromEntries(own));
  return { ...merged, colors: new Map([...theme.colors, ...merged.colors]) };
}

function readThemeElements(elements: XmlElement | undefined): PptxTheme {
  const fonts = childOf(elements, 'a:fontScheme');
  const major = childOf(fonts, 'a:majorFont');
  const minor = childOf(fonts, 'a:minorFont');
  const formats = childOf(elements, 'a:fmtScheme');
  return {
    colors: readColors(childOf(elements, 'a:clrScheme')),
    majorFont: typeface(major, 'a:latin'),
    minorFont: typeface(minor, 'a:latin'),
    majorEaFont: typeface(major, 'a:ea'),
    minorEaFont: typeface(minor, 'a:ea'),
    majorCsFont: typeface(major, 'a:cs'),
    minorCsFont: typeface(minor, 'a:cs'),
    majorScriptFonts: readScriptFonts(major),
    minorScriptFonts: readScriptFonts(minor),
    fillStyles: styleList(formats, 'a:fillStyleLst'),
    lnStyles: styleList(formats, 'a:lnStyleLst'),
    effectStyles: styleList(formats, 'a:effectStyleLst'),
    bgFillStyles: styleList(formats, 'a:bgFillStyleLst'),
  };
}

function readColors(scheme: XmlElement | undefined): ReadonlyMap<string, string> {
  const colors = new Map<string, string>();
  for (const slot of SCHEME_SLOTS) {
    const holder = childOf(scheme, `a:${slot}`);
    const digits =
      attributeOf(childOf(holder, 'a:srgbClr'), 'val') ?? attributeOf(childOf(holder, 'a:sysClr'), 'lastClr');
    if (digits) colors.set(slot, `#${digits.toUpperCase()}`);
  }
  return colors;
}

/** An empty typeface means that the font depends on the script. */
function typeface(fonts: XmlElement | undefined, name: string): string | undefined {
  return attributeOf(childOf(fonts, name), 'typeface') || undefined;
}

function readScriptFonts(fonts: XmlElement | undefined): ReadonlyMap<string, string> | undefined {
  const entries = childrenOf(fonts, 'a:font').flatMap((font) => {
    const face = attributeOf(font, 'typeface');
    return face ? [[attributeOf(font, 'script') ?? '', face] as const] : [];
  });
  return entries.length > 0 ? new Map(entries) : undefined;
}

function styleList(formats: XmlElement | undefined, name: string): readonly XmlElement[] | undefined {
  const styles = childOf(formats, name)?.children ?? [];
  return styles.length > 0 ? styles : undefined;
}
