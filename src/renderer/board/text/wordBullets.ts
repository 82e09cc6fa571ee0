/** Word and PowerPoint write bullets as letters of a symbol font. In any other font, "●" is the letter "l". */

/** Matches the numbers and bullets of lists. */
export const MARKS = '[style*="mso-list:Ignore" i], [style*="mso-list: Ignore" i], span[style*="mso-special-format" i]';
const SYMBOL_FONT = /wingdings|symbol|webdings/i;

/** Corrects the bullets of copied HTML. Returns the same HTML if there are none. */
export function withBullets(html: string): string {
  const marks = findBullets(html);
  for (const mark of marks) mark.textContent = '• ';
  // Not only the body, because sheets recognize Word by the attributes of the document.
  return marks[0]?.ownerDocument.documentElement.outerHTML ?? html;
}

/** Corrects the bullets of the plain text that was copied together with the HTML. */
export function textWithBullets(text: string, html: string): string {
  const letters = new Set(findBullets(html).map((mark) => mark.textContent.trim()));
  // The indent must not match line breaks. Otherwise, thousands of empty lines would take seconds.
  return text.replace(/^([^\S\r\n]*)(\S)(?=\s)/gm, (start, indent, letter) =>
    letters.has(letter) ? `${indent}•` : start,
  );
}

function findBullets(html: string): HTMLElement[] {
  if (!/mso-list:\s*ignore|mso-special-format/i.test(html) || !SYMBOL_FONT.test(html)) return [];
  // Parsing does not run scripts or load any resources.
  const { body } = new DOMParser().parseFromString(html, 'text/html');
  return [...body.querySelectorAll<HTMLElement>(MARKS)].filter((mark) => {
    const fonts = [mark.closest('[style*="font-family"]'), ...mark.querySelectorAll('[style*="font-family"]')];
    return fonts.some((font) => SYMBOL_FONT.test(font?.getAttribute('style') ?? ''));
  });
}
