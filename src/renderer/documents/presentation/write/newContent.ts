/** Adds slides and elements to an opened presentation. */
import {
  attributeOf,
  childOf,
  childrenOf,
  escapeXml,
  parseXml,
  type XmlElement,
} from '../../../../shared/office/xmlElements.ts';
import type { PptxSlideModel } from '../model/elements.ts';
import { type PptxPackage, readRels, readText, writeText } from '../package/pptxPackage.ts';
import { PRESENTATION_PATH } from '../package/presentationPart.ts';
import { relationshipOfType, relationshipsPathOf, resolvePartTarget } from '../package/relationships.ts';
import { noTransform } from '../slides/anchors.ts';
import { readSlide } from '../slides/readSlide.ts';
import { commitSlide, elementIdsFrom, type PptxEditContext } from './slideXml.ts';
import { applyEdits } from './xmlEdits.ts';

const LOWEST_ID = 256;
const HIGHEST_ID = 2_147_483_647;
const DOCUMENT_RELATIONSHIPS = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';
const PACKAGE_RELATIONSHIPS = 'http://schemas.openxmlformats.org/package/2006/relationships';
const SLIDE_TYPE = 'application/vnd.openxmlformats-officedocument.presentationml.slide+xml';
const DECLARATION = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\r\n';

const BLANK_SLIDE = `${DECLARATION}<p:sld xmlns:a="http://schemas.openxmlformats.org/drawingml/2006/main" xmlns:r="${DOCUMENT_RELATIONSHIPS}" xmlns:p="http://schemas.openxmlformats.org/presentationml/2006/main"><p:cSld><p:spTree><p:nvGrpSpPr><p:cNvPr id="1" name=""/><p:cNvGrpSpPr/><p:nvPr/></p:nvGrpSpPr><p:grpSpPr><a:xfrm><a:off x="0" y="0"/><a:ext cx="0" cy="0"/><a:chOff x="0" y="0"/><a:chExt cx="0" cy="0"/></a:xfrm></p:grpSpPr></p:spTree></p:cSld><p:clrMapOvr><a:masterClrMapping/></p:clrMapOvr></p:sld>`;

/** Takes the text of the presentation part. */
export function nextSlideId(presentation: string): number {
  const slides = childrenOf(childOf(parseXml(presentation), 'p:sldIdLst'), 'p:sldId');
  const ids = slides.map((slide) => Number(attributeOf(slide, 'id')));
  const used = new Set(ids.filter((id) => Number.isSafeInteger(id) && id >= LOWEST_ID && id <= HIGHEST_ID));
  const highest = [...used].reduce((most, id) => Math.max(most, id), LOWEST_ID - 1);
  if (highest < HIGHEST_ID) return highest + 1;
  for (let id = LOWEST_ID; id <= HIGHEST_ID; id++) if (!used.has(id)) return id;
  throw new Error('pptx: slide id space exhausted');
}

/** The new slide uses the layout of the slide before it. */
export function insertBlankSlideAfter(context: PptxEditContext, index: number): PptxSlideModel | undefined {
  const { archive, deck } = context;
  const before = deck.slides[index];
  if (!before) return undefined;
  const path = freePath(archive, (number) => `ppt/slides/slide${number}.xml`);
  const layout = relationshipOfType(readRels(archive, before.path), '/slideLayout');
  const relationship = layout
    ? `<Relationship Id="rId1" Type="${escapeXml(layout.type)}" Target="${escapeXml(layout.target)}"/>`
    : '';
  writeText(archive, path, BLANK_SLIDE);
  writeText(
    archive,
    relationshipsPathOf(path),
    `${DECLARATION}<Relationships xmlns="${PACKAGE_RELATIONSHIPS}">${relationship}</Relationships>`,
  );
  registerSlide(archive, path, before.path);
  const slide = readSlide(archive, path);
  if (!slide) return undefined;
  deck.slides.splice(index + 1, 0, slide);
  return slide;
}

function freePath(archive: PptxPackage, pathOf: (number: number) => string): string {
  let number = 1;
  while (archive.entries.has(pathOf(number))) number++;
  return pathOf(number);
}

/** Adds the slide to the slide list, the relationships and the content types. */
function registerSlide(archive: PptxPackage, path: string, before: string): void {
  const presentation = readText(archive, PRESENTATION_PATH) ?? '';
  const relationships = readRels(archive, PRESENTATION_PATH);
  const relationshipId = freeRelationshipId(relationships);
  const list = childOf(parseXml(presentation), 'p:sldIdLst');
  const previous = childrenOf(list, 'p:sldId').find((slide) => {
    const target = relationships.get(attributeOf(slide, 'r:id') ?? '')?.target;
    return target !== undefined && resolvePartTarget(PRESENTATION_PATH, target) === before;
  });
  const at = previous?.end ?? list?.contentEnd ?? 0;
  const entry = `<p:sldId id="${nextSlideId(presentation)}" r:id="${relationshipId}"/>`;
  writeText(archive, PRESENTATION_PATH, applyEdits(presentation, [{ start: at, end: at, text: entry }]));
  const type = `${DOCUMENT_RELATIONSHIPS}/slide`;
  append(
    archive,
    relationshipsPathOf(PRESENTATION_PATH),
    `<Relationship Id="${relationshipId}" Type="${type}" Target="/${path}"/>`,
  );
  append(archive, '[Content_Types].xml', `<Override PartName="/${path}" ContentType="${SLIDE_TYPE}"/>`);
}

function freeRelationshipId(relationships: ReadonlyMap<string, unknown>): string {
  let number = relationships.size + 1;
  while (relationships.has(`rId${number}`)) number++;
  return `rId${number}`;
}

/** Appends to the root element of the part. */
function append(archive: PptxPackage, path: string, xml: string): void {
  const text = readText(archive, path);
  if (text === null) return;
  const { contentEnd }: XmlElement = parseXml(text);
  writeText(archive, path, applyEdits(text, [{ start: contentEnd, end: contentEnd, text: xml }]));
}

/** Each string is the XML of one slide element. */
export function appendRawElements(
  context: PptxEditContext,
  index: number,
  elements: readonly string[],
): { slide: PptxSlideModel; elementIds: string[] } | undefined {
  const slide = context.deck.slides[index];
  if (!slide || elements.length === 0) return undefined;
  const count = slide.elements.length;
  const before = { ...slide, elements: [...slide.elements] };
  for (const originalXml of elements) {
    const spIndex = slide.elements.length;
    const anchor = { spIndex, originalXml, range: [0, 0] as [number, number] };
    const id = `rawnew_${spIndex}`;
    slide.elements.push({ id, type: 'passthrough', kind: 'unknown', anchor, transform: noTransform() });
  }
  slide.structureDirty = true;
  const written = commitSlide(context, index);
  if (written) return { slide: written, elementIds: elementIdsFrom(written.elements, count) };
  context.deck.slides[index] = before;
  return undefined;
}
