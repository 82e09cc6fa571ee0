/** Converts the estimates of a page to a workbook, so that clients can calculate with them. */
import { messageOf } from '../../../../shared/errors/codedError.ts';
import { newWorkbook } from '../../../../shared/office/newWorkbook.ts';
import type {
  CellSnapshot,
  CellStyle,
  ExcelImage,
  SheetSnapshot,
  WorkbookSnapshot,
} from '../../../../shared/office/workbookSnapshot.ts';
import {
  computeEstimateTotals,
  estimateAmountFormula,
  estimateLineAmount,
  estimateOmissionFormula,
  estimateSumFormula,
  isEstimateTitleRow,
  parseEstimatePrice,
  parseEstimateQuantityMilli,
  withoutEmptyRows,
} from '../../../../shared/pages/estimateAmounts.ts';
import type { PageBlock } from '../../../../shared/pages/pageBlocks.ts';
import {
  type EstimateDocument,
  type EstimateItem,
  type EstimateSupplier,
  isUninitializedEstimateData,
  normalizeEstimateData,
  PAGE_ESTIMATE_TYPE,
} from '../../../../shared/pages/pageEstimateContract.ts';
import { i18n, type TextKey, textOf } from '../../../locales/index.ts';
import { resizeImagePreservingAspect } from '../../../ui/imageSurfaces.ts';
import { showDate } from '../../dateText.ts';
import { saveExcel } from '../../sheets/sheetCommands.ts';
import { widthOfText } from '../import/textWidth.ts';
import { partyLines, SEAL_WIDTH } from './estimateBlocks.ts';

const TEXT = 1;
const NUMBER = 2;
const RIGHT = 3;
const WON: CellStyle = { n: { pattern: '#,##0' } };
/** Shows nothing until the price is filled in. */
const UNPRICED: CellStyle = { n: { pattern: '#,##0;-#,##0;' } };
/** The same for sums. Shows a dash instead of a negative sum, as the program does. */
const UNPRICED_SUM: CellStyle = { n: { pattern: '#,##0;"–";' } };
const BOLD: CellStyle = { bl: 1 };
/** Without it, the quantity would cover the end of a long item. */
const WRAPPED: CellStyle = { tb: 3 };
/** Those of the estimate on the page. */
const COLORS = { red: '#b3362a', blue: '#2f58bd', green: '#2c7148', muted: '#6f6b64' };
/** In pixels: item, quantity, unit, unit price and amount. */
const NAME_WIDTH = 200;
const WIDTHS = [NAME_WIDTH, 64, 52, 96, 112];
/** In pixels. */
const LINE_HEIGHT = 20;
const TITLE_HEIGHT = 30;
/** The rows that a seal covers, without the empty row below the supplier. */
const SEAL_ROWS = 3;
/** In pixels. */
const SEAL_MARGIN = 6;

type SealImage = Pick<ExcelImage, 'png' | 'width' | 'height'>;

export function estimatesOf(blocks: readonly PageBlock[]): EstimateDocument[] {
  return blocks.flatMap(({ type, props, children = [] }) => [
    ...(type === PAGE_ESTIMATE_TYPE && !isUninitializedEstimateData(props?.data)
      ? [normalizeEstimateData(props?.data)]
      : []),
    ...estimatesOf(children),
  ]);
}

export async function saveEstimatesAsExcel(blocks: readonly PageBlock[], title: string): Promise<void> {
  await i18n.loadNamespaces(['estimate', 'sheets']);
  await saveExcel(workbookWithSeals(estimatesOf(blocks)), title);
}

async function workbookWithSeals(estimates: readonly EstimateDocument[]): Promise<WorkbookSnapshot> {
  const sealOf = ({ seal }: EstimateDocument) =>
    seal
      ? sealImage(seal).catch((error) => {
          console.warn('[estimate] a seal is missing in the Excel file:', messageOf(error));
          return null;
        })
      : null;
  return estimateWorkbook(estimates, await Promise.all(estimates.map(sealOf)));
}

