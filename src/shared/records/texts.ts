/** Lengths of stored texts count UTF-16 code units, as the servers and every stored record do. */

/** Half a character, as a cut through an emoji leaves it, is refused by the back end's JSON. */
export function withoutHalfCharacters(text: string): string {
  return text.isWellFormed() ? text : text.replace(/[\ud800-\udfff]/gu, '');
}

/** A character that the cut would halve is left out. */
export function cutText(text: string, maxLength: number): string {
  return withoutHalfCharacters(text.slice(0, maxLength));
}

/** For ids and titles that other programs write as numbers. */
export function textOrNumber(value: unknown): string {
  return typeof value === 'string' || typeof value === 'number' ? String(value) : '';
}

/** One line: every run of white space is one blank, none at the ends. */
export function foldedLine(text: string): string {
  return withoutHalfCharacters(text).replace(/\s+/g, ' ').trim();
}
