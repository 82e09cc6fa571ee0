import { dataUrlOf } from '../assets/dataUrlOf.ts';

let typeface: Promise<string> | null = null;

/**
 * Returns the CSS of this page with the font embedded, for documents that can't load external files. Only the font is
 * cached, because each screen that the user opens adds its own style sheets.
 */
export async function pageStyles(): Promise<string> {
  typeface ??= typefaceStyles().catch((error: unknown) => {
    typeface = null;
    throw error;
  });
  const texts = await Promise.all([typeface, ...[...document.styleSheets].map(readSheet)]);
  return texts.join('\n');
}

const FONT_FACE = /@font-face\s*\{[^}]*\}/g;
/** The complete font in one file, and the name that the styles use for it. */
const TYPEFACE_FILE = 'Pretendard Export';
const TYPEFACE = 'Pretendard Variable';

/** Returns only the embedded font, for documents that have their own styles. */
export async function typefaceStyles(): Promise<string> {
  const faces = [...document.styleSheets].flatMap((sheet) => [...sheet.cssRules].filter(isFontFace));
  const face = faces.find(({ style }) => style.getPropertyValue('font-family').includes(TYPEFACE_FILE));
  return face ? withFile(face) : '';
}

/**
 * Reads the original CSS text. `cssText` can't be used because the browser omits borders that are set in two steps,
 * with a variable in the first.
 */
async function readSheet({ ownerNode, href }: CSSStyleSheet): Promise<string> {
  const text = href ? await (await fetch(href)).text() : (ownerNode?.textContent ?? '');
  return text.replace(FONT_FACE, '');
}

async function withFile({ cssText, parentStyleSheet }: CSSFontFaceRule): Promise<string> {
  const [written = '', address = ''] = /url\("?([^")]+)"?\)/.exec(cssText) ?? [];
  const file = await (await fetch(new URL(address, parentStyleSheet?.href ?? location.href))).blob();
  return cssText.replace(TYPEFACE_FILE, TYPEFACE).replace(written, `url("${await dataUrlOf(file)}")`);
}

function isFontFace(rule: CSSRule): rule is CSSFontFaceRule {
  return rule instanceof CSSFontFaceRule;
}