/** Converts the seal to PNG, because Excel doesn't support the stored WebP format. */
async function sealImage(seal: string): Promise<SealImage> {
  const { dataUrl, metadata } = await resizeImagePreservingAspect(seal);
  const { width, height } = metadata.outputSize;
  const scale = SEAL_WIDTH / Math.max(width, height);
  return { png: dataUrl, width: width * scale, height: height * scale };
}

export function estimateWorkbook(
  estimates: readonly EstimateDocument[],
  seals: readonly (SealImage | null)[] = [],
): WorkbookSnapshot {
  const title = textOf('estimate:title');
  const sheets = estimates.map((data, index) => {
    const name = index ? `${title} ${index + 1}` : title;
    return sheetOf(data, { id: `sheet${index + 1}`, name, seal: seals[index] });
  });
  return {
    ...newWorkbook(title),
    sheetOrder: sheets.map(({ id }) => id),
    sheets: Object.fromEntries(sheets.map((sheet) => [sheet.id, sheet])),
  };
}

function sheetOf(
  data: EstimateDocument,
  { id, name, seal }: { id: string; name: string; seal: SealImage | null | undefined },
): SheetSnapshot & { id: string } {
  // The sums need at least one row.
  const shown = withoutEmptyRows(data.items);
  const { lines, subtotal, vat, total } = computeEstimateTotals(shown, data);
  const facts: [TextKey, string][] = [
    ['estimate:number', data.number],
    ['estimate:issuedOn', showDate(data.issuedOn)],
    ['estimate:validUntil', showDate(data.validUntil)],
  ];
  const partyRows = (key: TextKey, party: Partial<EstimateSupplier>) =>
    partyLines(party).map((line, index) => [index ? null : text(textOf(key)), text(line)]);
  const aboveSupplier = [
    [text(name, { ...BOLD, fs: 16 })],
    ...facts.filter(([, value]) => value).map(([key, value]) => [text(textOf(key)), text(value)]),
    ...partyRows('estimate:recipient', data.recipient),
  ];
  const supplier = partyRows('estimate:supplier', data.supplier);
  // Otherwise, the seal of a company with only a name would cover the items.
  while (seal && supplier.length < SEAL_ROWS) supplier.push([]);
  const head = [
    ...aboveSupplier,
    ...supplier,
    [],
    (['d', 'q', 'u', 'p', 'a'] as const).map((column) =>
      text(textOf(`estimate:columns.${column}`), { ...BOLD, ...(column !== 'd' && column !== 'u' && { ht: RIGHT }) }),
    ),
  ];
  // Rows of a spreadsheet are numbered from 1.
  const first = head.length + 1;
  const items = shown.map((item, index) => {
    const row = first + index;
    // An empty quantity is a lump sum, but 0 is not.
    const quantity = item.q.trim() ? (parseEstimateQuantityMilli(item.q) ?? 0) : null;
    return [
      text(item.d, { ...WRAPPED, ...lookOf(item, 'd') }),
      quantity === null ? null : number(quantity / 1000, lookOf(item, 'q')),
      text(item.u, lookOf(item, 'u')),
      number(parseEstimatePrice(item.p), { ...WON, ...lookOf(item, 'p') }),
      amountCell(item, row, lines[index] ?? null),
    ];
  });
  const last = first + shown.length - 1;
  const hasUnpriced = shown.some(isUnpriced);
  const sum = estimateSumFormula(head.length, last + 1);
  const sums: [TextKey, string, number | null][] = data.vat
    ? [
        ['estimate:subtotal', sum, subtotal],
        ['estimate:vat', `=ROUND(E${last + 1}/10,0)`, vat],
        ['estimate:total', `=E${last + 1}+E${last + 2}`, total],
      ]
    : [['estimate:total', sum, total]];
  const totals = sums.map(([key, calculation, amount]) => [
    // Without this, the client would expect a total that includes VAT. The label would not fit beside the total.
    data.vat ? null : text(textOf('estimate:withoutVat')),
    null,
    null,
    text(textOf(key), BOLD),
    sumCell(calculation, amount, hasUnpriced),
  ]);
  const omission = estimateOmissionFormula(head.length, last + 1, textOf('estimate:noAmountNote'));
  const notes = data.notes ? data.notes.split('\n').map((line) => [text(line)]) : [];
  const rows = [...head, ...items, ...totals, [{ f: omission, v: '', t: TEXT }], ...notes];
  // LibreOffice doesn't adjust rows to their texts, and would cut off long names and the title.
  const heights = shown.flatMap(({ d }, index) => {
    // A word that doesn't fit leaves space at the end of its line. Excel keeps these heights, so they must not be too small.
    const lines = Math.ceil((1.15 * widthOfText(d)) / NAME_WIDTH);
    return lines > 1 ? [[head.length + index, { h: lines * LINE_HEIGHT }]] : [];
  });
  return {
    id,
    name,
    cellData: Object.fromEntries(rows.map((cells, row) => [row, Object.fromEntries(cells.entries())])),
    columnData: Object.fromEntries(WIDTHS.map((w, column) => [column, { w }])),
    rowData: Object.fromEntries([[0, { h: TITLE_HEIGHT }], ...heights]),
    rowCount: rows.length,
    columnCount: WIDTHS.length,
    // Left of the supplier's name, because the seal would cover the end of a long address on the right.
    ...(seal && {
      excelImages: [{ ...seal, row: aboveSupplier.length, column: 0, left: NAME_WIDTH - seal.width - SEAL_MARGIN }],
    }),
  };
}

