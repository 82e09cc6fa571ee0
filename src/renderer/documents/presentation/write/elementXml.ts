/** Writes an edited element by changing only those parts of its XML that differ. */
import {
  attributeOf,
  childOf,
  childrenOf,
  descendantsOf,
  type XmlElement,
  xmlOf,
} from '../../../../shared/office/xmlElements.ts';
import type { Fill, LineStyle } from '../model/appearance.ts';
import type { ElementTransform, GroupElement, ShapeElement, SlideElement } from '../model/elements.ts';
import type { TableElement } from '../model/table.ts';
import { type FillSpec, lineSpecFromModel, patchShapeFill, patchShapeLine, SHAPE_PROPERTIES } from './fillXml.ts';
import { paragraphXml } from './paragraphXml.ts';
import { insertTextBody, patchTextBody } from './textBodyXml.ts';
import { applyEdits, fragmentElement, startTagXml, withChild } from './xmlEdits.ts';

/** `before` is the unedited element, read from `xml`. */
export function patchElement(element: SlideElement, before: SlideElement, xml: string): string {
  return patchAlternateContent(element, xml, (branch) => {
    const moved = isEqual(element.transform, before.transform)
      ? branch
      : patchTransform(branch, element.transform, before.transform);
    switch (element.type) {
      case 'text':
      case 'shape':
        return before.type === 'text' || before.type === 'shape' ? patchShape(element, before, moved) : moved;
      case 'table':
        return before.type === 'table' ? patchTable(element, before, moved) : moved;
      case 'group':
        return before.type === 'group' ? patchGroup(element, before, moved) : moved;
      default:
        return moved;
    }
  });
}

function isEqual(a: unknown, b: unknown): boolean {
  return JSON.stringify(a) === JSON.stringify(b);
}

type Patch = (xml: string) => string;

/**
 * A file can contain alternatives of an element for newer and older programs. Patches the alternative that we read,
 * with `allOfTag` also the others with the same tag.
 */
export function patchAlternateContent(
  { type }: Pick<SlideElement, 'type'>,
  xml: string,
  patch: Patch,
  allOfTag = false,
): string {
  const block = fragmentElement(xml);
  if (block?.name !== 'mc:AlternateContent') return patch(xml);
  const branches = block.children.flatMap((branch) =>
    branch.children.map((element) => ({ element, isFallback: branch.name === 'mc:Fallback' })),
  );
  const isPlain = type === 'text' || type === 'shape' || type === 'picture';
  const target =
    branches.find(({ element, isFallback }) =>
      isPlain ? isFallback : !isFallback && element.name === 'p:graphicFrame',
    ) ?? branches[0];
  const patched = branches.filter(
    (branch) => branch === target || (allOfTag && branch.element.name === target?.element.name),
  );
  return applyEdits(
    xml,
    patched.map(({ element }) => ({ start: element.start, end: element.end, text: patch(xmlOf(element)) })),
  );
}

const TRANSFORM_HOLDERS = ['p:spPr', 'p:grpSpPr'];

function patchTransform(xml: string, transform: ElementTransform, before: ElementTransform): string {
  const root = fragmentElement(xml);
  const holder = root?.children.find(({ name }) => TRANSFORM_HOLDERS.includes(name));
  const xfrm = childOf(root, 'p:xfrm') ?? childOf(holder, 'a:xfrm');
  const written = transformXml(transform, before, xfrm);
  if (xfrm) return applyEdits(xml, [{ start: xfrm.start, end: xfrm.end, text: written }]);
  if (!holder) return xml;
  // The placeholder inherited its position so far.
  const properties = withChild(xmlOf(holder), { order: SHAPE_PROPERTIES, replaces: ['a:xfrm'], xml: written });
  return xml.slice(0, holder.start) + properties + xml.slice(holder.end);
}

