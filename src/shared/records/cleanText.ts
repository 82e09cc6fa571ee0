/**
 * Text that Postgres can keep. Its JSON functions refuse a whole record for one null character (U+0000), or for one half of
 * a character as a cut through an emoji leaves it: a board that holds either could never be saved again. Nobody sees them,
 * so they are left out.
 */

export function cleanText(text: string): string {
  const whole = text.isWellFormed() ? text : text.replace(/[\ud800-\udfff]/gu, '');
  return whole.includes('\0') ? whole.replaceAll('\0', '') : whole;
}

/** Cleans every text and every name in a JSON value. A value that is clean already is answered itself, not a copy. */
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

/** The same for JSON that is still text, which takes a fraction of the time. */
export function cleanJsonText(json: string): string {
  if (!/\\u(?:0000|d[89a-f])/i.test(json)) return json;
  const kept: string[] = [];
  let start = 0;
  // From escape to escape: a "u0000" behind an escaped backslash is ordinary text.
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

/** Of an escape like "\ud83d"; NaN for any other. */
function codeAt(json: string, at: number): number {
  return json[at] === '\\' && json[at + 1] === 'u' ? Number.parseInt(json.slice(at + 2, at + 6), 16) : Number.NaN;
}

const isHigh = (code: number) => code >= 0xd800 && code <= 0xdbff;
const isLow = (code: number) => code >= 0xdc00 && code <= 0xdfff;
