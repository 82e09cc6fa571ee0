import type { PptxTheme } from './theme.ts';

/** The script that a font is chosen for. "han" means Han characters of an unknown language. */
export type EaScript = 'ja' | 'ko' | 'sc' | 'tc' | 'han';

const THEME_SCRIPTS: Readonly<Record<Exclude<EaScript, 'han'>, string>> = {
  ja: 'Jpan',
  ko: 'Hang',
  sc: 'Hans',
  tc: 'Hant',
};

/** Resolves references such as "+mn-ea". Returns other typefaces unchanged. */
export function resolveThemeFont(
  face: string | undefined,
  theme: PptxTheme | undefined,
  script?: EaScript,
): string | undefined {
  if (!face?.startsWith('+')) return face || undefined;
  const isMajor = face.startsWith('+mj');
  const latin = isMajor ? theme?.majorFont : theme?.minorFont;
  if (/^\+m[jn]-ea$/.test(face)) {
    const scriptFonts = isMajor ? theme?.majorScriptFonts : theme?.minorScriptFonts;
    return (isMajor ? theme?.majorEaFont : theme?.minorEaFont) ?? scriptFont(scriptFonts, script) ?? latin;
  }
  if (/^\+m[jn]-cs$/.test(face)) return (isMajor ? theme?.majorCsFont : theme?.minorCsFont) ?? latin;
  return face === '+mj-lt' ? theme?.majorFont : theme?.minorFont;
}

function scriptFont(fonts: ReadonlyMap<string, string> | undefined, script: EaScript | undefined): string | undefined {
  if (!fonts || !script) return undefined;
  if (script !== 'han') return fonts.get(THEME_SCRIPTS[script]);
  const candidates = Object.values(THEME_SCRIPTS).flatMap((name) => fonts.get(name) ?? []);
  return candidates.length === 1 ? candidates[0] : undefined;
}

const TRADITIONAL_REGIONS = /(^|-)(tw|hk|mo|hant)(-|$)/;

/** Returns the script of a language tag such as "ko-KR". */
export function languageScript(tag: string | undefined): Exclude<EaScript, 'han'> | undefined {
  const language = tag?.toLowerCase() ?? '';
  if (/^ja(-|$)/.test(language)) return 'ja';
  if (/^ko(-|$)/.test(language)) return 'ko';
  if (!/^zh(-|$)/.test(language)) return undefined;
  return TRADITIONAL_REGIONS.test(language) ? 'tc' : 'sc';
}
