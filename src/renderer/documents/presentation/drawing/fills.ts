/** Reads the fill of shapes, cells, lines, texts and backgrounds. */
import { attributeOf, childOf, childrenOf, type XmlElement } from '../../../../shared/office/xmlElements.ts';
import type { Fill, GradientFill, ImageFill, PatternFill, Sides } from '../model/appearance.ts';
import { readColor } from './colors.ts';
import { fractionAttribute, isOn, wholeAttribute } from './numbers.ts';
import { readPictureAdjustments } from './pictureAdjustments.ts';
import type { PptxTheme } from './theme.ts';

/** Maps relationship ids to the package paths of pictures. */
export type MediaRels = ReadonlyMap<string, string>;

/** Resolves theme colors and picture ids. */
export interface DrawingContext {
  theme?: PptxTheme;
  /** The color that replaces "phClr" in a theme style. */
  phClr?: string;
  mediaRels: MediaRels;
  /** The fill of the parent group, for `a:grpFill`. */
  groupFill?: Fill;
}

const DOWNWARDS = 5_400_000;

/** Takes the parent of the fill. Returns undefined if there is none, so that an inherited fill applies. */
export function readFill(parent: XmlElement | undefined, context: DrawingContext): Fill | undefined {
  if (childOf(parent, 'a:noFill')) return { type: 'none' };
  if (childOf(parent, 'a:grpFill')) return context.groupFill;
  const color = readColor(childOf(parent, 'a:solidFill'), context.theme, context.phClr);
  if (color) return { type: 'solid', color };
  const gradient = childOf(parent, 'a:gradFill');
  if (gradient) return readGradientFill(gradient, context);
  const pattern = childOf(parent, 'a:pattFill');
  return readImageFill(childOf(parent, 'a:blipFill'), context) ?? (pattern && readPatternFill(pattern, context));
}

export function readGradientFill(element: XmlElement, { theme, phClr }: DrawingContext): GradientFill | undefined {
  const stops = childrenOf(childOf(element, 'a:gsLst'), 'a:gs').flatMap((stop) => {
    const color = readColor(stop, theme, phClr);
    return color ? [{ pos: fractionAttribute(stop, 'pos') ?? 0, color }] : [];
  });
  if (stops.length === 0) return undefined;
  const line = childOf(element, 'a:lin');
  const path = childOf(element, 'a:path');
  const shape = attributeOf(path, 'path');
  const tileRect = readSides(childOf(element, 'a:tileRect'));
  return {
    type: 'gradient',
    stops,
    angle: line ? (wholeAttribute(line, 'ang') ?? 0) : path ? undefined : DOWNWARDS,
    scaled: isOn(attributeOf(line, 'scaled')) || undefined,
    path: shape === 'circle' || shape === 'rect' || shape === 'shape' ? shape : undefined,
    fillTo: readSides(childOf(path, 'a:fillToRect')),
    tileRect: tileRect && Object.values(tileRect).some((side) => side !== 0) ? tileRect : undefined,
  };
}

function readImageFill(element: XmlElement | undefined, context: DrawingContext): ImageFill | undefined {
  const blip = childOf(element, 'a:blip');
  const mediaRef = blipMedia(blip, context.mediaRels);
  if (!mediaRef) return undefined;
  const tile = childOf(element, 'a:tile');
  const fillRect = childOf(element, 'a:stretch', 'a:fillRect');
  const isInset = ['l', 't', 'r', 'b'].some((side) => attributeOf(fillRect, side) !== undefined);
  return {
    type: 'image',
    mediaRef,
    mode: tile ? 'tile' : 'stretch',
    alpha: blipOpacity(blip),
    fillRect: isInset ? readSides(fillRect) : undefined,
    tile: tile && {
      tx: wholeAttribute(tile, 'tx') ?? 0,
      ty: wholeAttribute(tile, 'ty') ?? 0,
      sx: fractionAttribute(tile, 'sx') ?? 1,
      sy: fractionAttribute(tile, 'sy') ?? 1,
      algn: attributeOf(tile, 'algn') ?? 'tl',
    },
    ...readPictureAdjustments(blip, context),
  };
}

function readPatternFill(element: XmlElement, { theme, phClr }: DrawingContext): PatternFill {
  return {
    type: 'pattern',
    fg: readColor(childOf(element, 'a:fgClr'), theme, phClr) ?? '#000000',
    bg: readColor(childOf(element, 'a:bgClr'), theme, phClr) ?? '#FFFFFF',
    preset: attributeOf(element, 'prst') ?? 'pct50',
  };
}

/** Prefers the SVG version over the bitmap, which is a fallback for older programs. */
export function blipMedia(blip: XmlElement | undefined, mediaRels: MediaRels): string | undefined {
  return mediaRels.get(svgEmbedId(blip) ?? '') ?? mediaRels.get(attributeOf(blip, 'r:embed') ?? '');
}

export function svgEmbedId(blip: XmlElement | undefined): string | undefined {
  const drawings = childrenOf(childOf(blip, 'a:extLst'), 'a:ext').flatMap(({ children }) =>
    children.filter(({ name }) => name.replace(/^.*:/, '') === 'svgBlip'),
  );
  return attributeOf(drawings[0], 'r:embed');
}

/** Returns undefined for an opaque picture. */
export function blipOpacity(blip: XmlElement | undefined): number | undefined {
  const amount = fractionAttribute(childOf(blip, 'a:alphaModFix'), 'amt');
  return amount !== undefined && amount < 1 ? Math.max(0, amount) : undefined;
}

/** Shares are written in 100,000ths or with a percent sign. */
export function readSides(element: XmlElement | undefined): Sides | undefined {
  if (!element) return undefined;
  const side = (name: string) => fractionAttribute(element, name) ?? 0;
  return { l: side('l'), t: side('t'), r: side('r'), b: side('b') };
}
