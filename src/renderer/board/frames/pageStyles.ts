import { dataUrlOf } from '../assets/dataUrlOf.ts';

let styles: Promise<string> | null = null;

/** The rules of this page with the program's typeface inside, for documents that cannot reach anything outside. */
export function pageStyles(): Promise<string> {
  styles ??= readStyles().catch((error: unknown) => {
    styles = null;
    throw error;
  });
  return styles;
}

const FONT_FACE = /@font-face\s*\{[^}]*\}/g;
/** The program's typeface in one file, and the name by which the styles ask for it. */
const TYPEFACE_FILE = 'Pretendard Export';
const TYPEFACE = 'Pretendard Variable';

async function readStyles(): Promise<string> {
  const texts = await Promise.all([...document.styleSheets].map(readSheet));
  return [await typefaceStyles(), ...texts].join('\n');
}

/** Only the fonts, for documents that have their own styles. */
export async function typefaceStyles(): Promise<string> {
  const faces = [...document.styleSheets].flatMap((sheet) => [...sheet.cssRules].filter(isFontFace));
  const face = faces.find(({ style }) => style.getPropertyValue('font-family').includes(TYPEFACE_FILE));
  return face ? withFile(face) : '';
}

/** As written: the browser drops a border that is set in two steps, with a variable in the first, from its own text. */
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
