/** Writes the paragraphs of an edited text. */
import { childOf, childrenOf, escapeXml, type XmlElement, xmlOf } from '../../../../shared/office/xmlElements.ts';
import type { Bullet, TextBody, TextParagraph } from '../model/text.ts';
import { colorXml } from './fillXml.ts';
import { findRunSource, type RunSource, runXml } from './runXml.ts';
import { applyEdits, fragmentElement, withAttributes, withChild } from './xmlEdits.ts';

/** A paragraph as it was read, with its XML element. */
export interface ParagraphSource {
  paragraph: TextParagraph;
  element: XmlElement;
}

const RUNS = ['a:r', 'a:br', 'a:fld', 'mc:AlternateContent'];

const PARAGRAPH_PROPERTIES = [
  ...['a:lnSpc', 'a:spcBef', 'a:spcAft', 'a:buClrTx', 'a:buClr', 'a:buSzTx', 'a:buSzPct', 'a:buSzPts', 'a:buFontTx'],
  ...['a:buFont', 'a:buNone', 'a:buAutoNum', 'a:buChar', 'a:buBlip', 'a:tabLst', 'a:defRPr', 'a:extLst'],
];
const BULLETS = ['a:buNone', 'a:buAutoNum', 'a:buChar', 'a:buBlip'];
const ALIGNS = { left: 'l', center: 'ctr', right: 'r', justify: 'just' } as const;

export interface PatchOptions {
  /** The unedited text. Without it, paragraphs are written from the model only. */
  before?: TextBody;
  /** The paragraphs to write. All others are kept. */
  paraIndices?: readonly number[];
}

/** Returns undefined if the XML and the model have a different number of paragraphs. */
export function patchParagraphs(text: TextBody, bodyXml: string, options: PatchOptions = {}): string | undefined {
  const elements = childrenOf(fragmentElement(bodyXml), 'a:p');
  if (elements.length === 0 || elements.length !== text.paragraphs.length) return undefined;
  const edits = elements.flatMap((element, index) => {
    const paragraph = text.paragraphs[index];
    if (!paragraph || (options.paraIndices && !options.paraIndices.includes(index))) return [];
    const before = options.before?.paragraphs[index];
    const source = before && { paragraph: before, element };
    return [{ start: element.start, end: element.end, text: paragraphXml(paragraph, source) }];
  });
  return applyEdits(bodyXml, edits);
}

export function paragraphXml(paragraph: TextParagraph, source: ParagraphSource | undefined): string {
  const sources = source ? runSources(source) : [];
  // The end mark of an empty paragraph only becomes a run if it got a text.
  const runs = paragraph.runs.filter(({ paraMark, text }) => !paraMark || text);
  const written = runs.map((run, index) => runXml(run, findRunSource(run, index, sources)));
  const mark = childOf(source?.element, 'a:endParaRPr');
  const tag = source ? source.element.source.slice(source.element.start, source.element.contentStart) : '<a:p>';
  const properties = paragraphPropertiesXml(paragraph, source);
  return `${tag.replace(/\s*\/>$/, '>')}${properties}${written.join('')}${mark ? xmlOf(mark) : ''}</a:p>`;
}

function runSources({ paragraph, element }: ParagraphSource): RunSource[] {
  const elements = element.children.filter(({ name }) => RUNS.includes(name));
  const mark = childOf(element, 'a:endParaRPr');
  return paragraph.runs.flatMap((run, index) => {
    const own = run.paraMark ? mark : elements[index];
    return own ? [{ run, element: own }] : [];
  });
}

