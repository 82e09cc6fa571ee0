/** Writes a page as a Word document on A4. */
import type { PageBlock } from '../../../src/shared/pages/pageBlocks.ts';
import { createDocxPictures, type DocxPictures, DRAWING_NAMESPACES } from './docxPicture.ts';
import { docxStyles, WORD } from './docxStyles.ts';
import {
  contentTypesPart,
  corePropertiesPart,
  RELATIONSHIPS,
  relationshipsPart,
  rootRelationshipsPart,
} from './openXmlParts.ts';
import { type FlowItem, type FlowParagraph, type FlowRun, type FlowTable, pageFlow } from './pageFlow.ts';
import type { VettedPicture } from './pictureInfo.ts';
import { fitPicturesInCell, sumOf, tableColumnWidths, tableScale } from './tableColumnWidths.ts';
import { element, escapeXml, xmlPart } from './xml.ts';
import { writeZip } from './zipWrite.ts';

/** Lengths in twentieths of a point. */
const PAGE = { width: 11_906, height: 16_838, margin: 1440 };
const TEXT_WIDTH = PAGE.width - 2 * PAGE.margin;
const INDENT_TWIPS = 400;
const TWIPS_PER_POINT = 20;
/** On the left and right of the text in a table cell. It shrinks with the table. */
const CELL_MARGIN = 100;
const TABLE_ROOM = { unitsPerPixel: 15, textWidth: TEXT_WIDTH, minShrunkWidth: 300 };
/** In half points. */
const BODY_SIZE = 22;
const MIN_SIZE = 10;

const HEADER_FILL = 'EBECED';
const QUOTE_BAR = '9B9A97';
const JUSTIFY = { left: undefined, center: 'center', right: 'right', justify: 'both' };
const STYLES = { heading1: 'Heading1', heading2: 'Heading2', heading3: 'Heading3', quote: 'Quote' };

const PLAIN_RUN: FlowRun = {
  text: '',
  bold: false,
  italic: false,
  underline: false,
  strike: false,
  color: null,
  background: null,
};

const WORDPROCESSING = 'application/vnd.openxmlformats-officedocument.wordprocessingml';

export function writeDocx({
  title,
  blocks,
  pictures,
}: {
  title: string;
  blocks: readonly PageBlock[];
  /** Pictures by the id of their image block. The function throws if the page contains an image without one. */
  pictures?: ReadonlyMap<unknown, VettedPicture>;
}): Uint8Array<ArrayBuffer> {
  const placed = createDocxPictures(2);
  const body = bodyXml(pageFlow(blocks, pictures && { pictures }), placed);
  const { media } = placed;
  const document = element(
    'w:document',
    { 'xmlns:w': WORD, 'xmlns:r': RELATIONSHIPS, ...(media.length > 0 && DRAWING_NAMESPACES) },
    element('w:body', {}, ...body, sectionXml()),
  );
  return writeZip([
    contentTypesPart([
      ['word/document.xml', `${WORDPROCESSING}.document.main+xml`],
      ['word/styles.xml', `${WORDPROCESSING}.styles+xml`],
      ...media.map(({ name, picture }) => [`word/${name}`, picture.mime] as const),
    ]),
    rootRelationshipsPart('word/document.xml'),
    xmlPart('word/document.xml', document),
    relationshipsPart('word/_rels/document.xml.rels', [
      { type: `${RELATIONSHIPS}/styles`, target: 'styles.xml' },
      ...media.map(({ name }) => ({ type: `${RELATIONSHIPS}/image`, target: name })),
    ]),
    xmlPart('word/styles.xml', docxStyles()),
    corePropertiesPart(title),
    ...media.map(({ name, picture }) => ({ name: `word/${name}`, data: picture.data, store: true })),
  ]);
}

function bodyXml(flow: readonly FlowItem[], pictures: DocxPictures): string[] {
  return flow.length > 0 ? flow.map((item) => itemXml(item, pictures)) : [element('w:p')];
}

function itemXml(item: FlowItem, pictures: DocxPictures): string {
  switch (item.type) {
    case 'paragraph':
      return paragraphXml(item, pictures);
    case 'table':
      return tableXml(item, pictures) + element('w:p');
    case 'divider': {
      const line = element('w:bottom', { 'w:val': 'single', 'w:sz': 6, 'w:space': 1, 'w:color': 'auto' });
      return element('w:p', {}, element('w:pPr', {}, element('w:pBdr', {}, line)));
    }
    case 'pageBreak':
      return element('w:p', {}, element('w:r', {}, element('w:br', { 'w:type': 'page' })));
    case 'picture':
      return element('w:p', {}, element('w:pPr', {}, element('w:jc', { 'w:val': 'center' })), pictures.add(item));
  }
}

