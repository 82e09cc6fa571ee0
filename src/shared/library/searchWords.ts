/**
 * A size becomes one word, however it is written: "600x1200", "600 x 1200" or "600 × 1200 mm", as on the cards. The list changes
 * while somebody types, so the size can also end earlier, as in "600 x" and "600 x 1200 m".
 */
export function searchWords(search: string): string[] {
  const text = search.toLowerCase().replace(/[×*]/g, 'x');
  return text
    .replace(/(\d)\s*x\s*(\d+(?:\.\d*)?|$)(\s*mm?\b)?/g, '$1x$2 ')
    .split(/\s+/)
    .filter(Boolean);
}
