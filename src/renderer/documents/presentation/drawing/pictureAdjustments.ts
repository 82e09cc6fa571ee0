/** Reads color effects of pictures. */
import { childOf, wrapInParent, type XmlElement } from '../../../../shared/office/xmlElements.ts';
import type { PictureAdjustments } from '../model/appearance.ts';
import { readColor } from './colors.ts';
import { parseColor } from './colorTransforms.ts';
import type { DrawingContext } from './fills.ts';
import { fractionAttribute } from './numbers.ts';

export function readPictureAdjustments(
  blip: XmlElement | undefined,
  context: Pick<DrawingContext, 'theme' | 'phClr'>,
): PictureAdjustments {
  return {
    duotone: readDuotone(blip, context),
    clrChange: readColorChange(blip, context),
    lum: readLuminance(blip),
    biLevel: readBiLevel(blip),
  };
}

type ColorContext = Pick<DrawingContext, 'theme' | 'phClr'>;

const DUOTONE_KINDS = ['a:schemeClr', 'a:srgbClr', 'a:prstClr', 'a:sysClr'];

export function readDuotone(blip: XmlElement | undefined, context: ColorContext): PictureAdjustments['duotone'] {
  const duotone = childOf(blip, 'a:duotone');
  if (!duotone) return childOf(blip, 'a:grayscl') ? ['#000000', '#FFFFFF'] : undefined;
  const colors = DUOTONE_KINDS.flatMap((kind) =>
    duotone.children
      .filter(({ name }) => name === kind)
      .flatMap((child) => readColor(wrapInParent(child), context.theme, context.phClr) ?? [])
      .map((color) => ({ kind, color })),
  );
  const [first, second] = colors;
  if (!first || !second) return undefined;
  const isSwapped = first.kind !== second.kind && brightness(second.color) < brightness(first.color);
  return isSwapped ? [second.color, first.color] : [first.color, second.color];
}

function brightness(color: string): number {
  const [red, green, blue] = parseColor(color);
  return 0.299 * red + 0.587 * green + 0.114 * blue;
}

export function readColorChange(blip: XmlElement | undefined, context: ColorContext): PictureAdjustments['clrChange'] {
  const change = childOf(blip, 'a:clrChange');
  const from = readColor(childOf(change, 'a:clrFrom'), context.theme, context.phClr);
  const to = readColor(childOf(change, 'a:clrTo'), context.theme, context.phClr);
  return from && to ? { from, to } : undefined;
}

export function readLuminance(blip: XmlElement | undefined): PictureAdjustments['lum'] {
  const element = childOf(blip, 'a:lum');
  const value = (name: string) => Math.min(1, Math.max(-1, fractionAttribute(element, name) ?? 0));
  const lum = { bright: value('bright'), contrast: value('contrast') };
  return lum.bright !== 0 || lum.contrast !== 0 ? lum : undefined;
}

export function readBiLevel(blip: XmlElement | undefined): PictureAdjustments['biLevel'] {
  const element = childOf(blip, 'a:biLevel');
  return element && { thresh: Math.min(1, Math.max(0, fractionAttribute(element, 'thresh') ?? 0.5)) };
}
