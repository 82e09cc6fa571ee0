/** Tells by its characters which writing a text is in, because each writing has a font of its own. */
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

/** Whether the text consists of places in a symbol font, which mean nothing in any other font. */
export function isSymbolText(text: string): boolean {
  return SYMBOLS.test(text.replace(/\s/g, ''));
}

/** Chinese characters alone do not settle it, so what was inherited goes first. */
export function textScript(text: string, inherited: EaScript | undefined): EaScript | undefined {
  if (KANA.test(text)) return 'ja';
  if (HANGUL.test(text)) return 'ko';
  return inherited ?? (HAN.test(text) ? 'han' : undefined);
}

/** Files from Macs take Korean syllables apart, which many fonts then show as single letters. */
export function normalizeRunText(text: string): string {
  return text.replace(/\r\n?|\v/g, '\n').normalize('NFC');
}