/** Returns whether the row gets an amount as soon as it has a price. This includes headings and empty rows. */
function isUnpriced(item: EstimateItem): boolean {
  return parseEstimatePrice(item.p) === null && estimateLineAmount({ ...item, p: '1' }) !== null;
}

function amountCell(item: EstimateItem, row: number, amount: number | null): CellSnapshot | null {
  if (amount !== null) return formula(estimateAmountFormula(row), amount, lookOf(item, 'a'));
  // Without the formula, the total would lack a price that is filled in later.
  if (isUnpriced(item)) return formula(estimateAmountFormula(row), 0, { ...UNPRICED, ...lookOf(item, 'a') });
  // For example, the quantity is 0.
  return text('–', { ht: RIGHT, ...lookOf(item, 'a') });
}

function sumCell(calculation: string, amount: number | null, hasUnpriced: boolean): CellSnapshot | null {
  if (amount !== null) return formula(calculation, amount, BOLD);
  // The program shows no sum if it is negative or too large, so the file must not contain one either. If prices are still
  // missing, the file has to calculate it nevertheless.
  return hasUnpriced ? formula(calculation, 0, { ...UNPRICED_SUM, ...BOLD }) : text('–', { ht: RIGHT });
}

/** The format that the user has given to a cell of the estimate. */
function lookOf(item: EstimateItem, column: keyof NonNullable<EstimateItem['s']>): CellStyle {
  const { weight, color } = item.s?.[column] ?? {};
  const isBold = weight === 'bold' || (column === 'd' && isEstimateTitleRow(item));
  return { ...(isBold && BOLD), ...(color && { cl: { rgb: COLORS[color] } }) };
}

function text(v: string, s: CellStyle = {}): CellSnapshot | null {
  return v ? { v, t: TEXT, s } : null;
}

/** An empty cell has the format for the price that is filled in later. */
function number(v: number | null, s: CellStyle = {}): CellSnapshot {
  return v === null ? { s } : { v, t: NUMBER, s };
}

function formula(f: string, v: number, s: CellStyle = {}): CellSnapshot {
  return { f, v, t: NUMBER, s: { ...WON, ...s } };
}