/** Only changes properties that differ from the source. */
function paragraphPropertiesXml(paragraph: TextParagraph, source: ParagraphSource | undefined): string {
  const old = childOf(source?.element, 'a:pPr');
  const before = source?.paragraph;
  const isChanged = (...keys: (keyof TextParagraph)[]) =>
    keys.some((key) => JSON.stringify(paragraph[key]) !== JSON.stringify(before?.[key]));
  const attributes: Record<string, string | number | undefined> = {};
  const explicit = paragraph.pPrExplicit;
  // Don't write inherited properties into a new paragraph.
  const isWritten = (key: keyof typeof explicit, ...keys: (keyof TextParagraph)[]) =>
    isChanged(...keys) && (before !== undefined || explicit[key]);
  if (isWritten('align', 'align')) attributes.algn = paragraph.align && ALIGNS[paragraph.align];
  if (isChanged('level')) attributes.lvl = paragraph.level || undefined;
  if (isWritten('marL', 'marL')) attributes.marL = paragraph.marL;
  if (isWritten('marR', 'marR')) attributes.marR = paragraph.marR;
  if (isWritten('indent', 'indent')) attributes.indent = paragraph.indent;
  if (isChanged('rtl')) attributes.rtl = paragraph.rtl === undefined ? undefined : Number(paragraph.rtl);
  const children = [
    ...(isWritten('lnSpc', 'lineHeight', 'lineExact')
      ? [distance('a:lnSpc', paragraph.lineHeight, paragraph.lineExact)]
      : []),
    ...(isWritten('spcBef', 'spaceBefore', 'spaceBeforePct')
      ? [distance('a:spcBef', paragraph.spaceBeforePct, paragraph.spaceBefore)]
      : []),
    ...(isWritten('spcAft', 'spaceAfter', 'spaceAfterPct')
      ? [distance('a:spcAft', paragraph.spaceAfterPct, paragraph.spaceAfter)]
      : []),
    ...(isWritten('bullet', 'bullet') ? bulletChildren(paragraph.bullet, before?.bullet) : []),
  ];
  const written = Object.keys(attributes).length > 0 || children.length > 0;
  if (!written) return old ? xmlOf(old) : '';
  const start = fragmentElement(old ? xmlOf(old) : '<a:pPr/>');
  const withOwn = start ? withAttributes(start, attributes) : '<a:pPr/>';
  return children.reduce(
    (xml, { replaces, xml: child }) => withChild(xml, { order: PARAGRAPH_PROPERTIES, replaces, xml: child }),
    withOwn,
  );
}

interface Child {
  replaces: readonly string[];
  xml: string;
}

function distance(name: string, percent: number | undefined, points: number | undefined): Child {
  const size =
    points !== undefined
      ? `<a:spcPts val="${Math.round(points * 100)}"/>`
      : `<a:spcPct val="${Math.round((percent ?? 0) * 1000)}"/>`;
  return { replaces: [name], xml: percent === undefined && points === undefined ? '' : `<${name}>${size}</${name}>` };
}

function bulletChildren(bullet: Bullet | undefined, before: Bullet | undefined): Child[] {
  const kind: Child = { replaces: BULLETS, xml: bullet ? bulletXml(bullet) : '' };
  const color = bullet?.color !== before?.color && bullet?.color;
  const font = bullet?.font !== before?.font && bullet?.font;
  return [
    ...(color ? [{ replaces: ['a:buClr', 'a:buClrTx'], xml: `<a:buClr>${colorXml(color)}</a:buClr>` }] : []),
    ...(font ? [{ replaces: ['a:buFont', 'a:buFontTx'], xml: `<a:buFont typeface="${escapeXml(font)}"/>` }] : []),
    kind,
  ];
}

function bulletXml({ type, char = '•', numType = 'arabicPeriod', startAt, blipEmbedId }: Bullet): string {
  if (type === 'none') return '<a:buNone/>';
  if (type === 'number') {
    return `<a:buAutoNum type="${escapeXml(numType)}"${startAt ? ` startAt="${startAt}"` : ''}/>`;
  }
  if (type === 'blip' && blipEmbedId) return `<a:buBlip><a:blip r:embed="${escapeXml(blipEmbedId)}"/></a:buBlip>`;
  return `<a:buChar char="${escapeXml(char)}"/>`;
}

/** Returns the indexes of changed paragraphs. */
export function changedParagraphs(text: TextBody, before: TextBody): number[] {
  return text.paragraphs.flatMap((paragraph, index) =>
    JSON.stringify(paragraph) === JSON.stringify(before.paragraphs[index]) ? [] : [index],
  );
}
