/** Creates Excel files in a project, from a sheet or from the template for estimates. */
import type { OfficeFileRecord } from '../../../shared/channels/officeFiles.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import type { CellSnapshot, CellStyle, WorkbookSnapshot } from '../../../shared/office/workbookSnapshot.ts';
import {
  estimateAmountFormula,
  estimateOmissionFormula,
  estimateSumFormula,
} from '../../../shared/pages/estimateAmounts.ts';
import { type EstimateSupplier, todayIsoDate } from '../../../shared/pages/pageEstimateContract.ts';
import { i18n, textOf } from '../../locales/index.ts';
import { readBusinessProfile } from '../pages/editor/estimate/businessProfile.ts';
import { partyLines } from '../pages/export/estimateBlocks.ts';
import { callOffice } from './officeCalls.ts';
import { freeTitleOfFile } from './officeRows.ts';

/**
 * Converts the workbook before it asks for a free title, so little time passes between choosing
 * the name and using it. The title of the returned file can therefore differ from the given one.
 * Failures reject, and the caller has to show them.
 */
export async function createXlsxOfficeFile(
  boardId: ProjectId,
  { title, workbook }: { title: string; workbook: WorkbookSnapshot },
): Promise<OfficeFileRecord> {
  // Loaded on demand, so that the export code is only fetched when a file is created.
  const { sheetSnapshotToXlsx } = await import('../sheets/export/sheetSnapshotToXlsx.ts');
  const bytes = await sheetSnapshotToXlsx(workbook);
  const name = `${await freeTitleOfFile(boardId, 'xlsx', title)}.xlsx`;
  return (await callOffice('office-files:import-bytes', { boardId, name, bytes })).file;
}

export async function createEstimateSheet(boardId: ProjectId): Promise<OfficeFileRecord> {
  // The template reads its texts synchronously, so their namespace must be loaded before it is
  // built. Without a saved company, the supplier stays empty.
  const [supplier] = await Promise.all([readBusinessProfile(), i18n.loadNamespaces('estimate')]);
  const workbook = estimateTemplate(supplier ?? {});
  return createXlsxOfficeFile(boardId, { title: textOf('estimate:title'), workbook });
}

const ITEMS = 15;
/** In pixels: item, quantity, unit, unit price and amount. */
const WIDTHS = [240, 64, 52, 112, 128];
const BOLD: CellStyle = { bl: 1 };
/** In pixels. LibreOffice doesn't adjust the row to the large font, and would cut off the title. */
const TITLE_HEIGHT = 30;
/** Hides zeros, so that unused rows stay empty. */
const WON: CellStyle = { n: { pattern: '#,##0;-#,##0;' } };

/** An estimate without items that calculates its amounts. */
export function estimateTemplate(supplier: Partial<EstimateSupplier> = {}): WorkbookSnapshot {
  const title = textOf('estimate:title');
  // The first line stands beside the label and each further one gets its own row, so the rows
  // below must be counted from the length of the head.
  const [firstLine = '', ...otherLines] = partyLines(supplier);
  const head = [
    [text(title, { ...BOLD, fs: 16 })],
    [text(textOf('estimate:issuedOn')), text(todayIsoDate())],
    [text(textOf('estimate:recipient'))],
    [text(textOf('estimate:supplier')), text(firstLine)],
    ...otherLines.map((line) => [null, text(line)]),
    [],
    (['d', 'q', 'u', 'p', 'a'] as const).map((column) => text(textOf(`estimate:columns.${column}`), BOLD)),
  ];
  // Rows of a spreadsheet are numbered from 1.
  const first = head.length + 1;
  // With a head of 6 rows, the items fill rows 7 to 21, the sums rows 22 to 24, and the note row
  // 25.
  const last = head.length + ITEMS;
  const items = Array.from({ length: ITEMS }, (_, index) => {
    const row = first + index;
    return [null, null, null, { s: WON }, formula(estimateAmountFormula(row))];
  });
  // The subtotal gets the rows around the items, 6 and 22, instead of 7 and 21, so that rows
  // inserted at either edge still count. The tax is a rounded tenth: a subtotal of 2993 gives 299
  // and a total of 3292.
  const sums = [
    [text(textOf('estimate:subtotal'), BOLD), formula(estimateSumFormula(head.length, last + 1), BOLD)],
    [text(textOf('estimate:vat'), BOLD), formula(`=ROUND(E${last + 1}/10,0)`, BOLD)],
    [text(textOf('estimate:total'), BOLD), formula(`=E${last + 1}+E${last + 2}`, BOLD)],
  ].map((sum) => [null, null, null, ...sum]);
  // Not built with the formula helper, because the result is a text and that helper marks its
  // cells as numbers.
  const omission = { f: estimateOmissionFormula(head.length, last + 1, textOf('estimate:noAmountNote')), v: '', t: 1 };
  const rows = [...head, ...items, ...sums, [omission]];
  // The keys of the cells count from 0, so the item whose formula names row 7 is stored under 6.
  const sheet = {
    id: 'sheet1',
    name: title,
    cellData: Object.fromEntries(rows.map((cells, row) => [row, Object.fromEntries(cells.entries())])),
    columnData: Object.fromEntries(WIDTHS.map((w, column) => [column, { w }])),
    rowData: { 0: { h: TITLE_HEIGHT } },
    rowCount: rows.length,
    columnCount: WIDTHS.length,
  };
  return { sheetOrder: [sheet.id], sheets: { [sheet.id]: sheet }, styles: {} };
}

const text = (v: string, s: CellStyle = {}): CellSnapshot => ({ v, t: 1, s });
/**
 * The 0 is a placeholder until the formula is calculated. A given style is merged over the number
 * format, so bold sums keep it.
 */
const formula = (f: string, s: CellStyle = {}): CellSnapshot => ({ f, v: 0, t: 2, s: { ...WON, ...s } });
