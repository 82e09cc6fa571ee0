/**
 * Text from spreadsheets contains tabs, and text from presentations contains vertical tabs and line separators. The
 * gallery refuses all of them, although the fields show them as spaces.
 */
export function withoutControls(text: string, lineBreak: ' ' | '\n'): string {
  return text
    .replace(/\r\n?|[\n\v\f\p{Zl}\p{Zp}]/gu, lineBreak)
    .replace(/(?!\n)\p{Cc}/gu, ' ')
    .trim();
}
