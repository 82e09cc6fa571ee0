/**
 * Writes the text of a Hangul document. It contains no line breaks within paragraphs: the word processor computes them
 * when it opens the file. Shape ids are assigned in text order, so that equal pages give equal files.
 */
import { hwpxPicture, type PlacedPicture } from './hwpxPicture.ts';
import type { ShapeBook } from './hwpxShapeBook.ts';
import { hwpxTable } from './hwpxTable.ts';
import { HWPX_NAMESPACES } from './hwpxTemplate/namespaces.ts';
import { sectionSettingsRun } from './hwpxTemplate/sectionSettings.ts';
import { hwpxRun } from './hwpxText.ts';
import type { FlowItem, FlowParagraph, FlowRole, FlowRun } from './pageFlow.ts';
import { element } from './xml.ts';

export interface HwpxSection {
  xml: string;
  /** In text order. */
  pictures: PlacedPicture[];
}

interface ParagraphLooks {
  paraId: number;
  styleId?: number;
}

const INDENT_UNITS = 2000;
const UNITS_PER_POINT = 100;
const BODY_HEIGHT = 1000;
const QUOTE_BAR = '9B9A97';
/** Style ids of the outline styles in the document template. */
const HEADINGS: Readonly<Partial<Record<FlowRole, { height: number; styleId: number }>>> = {
  heading1: { height: 1800, styleId: 2 },
  heading2: { height: 1500, styleId: 3 },
  heading3: { height: 1200, styleId: 4 },
};
const ALIGN = { left: 'JUSTIFY', center: 'CENTER', right: 'RIGHT', justify: 'JUSTIFY' } as const;
const FIRST_OBJECT_ID = 1000;

export function writeHwpxSection(flow: readonly FlowItem[], shapes: ShapeBook): HwpxSection {
  const pictures: PlacedPicture[] = [];
  const paragraphs: string[] = [];
  let lastParagraphId = -1;
  let lastObjectId = FIRST_OBJECT_ID - 1;
  let breaksPage = false;

  const nextParagraphId = () => {
    lastParagraphId += 1;
    return lastParagraphId;
  };
  const nextObjectId = () => {
    lastObjectId += 1;
    return lastObjectId;
  };

  const addParagraph = ({ paraId, styleId = 0 }: ParagraphLooks, runs: readonly string[]) => {
    const attributes = {
      id: nextParagraphId(),
      paraPrIDRef: paraId,
      styleIDRef: styleId,
      pageBreak: Number(breaksPage),
      columnBreak: 0,
      merged: 0,
    };
    const settings = paragraphs.length === 0 ? sectionSettingsRun() : '';
    const content = runs.length > 0 ? runs : [element('hp:run', { charPrIDRef: 0 })];
    paragraphs.push(element('hp:p', attributes, settings, ...content));
    breaksPage = false;
  };
  const objectRun = (object: string) => element('hp:run', { charPrIDRef: 0 }, object, element('hp:t'));
  const pictureRun = ({ picture, width }: NonNullable<FlowRun['picture']>) => {
    const placed = { ...picture, id: `image${pictures.length + 1}` };
    pictures.push(placed);
    return objectRun(hwpxPicture(placed, width, nextObjectId()));
  };

  for (const item of flow) {
    switch (item.type) {
      case 'paragraph': {
        const looks = paragraphLooks(item, shapes);
        addParagraph(looks, paragraphRuns(item, shapes, pictureRun));
        break;
      }
      case 'table': {
        const table = hwpxTable(item, { shapes, nextParagraphId, nextObjectId, pictureRun });
        addParagraph({ paraId: shapes.paraId() }, [objectRun(table)]);
        break;
      }
      case 'picture':
        addParagraph({ paraId: shapes.paraId({ align: 'CENTER' }) }, [pictureRun(item)]);
        break;
      case 'divider':
        addParagraph({ paraId: shapes.paraId({ borderFill: shapes.fillId({ bottom: true }) }) }, []);
        break;
      case 'pageBreak':
        // Consecutive page breaks count as one.
        breaksPage = true;
        break;
    }
  }
  if (breaksPage || paragraphs.length === 0) addParagraph({ paraId: 0 }, []);
  return { xml: element('hs:sec', HWPX_NAMESPACES, ...paragraphs), pictures };
}

function paragraphLooks(
  { role, align, background, indent, margin = { left: 0, first: 0 } }: FlowParagraph,
  shapes: ShapeBook,
): ParagraphLooks {
  const heading = HEADINGS[role];
  const bar = { left: true, lineWidth: '0.4 mm', lineColor: QUOTE_BAR };
  const looks = role === 'quote' ? bar : background !== null && { fill: background };
  const paraId = shapes.paraId({
    ...(looks && { borderFill: shapes.fillId(looks) }),
    align: ALIGN[align],
    // Hangul measures a hanging indent from the first line.
    indent: indent * INDENT_UNITS + (margin.left + Math.min(0, margin.first)) * UNITS_PER_POINT,
    first: margin.first * UNITS_PER_POINT,
    ...(heading && { before: 1200, after: 400, keepWithNext: true }),
  });
  return { paraId, styleId: heading?.styleId ?? 0 };
}

function paragraphRuns(
  { role, color, prefix, runs }: FlowParagraph,
  shapes: ShapeBook,
  pictureRun: (picture: NonNullable<FlowRun['picture']>) => string,
): string[] {
  const heading = HEADINGS[role];
  const looks = { height: heading?.height ?? BODY_HEIGHT, bold: Boolean(heading), italic: role === 'quote', color };
  const mark = prefix === null ? [] : [hwpxRun({ text: `${prefix} ` }, looks, shapes)];
  return [...mark, ...runs.map((run) => (run.picture ? pictureRun(run.picture) : hwpxRun(run, looks, shapes)))];
}
