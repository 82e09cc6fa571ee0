/** Detects the script of a text, because each script has its own font. */
import type { EaScript } from '../drawing/themeFonts.ts';

const COMPLEX =
  /[\u0590-\u07bf\u08a0-\u08ff\u0900-\u0dff\u0e00-\u0eff\u1000-\u109f\u1780-\u17ff\ufb1d-\ufdff\ufe70-\ufeff]/;
const EAST_ASIAN =
  /[\u1100-\u11ff\u2e80-\u303e\u3041-\u33ff\u3400-\u9fff\ua960-\ua97f\uac00-\ud7a3\uf900-\ufaff\ufe30-\ufe4f\uff00-\uffef]/;
const KANA = /[\u3040-\u30ff\u31f0-\u31ff]/;
const HANGUL = /[\uac00-\ud7af\u1100-\u11ff]/;
const HAN = /[\u3400-\u9fff\uf900-\ufaff]/;
const SYMBOLS = /^[\uf000-\uf0ff]+$/;

export function hasComplexScript(text: string): boolean {
  return COMPLEX.test(text);
}

export function hasEastAsianScript(text: string): boolean {
  return EAST_ASIAN.test(text);
}

/** Whether the text consists of private-use characters, which only a symbol font can show. */
export function isSymbolText(text: string): boolean {
  return SYMBOLS.test(text.replace(/\s/g, ''));
}

/** Han characters are used in several languages, so the inherited script takes precedence. */
export function textScript(text: string, inherited: EaScript | undefined): EaScript | undefined {
  if (KANA.test(text)) return 'ja';
  if (HANGUL.test(text)) return 'ko';
  return inherited ?? (HAN.test(text) ? 'han' : undefined);
}

/** Files from Macs contain decomposed Hangul, which many fonts show as single letters. */
export function normalizeRunText(text: string): string {
  return text.replace(/\r\n?|\v/g, '\n').normalize('NFC');
}
