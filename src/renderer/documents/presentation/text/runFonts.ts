/** Picks the font of a run that matches the script of its text. */
import { attributeOf, childOf, type XmlElement } from '../../../../shared/office/xmlElements.ts';
import { wholeAttribute } from '../drawing/numbers.ts';
import type { PptxTheme } from '../drawing/theme.ts';
import { type EaScript, languageScript, resolveThemeFont } from '../drawing/themeFonts.ts';
import type { PptxMergedLevel } from './inheritance.ts';
import { hasComplexScript, hasEastAsianScript, isSymbolText, textScript } from './scripts.ts';

export interface ChosenFont {
  fontFamily?: string;
  latinFamily?: string;
  fontScriptHint?: string;
  /** The name of the style that the family comes from. */
  source: string;
}

type Slot = 'latin' | 'ea' | 'cs';

/** The character sets of Windows, by number. */
const CHARSET_SCRIPTS: ReadonlyMap<number, EaScript> = new Map([
  [128, 'ja'],
  [129, 'ko'],
  [130, 'ko'],
  [134, 'sc'],
  [136, 'tc'],
]);

export function chooseFont(
  properties: XmlElement | undefined,
  { text, base, theme }: { text: string; base: PptxMergedLevel | undefined; theme: PptxTheme | undefined },
): ChosenFont {
  const symbolFont = resolveThemeFont(attributeOf(childOf(properties, 'a:sym'), 'typeface'), theme);
  if (symbolFont && isSymbolText(text)) return { fontFamily: symbolFont, source: 'run' };

  const language = runLanguage(properties);
  const script = language ?? textScript(text, base?.eaScript);
  const own = (slot: Slot) => attributeOf(childOf(properties, `a:${slot}`), 'typeface') || undefined;
  const families: Readonly<Record<Slot, string | undefined>> = {
    latin: resolveThemeFont(own('latin'), theme, script) ?? base?.latinFont,
    ea: resolveThemeFont(own('ea') ?? base?.eaFontRef, theme, script) ?? base?.eaFont,
    cs: resolveThemeFont(own('cs'), theme, script) ?? base?.csFont,
  };
  const isEastAsian = hasEastAsianScript(text);
  const slot = slotOrder(text, isEastAsian).find((each) => families[each]);
  if (!slot) return theme?.minorFont ? { fontFamily: theme.minorFont, source: 'theme minor' } : { source: 'default' };

  const fontFamily = families[slot];
  const declared = own(slot) && charsetScript(childOf(properties, `a:${slot}`));
  return {
    fontFamily,
    latinFamily: slot === 'ea' && families.latin !== fontFamily ? families.latin : undefined,
    fontScriptHint: (isEastAsian ? language : undefined) ?? declared,
    source: fontSource(slot, own(slot), base),
  };
}

function runLanguage(properties: XmlElement | undefined): EaScript | undefined {
  return languageScript(attributeOf(properties, 'altLang')) ?? languageScript(attributeOf(properties, 'lang'));
}

function slotOrder(text: string, isEastAsian: boolean): readonly Slot[] {
  if (hasComplexScript(text)) return ['cs', 'latin', 'ea'];
  return isEastAsian ? ['ea', 'latin'] : ['latin', 'ea'];
}

function charsetScript(font: XmlElement | undefined): EaScript | undefined {
  return CHARSET_SCRIPTS.get((wholeAttribute(font, 'charset') ?? 0) & 255);
}

function fontSource(slot: Slot, own: string | undefined, base: PptxMergedLevel | undefined): string {
  if (own) return themeLabel(own) ?? 'run';
  const property = { latin: 'latinFont', ea: 'eaFont', cs: 'csFont' } as const;
  const reference = { latin: base?.latinFontRef, ea: base?.eaFontRef, cs: undefined }[slot];
  const inherited = base?.src?.[property[slot]] ?? 'inherited';
  return [themeLabel(reference), inherited].filter(Boolean).join(' via ');
}

function themeLabel(face: string | undefined): string | undefined {
  if (!face?.startsWith('+')) return undefined;
  return face.startsWith('+mj') ? 'theme major' : 'theme minor';
}
