/**
 * Corrects the texts that the canvas library writes into an SVG. Otherwise, a PDF would show single words in another font
 * than the slides, and underline all words of a text.
 */

const TEXT_TAG = /<(?:text|tspan) [^>]*>/g;
const FONT = /(font-family(?:="|: ))((?:&\w+;|[^;&"])*)/g;
/** The same line is also written for each word that has it. */
const LINE_OF_WHOLE_TEXT = / text-decoration="[^"]*"/;
/** Several fonts, or the name of a kind of font. The library quotes them like the name of a single font. */
const QUOTED_LIST = /^'(.*,.*|serif|sans-serif|monospace)'$/;

export function withPrintedTexts(svg: string): string {
  return svg.replace(TEXT_TAG, (tag) =>
    tag
      .replace(LINE_OF_WHOLE_TEXT, '')
      .replace(FONT, (_, start: string, family: string) => start + printedFamily(family)),
  );
}

/** The font has another name in the document that is printed. */
function printedFamily(family: string): string {
  return family.replace(QUOTED_LIST, '$1').replace(/\bPretendard(?=$|[&',])/, 'Pretendard Variable');
}