/** `size` is in half points. Without it, the text has the size of its style. */
function paragraphXml(
  paragraph: FlowParagraph,
  pictures: DocxPictures,
  { isBold = false, size = 0, isCell = false, staysWithNext = false } = {},
): string {
  const { role, align, color, background, indent, prefix, margin } = paragraph;
  const style = role in STYLES ? STYLES[role as keyof typeof STYLES] : undefined;
  const bar = element('w:left', { 'w:val': 'single', 'w:sz': 18, 'w:space': 8, 'w:color': QUOTE_BAR });
  const properties = [
    style && element('w:pStyle', { 'w:val': style }),
    staysWithNext && element('w:keepNext'),
    role === 'quote' && element('w:pBdr', {}, bar),
    background && shading(background),
    // The space below a paragraph would push the text to the upper border of its cell.
    isCell && element('w:spacing', { 'w:after': 0 }),
    (indent > 0 || margin) && element('w:ind', indentOf(paragraph)),
    JUSTIFY[align] && element('w:jc', { 'w:val': JUSTIFY[align] }),
  ];
  const mark = prefix === null ? [] : [{ ...PLAIN_RUN, text: `${prefix} ` }];
  const runs = [...mark, ...paragraph.runs].map((run) =>
    run.picture ? pictures.add(run.picture) : runXml(run, { color, isBold, size }),
  );
  return element('w:p', {}, optional('w:pPr', properties), ...runs);
}

function indentOf({ indent, margin: { left, first } = { left: 0, first: 0 } }: FlowParagraph): Record<string, number> {
  const start = { 'w:left': indent * INDENT_TWIPS + left * TWIPS_PER_POINT };
  if (first === 0) return start;
  return { ...start, [first < 0 ? 'w:hanging' : 'w:firstLine']: Math.abs(first) * TWIPS_PER_POINT };
}

function runXml(
  run: FlowRun,
  { color, isBold, size }: { color: string | null; isBold: boolean; size: number },
): string {
  const textColor = run.color ?? color;
  const properties = [
    (run.bold || isBold) && element('w:b'),
    run.italic && element('w:i'),
    run.strike && element('w:strike'),
    textColor && element('w:color', { 'w:val': textColor }),
    size > 0 && element('w:sz', { 'w:val': size }),
    run.underline && element('w:u', { 'w:val': 'single' }),
    run.background && shading(run.background),
  ];
  const text = element('w:r', {}, optional('w:rPr', properties), textXml(run.text));
  return run.href ? linkXml(run.href, text) : text;
}

/** Writes the link as a field, because a link element would need an entry in another part of the file. */
function linkXml(address: string, text: string): string {
  const mark = (type: string) => element('w:r', {}, element('w:fldChar', { 'w:fldCharType': type }));
  // A quote would end the address, and a backslash starts an option.
  const quoted = address.replaceAll('"', '%22').replaceAll('\\', '%5C');
  const command = element('w:instrText', { 'xml:space': 'preserve' }, escapeXml(` HYPERLINK "${quoted}" `));
  return mark('begin') + element('w:r', {}, command) + mark('separate') + text + mark('end');
}

/** Word has separate elements for line breaks and tabs. */
function textXml(text: string): string {
  const piece = (words: string) => words && element('w:t', { 'xml:space': 'preserve' }, words);
  const line = (words: string) => words.split('\t').map(piece).join(element('w:tab'));
  return escapeXml(text).split('\n').map(line).join(element('w:br'));
}

function tableXml(
  { columnWidths, headerRows, headerColumns = 0, footerRows = 0, rowHeights = [], rows, zoom }: FlowTable,
  pictures: DocxPictures,
): string {
  const widths = tableColumnWidths(columnWidths, TABLE_ROOM, zoom);
  const scale = tableScale(columnWidths, TABLE_ROOM, zoom);
  const size = scale < 1 ? Math.max(MIN_SIZE, Math.floor(BODY_SIZE * scale)) : 0;
  const edge = { 'w:val': 'single', 'w:sz': 4, 'w:space': 0, 'w:color': 'auto' };
  const edges = ['top', 'left', 'bottom', 'right', 'insideH', 'insideV'].map((side) => element(`w:${side}`, edge));
  const beside = Math.round(CELL_MARGIN * scale);
  const margins = Object.entries({ top: 60, left: beside, bottom: 60, right: beside }).map(([side, width]) =>
    element(`w:${side}`, { 'w:w': width, 'w:type': 'dxa' }),
  );
  const properties = element(
    'w:tblPr',
    {},
    element('w:tblW', { 'w:w': 0, 'w:type': 'auto' }),
    element('w:tblBorders', {}, ...edges),
    element('w:tblLayout', { 'w:type': 'fixed' }),
    element('w:tblCellMar', {}, ...margins),
  );
  const grid = element('w:tblGrid', {}, ...widths.map((width) => element('w:gridCol', { 'w:w': width })));
  return element(
    'w:tbl',
    {},
    properties,
    grid,
    ...rows.map((_, index) =>
      rowXml(rows, index, {
        widths,
        height: rowHeights[index] ?? null,
        isHeader: index < headerRows,
        // The last row above the footer stays with it, too, or the next page would begin with a subtotal.
        staysWithNext: index >= rows.length - 1 - footerRows && index < rows.length - 1,
        headerColumns,
        size,
        scale,
        pictures,
      }),
    ),
  );
}

