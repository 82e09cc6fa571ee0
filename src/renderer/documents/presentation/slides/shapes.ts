import { attributeOf, childOf, type XmlElement } from '../../../../shared/office/xmlElements.ts';
import { readFill } from '../drawing/fills.ts';
import { readLine } from '../drawing/lines.ts';
import { isOn, wholeAttribute } from '../drawing/numbers.ts';
import { readTransform } from '../drawing/transforms.ts';
import type { Fill, LineStyle } from '../model/appearance.ts';
import type { ConnectionEnd, ElementAnchor, ShapeElement } from '../model/elements.ts';
import type { TextBody } from '../model/text.ts';
import type { ListStyleChain } from '../text/inheritance.ts';
import {
  findInheritedAnchor,
  findInheritedAnchorCtr,
  findInheritedInsets,
  findInheritedPlaceholderFill,
  findInheritedPresetGeometry,
  placeholderTextStyleChain,
} from '../text/placeholderLookup.ts';
import { type PlaceholderKey, placeholderKey } from '../text/placeholders.ts';
import { readTextBody } from '../text/textBody.ts';
import { makeElementId } from './anchors.ts';
import { readEffects, readGeometry, readPlacedTransform } from './elementParts.ts';
import type { SlideReadContext } from './readContext.ts';
import { readStyleEffects, readStyleFill, readStyleFontColor, readStyleLine } from './styleReferences.ts';

export function readShape(element: XmlElement, anchor: ElementAnchor, context: SlideReadContext): ShapeElement {
  const spPr = childOf(element, 'p:spPr');
  const style = childOf(element, 'p:style');
  const placeholder = childOf(element, 'p:nvSpPr', 'p:nvPr', 'p:ph');
  const key = placeholder && placeholderKey(placeholder);
  const transform = readPlacedTransform(childOf(spPr, 'a:xfrm'), key, context);
  const geometry = { ...readGeometry(spPr, transform) };
  const hasGeometry = geometry.presetGeometry !== undefined || childOf(spPr, 'a:custGeom') !== undefined;
  if (!hasGeometry && key && context.placeholders) {
    Object.assign(geometry, findInheritedPresetGeometry(context.placeholders, key));
  }
  const text = readShapeText(element, key, context);
  const effects = readEffects(spPr, context);
  // An empty effect list disables the effects of the style.
  const styleEffects = childOf(spPr, 'a:effectLst') ? {} : readStyleEffects(childOf(style, 'a:effectRef'), context);
  const fill = readFill(spPr, context) ?? readStyleFill(childOf(style, 'a:fillRef'), context);
  const txBox = attributeOf(childOf(element, 'p:nvSpPr', 'p:cNvSpPr'), 'txBox') === '1';
  return {
    id: makeElementId('sp'),
    type: isPlainText(geometry, txBox) && text ? 'text' : 'shape',
    anchor,
    transform,
    name: attributeOf(childOf(element, 'p:nvSpPr', 'p:cNvPr'), 'name'),
    placeholder: key?.type,
    txBox: txBox || undefined,
    ...geometry,
    noGeometry: (!hasGeometry && !key) || undefined,
    fill: fill ?? inheritedFill(key, context),
    useBgFill: isOn(attributeOf(element, 'useBgFill')) || undefined,
    fillOverlay: readFillOverlay(spPr, context),
    stroke: readLine(spPr, context, readStyleLine(childOf(style, 'a:lnRef'), context)) ?? undefined,
    ...effects,
    shadow: effects.shadow ?? styleEffects.shadow,
    glow: effects.glow ?? styleEffects.glow,
    text,
  };
}

function isPlainText({ presetGeometry, customGeometry }: Partial<ShapeElement>, txBox: boolean): boolean {
  if (customGeometry) return false;
  return presetGeometry === undefined || (txBox && presetGeometry === 'rect');
}

function readShapeText(
  element: XmlElement,
  key: PlaceholderKey | undefined,
  context: SlideReadContext,
): TextBody | undefined {
  const body = childOf(element, 'p:txBody');
  if (!body) return undefined;
  const layers = key && context.placeholders;
  const color = readStyleFontColor(childOf(element, 'p:style'), context);
  const chain: ListStyleChain = [
    ...(color ? [{ levels: [{ color }], src: 'shape style' }] : []),
    ...(key ? (layers ? placeholderTextStyleChain(layers, key) : []) : defaultChain(context)),
  ];
  const text = readTextBody(body, context, { chain, insets: layers && findInheritedInsets(layers, key) });
  if (layers) {
    text.anchor ??= findInheritedAnchor(layers, key);
    text.anchorCtr ??= findInheritedAnchorCtr(layers, key);
  }
  return text;
}

export function defaultChain({ defaultTextStyle }: SlideReadContext): ListStyleChain {
  return defaultTextStyle ? [{ ...defaultTextStyle, src: 'presentation defaultTextStyle' }] : [];
}

/** Picture ids of an inherited fill are only valid in its layout or master. */
function inheritedFill(key: PlaceholderKey | undefined, context: SlideReadContext): Fill | undefined {
  const found = key && context.placeholders && findInheritedPlaceholderFill(context.placeholders, key);
  if (!found) return undefined;
  const mediaRels = found.layer === 'layout' ? context.layoutMediaRels : context.masterMediaRels;
  return readFill(found.spPr, { ...context, mediaRels: mediaRels ?? context.mediaRels });
}

function readFillOverlay(spPr: XmlElement | undefined, context: SlideReadContext): Fill | undefined {
  const fill = readFill(childOf(spPr, 'a:effectLst', 'a:fillOverlay'), context);
  return fill?.type === 'none' ? undefined : fill;
}

export function readConnector(element: XmlElement, anchor: ElementAnchor, context: SlideReadContext): ShapeElement {
  const spPr = childOf(element, 'p:spPr');
  const transform = readTransform(childOf(spPr, 'a:xfrm'));
  const geometry = readGeometry(spPr, transform);
  const properties = childOf(element, 'p:nvCxnSpPr', 'p:cNvCxnSpPr');
  const start = childOf(properties, 'a:stCxn');
  const end = childOf(properties, 'a:endCxn');
  return {
    id: makeElementId('cxn'),
    type: 'shape',
    anchor,
    transform,
    name: attributeOf(childOf(element, 'p:nvCxnSpPr', 'p:cNvPr'), 'name'),
    ...geometry,
    presetGeometry: geometry.presetGeometry ?? 'line',
    connection: start || end ? { start: readConnection(start), end: readConnection(end) } : undefined,
    fill: { type: 'none' },
    stroke: readLine(spPr, context, connectorLine(childOf(element, 'p:style', 'a:lnRef'), context)) ?? undefined,
  };
}

/** Connectors without a line would be invisible, so they get a default one. */
function connectorLine(reference: XmlElement | undefined, context: SlideReadContext): LineStyle {
  const color = context.theme?.colors.get('dk1') ?? '#000000';
  return readStyleLine(reference, context) ?? { fill: { type: 'solid', color }, width: 12_700 };
}

function readConnection(element: XmlElement | undefined): ConnectionEnd | undefined {
  const id = wholeAttribute(element, 'id');
  return id === undefined ? undefined : { id, idx: wholeAttribute(element, 'idx') ?? 0 };
}
