import { attributeOf, childOf, type XmlElement } from '../../../../shared/office/xmlElements.ts';
import { readColor } from '../drawing/colors.ts';
import { colorNodeXmlUnlessPlainRgb } from '../drawing/colorXml.ts';
import { type DrawingContext, svgEmbedId } from '../drawing/fills.ts';
import { percentAttribute, wholeAttribute } from '../drawing/numbers.ts';
import type { Bullet } from '../model/text.ts';
import { normalizeRunText } from './scripts.ts';

export interface BulletContext extends Pick<DrawingContext, 'theme' | 'phClr' | 'mediaRels'> {
  /** Whether the bullet is in a layout or master. Their relationship ids are invalid in the slide. */
  isForeign?: boolean;
}

/** The maximum in PowerPoint. */
const MAX_START = 32_767;

/** Reads the paragraph's own bullet, without inherited ones. */
export function readBullet(properties: XmlElement | undefined, context: BulletContext): Bullet | undefined {
  const kind = readBulletKind(properties, context);
  if (!kind || kind.type === 'none') return kind;
  const color = childOf(properties, 'a:buClr');
  const sizePct = percentAttribute(childOf(properties, 'a:buSzPct'), 'val');
  const sizePt = wholeAttribute(childOf(properties, 'a:buSzPts'), 'val');
  return {
    ...kind,
    font: attributeOf(childOf(properties, 'a:buFont'), 'typeface'),
    color: readColor(color, context.theme, context.phClr),
    colorNodeXml: context.isForeign ? undefined : colorNodeXmlUnlessPlainRgb(color),
    sizePct,
    sizePt: sizePt === undefined ? undefined : sizePt / 100,
  };
}

function readBulletKind(properties: XmlElement | undefined, context: BulletContext): Bullet | undefined {
  if (childOf(properties, 'a:buNone')) return { type: 'none' };
  const char = attributeOf(childOf(properties, 'a:buChar'), 'char');
  if (char) return { type: 'char', char: normalizeRunText(char) };
  const number = childOf(properties, 'a:buAutoNum');
  if (number) {
    const startAt = wholeAttribute(number, 'startAt') ?? 1;
    const start = startAt > 1 ? Math.min(startAt, MAX_START) : undefined;
    return { type: 'number', numType: attributeOf(number, 'type'), startAt: start };
  }
  const blip = childOf(properties, 'a:buBlip', 'a:blip');
  if (!blip && !childOf(properties, 'a:buBlip')) return undefined;
  const id = attributeOf(blip, 'r:embed') ?? svgEmbedId(blip);
  const mediaRef = context.mediaRels.get(id ?? '');
  return { type: 'blip', blipEmbedId: context.isForeign ? undefined : id, mediaRef };
}

/** Removes those properties of an inherited bullet for which the paragraph says "as in the text". */
export function followText(bullet: Bullet | undefined, properties: XmlElement | undefined): Bullet | undefined {
  if (!bullet || bullet.type === 'none') return bullet;
  const followed = { ...bullet };
  if (childOf(properties, 'a:buFontTx')) followed.font = undefined;
  if (childOf(properties, 'a:buSzTx')) followed.sizePct = followed.sizePt = undefined;
  if (childOf(properties, 'a:buClrTx')) followed.color = followed.colorNodeXml = undefined;
  return followed;
}
