import { attributeOf, childOf, childrenOf, type XmlElement } from '../../../../shared/office/xmlElements.ts';
import { blipMedia, blipOpacity, readFill, readSides } from '../drawing/fills.ts';
import { readLine } from '../drawing/lines.ts';
import { readPictureAdjustments } from '../drawing/pictureAdjustments.ts';
import type { ElementAnchor, ElementGeometry, PictureElement } from '../model/elements.ts';
import { findInheritedPresetGeometry } from '../text/placeholderLookup.ts';
import { type PlaceholderKey, placeholderKey } from '../text/placeholders.ts';
import { makeElementId } from './anchors.ts';
import { readEffects, readGeometry, readPlacedTransform } from './elementParts.ts';
import type { SlideReadContext } from './readContext.ts';
import { readStyleLine } from './styleReferences.ts';

const SOUNDS = /\.(mp3|wav|m4a|aac|ogg|flac|wma)$/i;

export function readPictureElement(
  element: XmlElement,
  anchor: ElementAnchor,
  context: SlideReadContext,
): PictureElement {
  const spPr = childOf(element, 'p:spPr');
  const properties = childOf(element, 'p:nvPicPr', 'p:nvPr');
  const placeholder = childOf(properties, 'p:ph');
  const key = placeholder && placeholderKey(placeholder);
  const transform = readPlacedTransform(childOf(spPr, 'a:xfrm'), key, context);
  const blipFill = childOf(element, 'p:blipFill');
  const blip = childOf(blipFill, 'a:blip');
  const crop = readSides(childOf(blipFill, 'a:srcRect'));
  const names = childOf(element, 'p:nvPicPr', 'p:cNvPr');
  return {
    id: makeElementId('pic'),
    type: 'picture',
    anchor,
    transform,
    name: attributeOf(names, 'name'),
    descr: attributeOf(names, 'descr') || undefined,
    mediaRef: blipMedia(blip, context.mediaRels) ?? '',
    srcRect: crop && Object.values(crop).some((side) => side !== 0) ? crop : undefined,
    tile: childOf(blipFill, 'a:tile') ? true : undefined,
    ...pictureGeometry(readGeometry(spPr, transform), key, context),
    opacity: blipOpacity(blip),
    ...readPictureAdjustments(blip, context),
    fill: readFill(spPr, context),
    stroke: readLine(spPr, context, readStyleLine(childOf(element, 'p:style', 'a:lnRef'), context)) ?? undefined,
    ...readEffects(spPr, context),
    media: readMedia(properties, context),
  };
}

/** A rectangle is the default for pictures. */
function pictureGeometry(
  own: ElementGeometry,
  key: PlaceholderKey | undefined,
  { placeholders }: SlideReadContext,
): ElementGeometry {
  const { presetGeometry, customGeometry } = own;
  if (presetGeometry === 'rect') return { customGeometry };
  if (presetGeometry || customGeometry || !key || !placeholders) return own;
  return findInheritedPresetGeometry(placeholders, key) ?? {};
}

/** Reads the video or audio that belongs to the picture. */
function readMedia(properties: XmlElement | undefined, { avRels }: SlideReadContext): PictureElement['media'] {
  for (const kind of ['video', 'audio'] as const) {
    const file = childOf(properties, `a:${kind}File`);
    if (file) return { kind, ...avRels?.get(attributeOf(file, 'r:link') ?? '') };
  }
  const extensions = childrenOf(childOf(properties, 'p:extLst'), 'p:ext');
  const media = extensions.map((extension) => childOf(extension, 'p14:media')).find(Boolean);
  const found = avRels?.get(attributeOf(media, 'r:embed') ?? attributeOf(media, 'r:link') ?? '');
  return found && { kind: SOUNDS.test(found.target) ? 'audio' : 'video', ...found };
}
