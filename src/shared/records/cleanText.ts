/**
 * Removes characters that PostgreSQL can't store in JSON: null characters and unpaired surrogates, which remain when an
 * emoji is cut in half. A single one would prevent a whole board from being saved. They are invisible, so nobody misses
 * them.
 *
 * Also limits a letter to 30 accents, like Unicode's stream-safe text. No language needs more, and a window that shows a
 * letter with many thousands of them freezes.
 */

/** Thai and Lao AM and the skin colors of emojis belong to their letter, too. */
const ACCENT = String.raw`[\p{M}\p{EMod}\u0e33\u0eb3]`;
/** Invisible characters between accents don't make them harmless. */
const EXCESS_ACCENT = new RegExp(String.raw`${ACCENT}(?<=(?:${ACCENT}\p{Cf}*){31})`, 'gu');

export function cleanText(text: string): string {
  const whole = text.isWellFormed() ? text : text.replace(/[\ud800-\udfff]/gu, '');
  return whole.replaceAll('\0', '').replace(EXCESS_ACCENT, '');
}

/** Cleans all strings and keys in a JSON value. Returns the same value if it is already clean. */
export function cleanJson<Value>(value: Value): Value {
  return cleaned(value) as Value;
}

function cleaned(value: unknown): unknown {
  if (typeof value === 'string') return cleanText(value);
  if (typeof value !== 'object' || value === null || ArrayBuffer.isView(value)) return value;
  if (Array.isArray(value)) {
    const list = value.map(cleaned);
    return list.some((entry, index) => entry !== value[index]) ? list : value;
  }
  const entries = Object.entries(value);
  let isClean = true;
  for (const entry of entries) {
    const [name, member] = entry;
    entry[0] = cleanText(name);
    entry[1] = cleaned(member);
    isClean &&= entry[0] === name && entry[1] === member;
  }
  return isClean ? value : Object.fromEntries(entries);
}

/** Cleans serialized JSON, which is much faster than parsing it. */
export function cleanJsonText(json: string): string {
  return withoutUnstorable(json).replace(EXCESS_ACCENT, '');
}

function withoutUnstorable(json: string): string {
  if (!/\\u(?:0000|d[89a-f])/i.test(json)) return json;
  const kept: string[] = [];
  let start = 0;
  // Goes from escape to escape, because "u0000" after an escaped backslash is ordinary text.
  for (let at = json.indexOf('\\'); at !== -1; at = json.indexOf('\\', at)) {
    const code = codeAt(json, at);
    if (isHigh(code) && isLow(codeAt(json, at + 6))) at += 12;
    else if (code === 0 || isHigh(code) || isLow(code)) {
      kept.push(json.slice(start, at));
      at += 6;
      start = at;
    } else at += 2;
  }
  return kept.join('') + json.slice(start);
}

/** Returns the code of an escape such as "\ud83d", or NaN for other escapes. */
function codeAt(json: string, at: number): number {
  return json[at] === '\\' && json[at + 1] === 'u' ? Number.parseInt(json.slice(at + 2, at + 6), 16) : Number.NaN;
}

const isHigh = (code: number) => code >= 0xd800 && code <= 0xdbff;
const isLow = (code: number) => code >= 0xdc00 && code <= 0xdfff;
