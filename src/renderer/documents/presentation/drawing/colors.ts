/** Reads colors as "#RRGGBB", or "#RRGGBBAA" if they are transparent. */
import { attributeOf, childOf, type XmlElement } from '../../../../shared/office/xmlElements.ts';
import { applyColorTransforms } from './colorTransforms.ts';
import { presetColor } from './presetColors.ts';
import type { PptxTheme } from './theme.ts';

/** The default color map. */
const DEFAULT_MAP: ReadonlyMap<string, string> = new Map([
  ['bg1', 'lt1'],
  ['tx1', 'dk1'],
  ['bg2', 'lt2'],
  ['tx2', 'dk2'],
]);

/** Used for system colors without `lastClr`. */
const SYSTEM_COLORS: ReadonlyMap<string, string> = new Map([
  ['window', '#FFFFFF'],
  ['windowText', '#000000'],
]);

/** Takes the parent of the color, such as `a:solidFill`. `phClr` replaces the placeholder color of theme styles. */
export function readColor(holder: XmlElement | undefined, theme?: PptxTheme, phClr?: string): string | undefined {
  for (const [name, read] of COLOR_KINDS) {
    const element = childOf(holder, name);
    if (!element) continue;
    const base = read(element, theme, phClr);
    return base && applyColorTransforms(base, element);
  }
  return undefined;
}

type ColorReader = (element: XmlElement, theme?: PptxTheme, phClr?: string) => string | undefined;

const COLOR_KINDS: readonly (readonly [string, ColorReader])[] = [
  ['a:srgbClr', (element) => hexColor(attributeOf(element, 'val'))],
  ['a:schemeClr', (element, theme, phClr) => resolveSchemeColor(attributeOf(element, 'val') ?? '', theme, phClr)],
  ['a:sysClr', (element) => readSystemColor(attributeOf(element, 'val'), attributeOf(element, 'lastClr'))],
  ['a:prstClr', (element) => presetColor(attributeOf(element, 'val') ?? '')],
];

export function hexColor(digits: string | undefined): string | undefined {
  return digits ? `#${digits.toUpperCase()}` : undefined;
}

export function resolveSchemeColor(name: string, theme?: PptxTheme, phClr?: string): string | undefined {
  if (name === 'phClr') return phClr;
  const slot = DEFAULT_MAP.has(name) ? (theme?.clrMap?.get(name) ?? DEFAULT_MAP.get(name)) : name;
  return theme?.colors.get(slot ?? name);
}

export function readSystemColor(name: string | undefined, lastColor: string | undefined): string | undefined {
  return hexColor(lastColor) ?? SYSTEM_COLORS.get(name ?? '');
}
