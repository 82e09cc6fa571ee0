/** Lengths of stored texts are in UTF-16 code units, as on the server. */

/** Removes unpaired surrogates, which remain when an emoji is cut in half. The back end rejects them in JSON. */
export function removeUnpairedSurrogates(text: string): string {
  return text.isWellFormed() ? text : text.replace(/[\ud800-\udfff]/gu, '');
}

/** Shortens the text without splitting a character. */
export function cutText(text: string, maxLength: number): string {
  return removeUnpairedSurrogates(text.slice(0, maxLength));
}

let segmenter: Intl.Segmenter | undefined;

/** Splits the text into the characters that a reader sees. An emoji can consist of several code points. */
export function visibleCharacters(text: string): string[] {
  segmenter ??= new Intl.Segmenter();
  return Array.from(segmenter.segment(text), ({ segment }) => segment);
}

/** For ids and titles that other programs may store as numbers. */
export function textOrNumber(value: unknown): string {
  return typeof value === 'string' || typeof value === 'number' ? String(value) : '';
}

/** Replaces all whitespace, including line breaks, with single spaces. */
export function toSingleLine(text: string): string {
  return removeUnpairedSurrogates(text).replace(/\s+/g, ' ').trim();
}

/** Returns "Plan" for "Plan.pdf". Composes the Hangul syllables of names from a Mac. */
export function nameWithoutExtension(fileName: string): string {
  return fileName
    .normalize('NFC')
    .replace(/\.[^.]*$/, '')
    .trim();
}

/** Completes web addresses that people have written or pasted without a scheme, such as "example.com" and "www.example.com/a". */
export function withScheme(address: string): string {
  const isWithout = /^[^\s:/?#@]+\.[^\s:/?#@]+(?:[:/?#]|$)/.test(address.trim());
  return isWithout ? `https://${address.trim()}` : address;
}

/** "New project", "New project 2", … */
export function freeName(name: string, taken: readonly string[]): string {
  for (let number = 1; ; number += 1) {
    const candidate = number === 1 ? name : `${name} ${number}`;
    if (!taken.includes(candidate)) return candidate;
  }
}

/**
 * "Copy of plan", "Copy of plan 2", … A copy of a copy gets the next number. `copyOf` returns the name of the first copy.
 */
export function freeCopyName(name: string, taken: readonly string[], copyOf: (name: string) => string): string {
  const [before = '', after = ''] = copyOf('\n').split('\n');
  const isCopy = (title: string) =>
    title.length > before.length + after.length && title.startsWith(before) && title.endsWith(after);
  const unnumbered = name.replace(/ \d+$/, '');
  const first = taken.includes(unnumbered) && isCopy(unnumbered) ? unnumbered : isCopy(name) ? name : copyOf(name);
  return freeName(first, [...taken, name]);
}

/** "Board 3" for the third board, or the next free name if another board is already called that. */
export function freeNumberedName(nameOf: (number: number) => string, taken: readonly string[]): string {
  const first = taken.length + 1;
  const names = Array.from({ length: first }, (_, index) => nameOf(first + index));
  return names.find((name) => !taken.includes(name)) ?? nameOf(first);
}
