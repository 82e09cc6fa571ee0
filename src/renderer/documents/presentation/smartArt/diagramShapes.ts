/** Creates the shapes of diagrams. */
import { escapeXml, parseXml, type XmlElement } from '../../../../shared/office/xmlElements.ts';
import { mixColors } from '../drawing/colorTransforms.ts';

export interface DiagramBox {
  /** In EMU from the top left corner of the diagram. */
  x: number;
  y: number;
  cx: number;
  cy: number;
}

/** A color, or the XML of a node's own fill. */
export type DiagramFill = { color: string } | { xml: string };

export interface DiagramLine {
  text: string;
  lvl: number;
  sizePt: number;
  bold?: boolean;
}

export interface DiagramShape extends DiagramBox {
  /** If missing, the shape has no fill. */
  fill?: DiagramFill;
  lines?: readonly DiagramLine[];
  prst?: string;
  /** One adjust value, or several by name. */
  adj?: number | Readonly<Record<string, number>>;
  /** In 60,000ths of a degree. */
  rot?: number;
  stroke?: string | DiagramFill;
  anchor?: 't' | 'ctr';
  align?: 'l' | 'ctr';
  textColor?: string;
}

const FALLBACK_COLOR = '#4472C4';
const INDENT = 228_600;
const HANGING = 114_300;

/** Mixes a color with white. A node's own fill is returned unchanged. */
export function lightenFill(fill: DiagramFill, share: number): DiagramFill {
  return 'color' in fill ? { color: lightenColor(fill.color, share) } : fill;
}

export function lightenColor(color: string, share: number): string {
  return mixColors(color, share, '#FFFFFF');
}

export function plainColor(fill: DiagramFill, fallback = FALLBACK_COLOR): string {
  return 'color' in fill ? fill.color : fallback;
}

/** Creates the XML of a slide shape, so that the normal shape reader can read it. */
export function buildSmartArtShape(shape: DiagramShape): XmlElement {
  const { x, y, cx, cy, rot, stroke, lines = [], prst = 'rect' } = shape;
  const place = `<a:off x="${Math.round(x)}" y="${Math.round(y)}"/><a:ext cx="${Math.round(cx)}" cy="${Math.round(cy)}"/>`;
  const turn = rot === undefined ? '' : ` rot="${Math.round(rot)}"`;
  const lineFill = typeof stroke === 'string' ? { color: stroke } : stroke;
  const line = lineFill ? `<a:ln w="9525">${fillXml(lineFill)}</a:ln>` : '';
  const geometry = `<a:prstGeom prst="${prst}"><a:avLst>${adjustXml(shape.adj)}</a:avLst></a:prstGeom>`;
  const look = `<a:xfrm${turn}>${place}</a:xfrm>${geometry}${fillXml(shape.fill)}${line}`;
  return parseXml(`<p:sp><p:spPr>${look}</p:spPr>${lines.length > 0 ? textXml(shape, lines) : ''}</p:sp>`);
}

function fillXml(fill: DiagramFill | undefined): string {
  if (!fill) return '<a:noFill/>';
  return 'xml' in fill ? fill.xml : `<a:solidFill><a:srgbClr val="${fill.color.slice(1, 7)}"/></a:solidFill>`;
}

function adjustXml(adjust: DiagramShape['adj'] = {}): string {
  const values = typeof adjust === 'number' ? { adj: adjust } : adjust;
  return Object.entries(values)
    .map(([name, value]) => `<a:gd name="${name}" fmla="val ${Math.round(value)}"/>`)
    .join('');
}

function textXml(
  { anchor = 'ctr', align = 'ctr', textColor = '#FFFFFF' }: DiagramShape,
  lines: readonly DiagramLine[],
) {
  const paragraphs = lines.map(({ text, lvl, sizePt, bold }) => {
    const bullet = lvl > 0 ? ` marL="${INDENT * lvl}" indent="${-HANGING}"><a:buChar char="•"/>` : '><a:buNone/>';
    const size = `sz="${Math.round(sizePt * 100)}"${bold ? ' b="1"' : ''}`;
    const run = `<a:r><a:rPr ${size}>${fillXml({ color: textColor })}</a:rPr><a:t>${escapeXml(text)}</a:t></a:r>`;
    return `<a:p><a:pPr algn="${align}"${bullet}</a:pPr>${run}</a:p>`;
  });
  return `<p:txBody><a:bodyPr anchor="${anchor}"/>${paragraphs.join('')}</p:txBody>`;
}
