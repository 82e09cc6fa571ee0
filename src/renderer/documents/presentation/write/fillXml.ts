/** Writes fills and lines. */
import { childOf, descendantsOf, escapeXml, xmlOf } from '../../../../shared/office/xmlElements.ts';
import type { GradientStop, LineStyle, Sides } from '../model/appearance.ts';
import { fragmentElement, withChild } from './xmlEdits.ts';

export interface GradientSpec {
  stops: readonly GradientStop[];
  angle?: number;
  path?: 'circle' | 'rect' | 'shape';
  fillTo?: Sides;
}

/** "#RRGGBB", "#RRGGBBAA", "none", a gradient or the XML of a fill element. */
export type FillSpec = string | GradientSpec | { rawFillXml: string };

export interface LineSpec {
  widthEmu: number;
  dash: string;
  cap?: 'flat' | 'rnd' | 'sq';
  join?: LineStyle['join'];
  compound?: LineStyle['compound'];
  color: string;
  gradient?: { stops: readonly GradientStop[]; angle: number };
}

const LINE_ENDS = ['a:headEnd', 'a:tailEnd'];

export const FILL_ELEMENTS = ['a:noFill', 'a:solidFill', 'a:gradFill', 'a:blipFill', 'a:pattFill', 'a:grpFill'];

/** The children of `p:spPr` in schema order. */
export const SHAPE_PROPERTIES = [
  ...['a:xfrm', 'a:custGeom', 'a:prstGeom', ...FILL_ELEMENTS, 'a:ln', 'a:effectLst', 'a:effectDag'],
  ...['a:scene3d', 'a:sp3d', 'a:extLst'],
];

export function colorXml(color: string): string {
  const digits = escapeXml(color.slice(1, 7).toUpperCase());
  if (color.length < 9) return `<a:srgbClr val="${digits}"/>`;
  const alpha = Math.round((Number.parseInt(color.slice(7, 9), 16) / 255) * 100_000);
  return `<a:srgbClr val="${digits}"><a:alpha val="${alpha}"/></a:srgbClr>`;
}

export function fillXml(fill: FillSpec): string {
  if (fill === 'none') return '<a:noFill/>';
  if (typeof fill === 'string') return `<a:solidFill>${colorXml(fill)}</a:solidFill>`;
  if ('rawFillXml' in fill) return fill.rawFillXml;
  return `<a:gradFill rotWithShape="1">${stopsXml(fill.stops)}${directionXml(fill)}</a:gradFill>`;
}

function stopsXml(stops: readonly GradientStop[]): string {
  const written = stops.map(({ pos, color }) => `<a:gs pos="${Math.round(pos * 100_000)}">${colorXml(color)}</a:gs>`);
  return `<a:gsLst>${written.join('')}</a:gsLst>`;
}

function directionXml({ angle = 0, path, fillTo }: GradientSpec): string {
  if (!path) return `<a:lin ang="${Math.round(angle)}" scaled="1"/>`;
  const sides = Object.entries(fillTo ?? {}).map(([side, share]) => ` ${side}="${Math.round(share * 100_000)}"`);
  return `<a:path path="${path}">${fillTo ? `<a:fillToRect${sides.join('')}/>` : ''}</a:path>`;
}

/** A new color without alpha keeps the alpha of the old one. */
export function replaceFillElement(oldFill: string, oldName: string, fill: FillSpec): string {
  const old = fragmentElement(oldFill);
  if (typeof fill === 'string' && fill.length === 7 && oldName === 'a:solidFill') {
    const alpha = descendantsOf(old, 'a:alpha')[0];
    const digits = escapeXml(fill.slice(1).toUpperCase());
    if (alpha) return `<a:solidFill><a:srgbClr val="${digits}">${xmlOf(alpha)}</a:srgbClr></a:solidFill>`;
  }
  if (typeof fill === 'object' && 'stops' in fill && oldName === 'a:gradFill') return patchGradient(oldFill, fill);
  return fillXml(fill);
}

/** Keeps the gradient's other settings, such as tiling. */
function patchGradient(oldFill: string, fill: GradientSpec): string {
  const order = ['a:gsLst', 'a:lin', 'a:path', 'a:tileRect'];
  const withStops = withChild(oldFill, { order, replaces: ['a:gsLst'], xml: stopsXml(fill.stops) });
  return withChild(withStops, { order, replaces: ['a:lin', 'a:path'], xml: directionXml(fill) });
}

export function patchShapeFill(shape: string, fill: FillSpec): string {
  return patchShapeProperties(shape, (spPr) => {
    const old = fragmentElement(spPr)?.children.find(({ name }) => FILL_ELEMENTS.includes(name));
    const xml = old ? replaceFillElement(xmlOf(old), old.name, fill) : fillXml(fill);
    return withChild(spPr, { order: SHAPE_PROPERTIES, replaces: FILL_ELEMENTS, xml });
  });
}

export function patchShapeLine(shape: string, line: LineSpec | null): string {
  return patchShapeProperties(shape, (spPr) => {
    const old = childOf(fragmentElement(spPr), 'a:ln');
    // A line keeps its arrowheads: they aren't part of the changes.
    const ends = old?.children.filter(({ name }) => LINE_ENDS.includes(name)).map(xmlOf) ?? [];
    const xml = line ? lineXml(line, ends.join('')) : '<a:ln><a:noFill/></a:ln>';
    return withChild(spPr, { order: SHAPE_PROPERTIES, replaces: ['a:ln'], xml });
  });
}

export function patchShapeProperties(shape: string, patch: (spPr: string) => string): string {
  const spPr = childOf(fragmentElement(shape), 'p:spPr');
  return spPr ? shape.slice(0, spPr.start) + patch(xmlOf(spPr)) + shape.slice(spPr.end) : shape;
}

/** Returns undefined if the line is neither a plain color nor a gradient. */
export function lineSpecFromModel({ fill, width, dash, cap, join, compound }: LineStyle): LineSpec | undefined {
  const common = {
    widthEmu: width,
    dash: dash ?? 'solid',
    ...(cap && { cap: ({ flat: 'flat', round: 'rnd', square: 'sq' } as const)[cap] }),
    ...(join && { join }),
    ...(compound && { compound }),
  };
  if (fill.type === 'solid') return { ...common, color: fill.color };
  if (fill.type !== 'gradient') return undefined;
  const gradient = { stops: fill.stops, angle: fill.angle ?? 0 };
  return { ...common, color: fill.stops[0]?.color ?? '#000000', gradient };
}

/** `ends`: the arrowheads. */
export function lineXml({ widthEmu, dash, cap, join, compound, color, gradient }: LineSpec, ends = ''): string {
  const attributes = `w="${Math.round(widthEmu)}"${cap ? ` cap="${cap}"` : ''}${compound ? ` cmpd="${compound}"` : ''}`;
  const corner = join ? `<a:${join}${join === 'miter' ? ' lim="800000"' : ''}/>` : '';
  return `<a:ln ${attributes}>${fillXml(gradient ?? color)}<a:prstDash val="${escapeXml(dash)}"/>${corner}${ends}</a:ln>`;
}