function transformXml(transform: ElementTransform, before: ElementTransform, old: XmlElement | undefined): string {
  const { offset, rot, flipH, flipV } = transform;
  const changes = {
    ...(rot !== before.rot || !old ? { rot: rot ? Math.round(rot) : undefined } : {}),
    ...(flipH !== before.flipH || !old ? { flipH: flipH ? 1 : undefined } : {}),
    ...(flipV !== before.flipV || !old ? { flipV: flipV ? 1 : undefined } : {}),
  };
  const start = old ?? fragmentElement('<a:xfrm></a:xfrm>');
  const tag = start ? startTagXml(start, changes).replace(/\s*\/>$/, '>') : '<a:xfrm>';
  const place = `<a:off x="${Math.round(offset.x)}" y="${Math.round(offset.y)}"/>`;
  const size = `<a:ext cx="${Math.round(offset.cx)}" cy="${Math.round(offset.cy)}"/>`;
  const others = old?.children.filter(({ name }) => name !== 'a:off' && name !== 'a:ext').map(xmlOf) ?? [];
  return `${tag}${place}${size}${others.join('')}</${old?.name ?? 'a:xfrm'}>`;
}

function patchShape(element: ShapeElement, before: ShapeElement, xml: string): string {
  let patched = xml;
  const fill = isEqual(element.fill, before.fill) ? undefined : fillSpec(element.fill);
  if (fill) patched = patchShapeFill(patched, fill);
  if (!isEqual(element.stroke, before.stroke)) patched = patchStroke(patched, element.stroke);
  if (isEqual(element.text, before.text) || !element.text) return patched;
  const body = childOf(fragmentElement(patched), 'p:txBody');
  if (!body || !before.text) {
    const paragraphs = element.text.paragraphs.map((paragraph) => paragraphXml(paragraph, undefined));
    return insertTextBody(element.text, patched, paragraphs.join(''));
  }
  const text = patchTextBody(element.text, before.text, xmlOf(body));
  return patched.slice(0, body.start) + text + patched.slice(body.end);
}

/** Returns undefined for pictures and patterns: the model lacks the data to write them. */
function fillSpec(fill: Fill | undefined): FillSpec | undefined {
  if (!fill || fill.type === 'none') return 'none';
  if (fill.type === 'solid') return fill.color;
  return fill.type === 'gradient' ? fill : undefined;
}

function patchStroke(xml: string, stroke: LineStyle | undefined): string {
  if (!stroke) return patchShapeLine(xml, null);
  const spec = lineSpecFromModel(stroke);
  return spec ? patchShapeLine(xml, spec) : xml;
}

function patchTable({ rows }: TableElement, before: TableElement, xml: string): string {
  const table = descendantsOf(fragmentElement(xml), 'a:tbl')[0];
  const edits = childrenOf(table, 'a:tr').flatMap((row, rowIndex) =>
    childrenOf(row, 'a:tc').flatMap((cell, column) => {
      const [text, old] = [rows[rowIndex]?.[column]?.text, before.rows[rowIndex]?.[column]?.text];
      const body = childOf(cell, 'a:txBody');
      if (!text || !old || !body || isEqual(text, old)) return [];
      return [{ start: body.start, end: body.end, text: patchTextBody(text, old, xmlOf(body)) }];
    }),
  );
  return applyEdits(xml, edits);
}

/** Matches members by their id in the file. Members missing in the model are removed from the file. */
function patchGroup({ children }: GroupElement, before: GroupElement, xml: string): string {
  const members = new Map(children.map((child) => [child.nvId, child]));
  const edits = (fragmentElement(xml)?.children ?? []).flatMap((element) => {
    const id = attributeOf(descendantsOf(element, 'p:cNvPr')[0], 'id');
    const old = before.children.find(({ nvId }) => nvId !== undefined && nvId === id);
    if (!old) return [];
    const member = members.get(old.nvId);
    if (member && isEqual(withoutIds(member), withoutIds(old))) return [];
    const text = member ? patchElement(member, old, xmlOf(element)) : '';
    return [{ start: element.start, end: element.end, text }];
  });
  return applyEdits(xml, edits);
}

/** Generated ids differ each time a slide is read. */
function withoutIds(element: SlideElement): unknown {
  return JSON.parse(JSON.stringify(element, (key, value) => (key === 'id' || key === 'dirty' ? undefined : value)));
}