type Cell = FlowTable['rows'][number][number];

/** Word repeats header rows at the top of every page on which the table continues. */
function rowXml(
  rows: FlowTable['rows'],
  index: number,
  {
    widths,
    height,
    isHeader,
    staysWithNext,
    headerColumns,
    size,
    scale,
    pictures,
  }: {
    widths: readonly number[];
    height: number | null;
    isHeader: boolean;
    staysWithNext: boolean;
    headerColumns: number;
    size: number;
    scale: number;
    pictures: DocxPictures;
  },
): string {
  const own = rows[index] ?? [];
  // Word needs a cell in every row that a merged cell covers.
  const fromAbove = rows.slice(0, index).flatMap((row, above) => row.filter(({ rowSpan }) => above + rowSpan > index));
  const cells = [...own, ...fromAbove].sort((one, other) => one.column - other.column);
  const cellXml = (cell: Cell) => {
    const { column, colSpan, rowSpan } = cell;
    const isContinued = !own.includes(cell);
    const isBold = isHeader || column < headerColumns;
    const width = sumOf(widths.slice(column, column + colSpan));
    const fill = cell.background ?? (isBold ? HEADER_FILL : null);
    const properties = [
      element('w:tcW', { 'w:w': width, 'w:type': 'dxa' }),
      colSpan > 1 ? element('w:gridSpan', { 'w:val': colSpan }) : '',
      rowSpan > 1 ? element('w:vMerge', { 'w:val': isContinued ? 'continue' : 'restart' }) : '',
      cell.borders ? bordersXml(cell.borders) : '',
      fill ? shading(fill) : '',
      cell.valign ? element('w:vAlign', { 'w:val': cell.valign === 'middle' ? 'center' : 'bottom' }) : '',
    ];
    const runs = fitPicturesInCell(cell.runs, scale, (width - 2 * CELL_MARGIN * scale) / TABLE_ROOM.unitsPerPixel);
    const text = { ...cell, runs, type: 'paragraph', role: 'body', background: null, indent: 0, prefix: null } as const;
    const content = isContinued
      ? element('w:p')
      : paragraphXml(text, pictures, { isBold, size, isCell: true, staysWithNext });
    return element('w:tc', {}, element('w:tcPr', {}, ...properties), content);
  };
  const properties = [
    // Word still splits rows that are higher than a page.
    element('w:cantSplit'),
    height !== null && element('w:trHeight', { 'w:val': Math.round(height * TABLE_ROOM.unitsPerPixel) }),
    isHeader && element('w:tblHeader'),
  ];
  return element('w:tr', {}, optional('w:trPr', properties), ...cells.map(cellXml));
}

/** Without an element for a side, Word uses the line of the table. */
function bordersXml(borders: NonNullable<Cell['borders']>): string {
  const looks = {
    thick: { 'w:val': 'single', 'w:sz': 12, 'w:space': 0, 'w:color': 'auto' },
    dotted: { 'w:val': 'dotted', 'w:sz': 4, 'w:space': 0, 'w:color': 'auto' },
    none: { 'w:val': 'nil' },
    default: null,
  };
  const sides = (['top', 'left', 'bottom', 'right'] as const).flatMap((side) => {
    const look = looks[borders[side] ?? 'default'];
    return look ? [element(`w:${side}`, look)] : [];
  });
  return optional('w:tcBorders', sides);
}

function sectionXml(): string {
  const { width, height, margin } = PAGE;
  const margins = { 'w:top': margin, 'w:right': margin, 'w:bottom': margin, 'w:left': margin };
  return element(
    'w:sectPr',
    {},
    element('w:pgSz', { 'w:w': width, 'w:h': height }),
    element('w:pgMar', { ...margins, 'w:header': 851, 'w:footer': 992, 'w:gutter': 0 }),
  );
}

function shading(fill: string): string {
  return element('w:shd', { 'w:val': 'clear', 'w:color': 'auto', 'w:fill': fill });
}

/** Returns an empty string if no property applies. */
function optional(name: string, properties: readonly (string | false | null | undefined)[]): string {
  const present = properties.filter((property) => typeof property === 'string' && property !== '') as string[];
  return present.length > 0 ? element(name, {}, ...present) : '';
}
