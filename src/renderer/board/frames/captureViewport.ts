/** A part of the board as a picture: its elements are drawn once more, outside the page, in the size that is wanted. */
import type { Rect } from '../../../shared/board/geometry/rects.ts';
import type { Size } from '../../../shared/board/model.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import { dataUrlOf } from '../assets/dataUrlOf.ts';

export interface CaptureOptions extends Size {
  /** Leaves out elements of nodes. */
  filter: (nodeId: string) => boolean;
}

const XHTML = 'http://www.w3.org/1999/xhtml';
/** Marks that tell of uploads, and what is only on its way to the board. */
const PASSING = '[role="status"], [data-own-pointer]';

/** Fills the width with the region. What was cut out of pictures stays transparent. */
export async function captureViewportImage(
  region: Rect,
  { width, height, filter }: CaptureOptions,
): Promise<HTMLImageElement> {
  const viewport = document.querySelector<HTMLElement>('[data-board-canvas] .react-flow__viewport');
  if (!viewport) throw codedError('viewport_not_found');
  const copy = copyOf(viewport);
  for (const node of copy.querySelectorAll<HTMLElement>('.react-flow__node')) {
    if (!filter(node.dataset.id ?? '')) node.remove();
  }
  for (const element of copy.querySelectorAll(PASSING)) element.remove();
  await Promise.all([...copy.querySelectorAll('img')].map(holdPicture));
  const scale = width / region.width;
  copy.style.transformOrigin = '0 0';
  copy.style.transform = `translate(${-region.x * scale}px, ${-region.y * scale}px) scale(${scale})`;
  return pictureOf(copy, { width, height, css: await pageStyles() });
}

/** A copied canvas is empty. */
function copyOf(viewport: HTMLElement): HTMLElement {
  const copy = viewport.cloneNode(true) as HTMLElement;
  const drawn = viewport.querySelectorAll('canvas');
  for (const [index, canvas] of copy.querySelectorAll('canvas').entries()) {
    const image = new Image();
    image.src = drawn[index]?.toDataURL() ?? '';
    image.className = canvas.className;
    image.style.cssText = canvas.style.cssText;
    canvas.replaceWith(image);
  }
  return copy;
}

/** Nothing outside can be reached from inside a picture. */
async function holdPicture(image: HTMLImageElement): Promise<void> {
  if (image.src.startsWith('data:')) return;
  image.src = await dataUrlOf(await (await fetch(image.src)).blob());
}

async function pictureOf(content: HTMLElement, { width, height, css }: Size & { css: string }) {
  const body = document.createElementNS(XHTML, 'body') as HTMLBodyElement;
  // Pages are paper, whatever the program looks like.
  body.dataset.theme = 'light';
  body.style.cssText = `position:relative;width:${width}px;height:${height}px;overflow:hidden;--board-screen-pixel:1`;
  const styles = document.createElementNS(XHTML, 'style');
  styles.textContent = css;
  body.append(styles, content);
  const markup = new XMLSerializer().serializeToString(body);
  const size = `width="${width}" height="${height}"`;
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" ${size}><foreignObject ${size}>${markup}</foreignObject></svg>`;
  const image = new Image();
  image.src = await dataUrlOf(new Blob([svg], { type: 'image/svg+xml' }));
  await image.decode();
  return image;
}

let styles: Promise<string> | null = null;

/** The rules of the page, with its face inside. */
function pageStyles(): Promise<string> {
  styles ??= readStyles().catch((error: unknown) => {
    styles = null;
    throw error;
  });
  return styles;
}

async function readStyles(): Promise<string> {
  const rules = [...document.styleSheets].flatMap((sheet) => [...sheet.cssRules].map((rule) => ({ rule, sheet })));
  const texts = rules.map(async ({ rule, sheet }) => {
    if (!(rule instanceof CSSFontFaceRule)) return rule.cssText;
    const [written, address = ''] = /url\("?([^")]+)"?\)/.exec(rule.cssText) ?? [];
    if (!written) return '';
    const face = await (await fetch(new URL(address, sheet.href ?? location.href))).blob();
    return rule.cssText.replace(written, `url("${await dataUrlOf(face)}")`);
  });
  return (await Promise.all(texts)).join('\n');
}
