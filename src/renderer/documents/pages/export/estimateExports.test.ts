import ExcelJS from 'exceljs';
import { beforeAll, expect, test, vi } from 'vitest';
import { cellText } from '../../../../shared/office/cellText.ts';
import type { CellSnapshot, CellStyle } from '../../../../shared/office/workbookSnapshot.ts';
import { estimateAmountFormula, estimateSumFormula } from '../../../../shared/pages/estimateAmounts.ts';
import { serializeEstimateData } from '../../../../shared/pages/pageEstimateContract.ts';
import { listOf, recordOf } from '../../../../shared/records/looseValues.ts';
import { i18n } from '../../../locales/index.ts';
import { calculateFormulas } from '../../sheets/editor/calculateFormulas.ts';
import { sheetSnapshotToXlsx } from '../../sheets/export/sheetSnapshotToXlsx.ts';
import { withEstimatesAsTables } from './estimateBlocks.ts';
import { estimatesOf, estimateWorkbook } from './estimateWorkbook.ts';

beforeAll(() => i18n.loadNamespaces('estimate'));

const items = [
  { d: '=Oak floor', q: '12.5', u: 'm2', p: '-3' },
  // Files don't show empty rows.
  { d: '', q: '', u: '', p: '' },
  { d: 'Lump sum', q: '', u: '', p: '1000005' },
  { d: 'Section', q: '', u: '', p: '' },
];
const page = (vat: boolean, more = items) => [
  { type: 'paragraph', children: [{ type: 'estimate', props: { data: serializeEstimateData({ items: more, vat }) } }] },
];

/** Returns the texts of all cells in the last table. */
function tableOf(blocks: ReturnType<typeof withEstimatesAsTables>): string[][] {
  const table = blocks[0]?.children?.findLast(({ type }) => type === 'table');
  return listOf(recordOf(table?.content).rows).map((row) =>
    listOf(recordOf(row).cells).map((cell) => String(recordOf(listOf(recordOf(cell).content)[0]).text)),
  );
}

test.each([
  [true, ['999,967', '99,997', '1,099,964']],
  [false, ['999,967']],
])('has the same sums in Word, Hangul and Excel files, with VAT %s', (vat, sums) => {
  const rows = tableOf(withEstimatesAsTables(page(vat)));
  expect(rows.slice(1, 4).map((row) => row.at(-1))).toEqual(['-38', '1,000,005', '']);
  expect(rows.slice(4).map((row) => row.at(-1))).toEqual(sums.map((sum) => `₩${sum}`));

  const sheet = estimateWorkbook(estimatesOf(page(vat))).sheets.sheet1;
  const cells: Record<string, CellSnapshot | null>[] = Object.values(sheet?.cellData ?? {});
  const calculated = cells.flatMap((row) => (row[4]?.f && row[4].v ? [Number(row[4].v).toLocaleString('en-US')] : []));
  expect(calculated).toEqual(['-38', '1,000,005', ...sums]);
  // A text is never a formula, and the next cell doesn't cover its end.
  expect(cells.map((row) => row[0])).toContainEqual({ v: '=Oak floor', t: 1, s: { tb: 3 } });
});

test('shows the seal beside the supplier in Word and Hangul files', () => {
  const data = serializeEstimateData({ items, supplier: { name: 'Studio' }, seal: 'data:image/png;base64,AAAA' });
  const table = withEstimatesAsTables([{ type: 'estimate', props: { data } }]).find(({ type }) => type === 'table');
  const [client, supplier] = listOf(recordOf(listOf(recordOf(table?.content).rows)[1]).cells).map(recordOf);
  expect(client?.content).toHaveLength(1);
  expect(supplier?.content).toMatchObject([{ text: 'Studio' }, { props: { url: 'data:image/png;base64,AAAA' } }]);
});

test('shows the seal beside the supplier in Excel files, above the items', async () => {
  const data = serializeEstimateData({ items, recipient: { name: 'Client' }, supplier: { name: 'Studio' } });
  const seal = { png: 'data:image/png;base64,AAAA', width: 56, height: 56 };
  const workbook = estimateWorkbook(estimatesOf([{ type: 'estimate', props: { data } }]), [seal]);
  const book = new ExcelJS.Workbook();
  await book.xlsx.load((await sheetSnapshotToXlsx(workbook)).buffer as ArrayBuffer);
  const [sheet] = book.worksheets;
  const [image] = sheet?.getImages() ?? [];
  expect(image?.range.tl).toMatchObject({ nativeRow: 2, nativeCol: 0, nativeColOff: 138 * 9525 });
  expect(sheet?.getCell('B3').value).toBe('Studio');
  expect(sheet?.getCell('A8').value).toBe('=Oak floor');
});

test('calculates the same amounts when a spreadsheet program opens the Excel file', async () => {
  const quantities = ['34.474', '200.438', '196.39', ''];
  const priced = quantities.map((q) => ({ d: 'x', q, u: '', p: '1250' }));
  const optional = { d: 'Optional', q: '0', u: '', p: '5000' };
  const workbook = estimateWorkbook(estimatesOf(page(false, [...priced, optional])));
  const amountsOf = ({ sheets }: typeof workbook) =>
    Object.values(sheets.sheet1?.cellData ?? {})
      .slice(3, 9)
      .map((row) => row?.[4]?.v);
  expect(amountsOf(workbook)).toEqual([43_093, 250_548, 245_488, 1250, '–', 540_379]);
  expect(amountsOf(await calculateFormulas(workbook))).toEqual(amountsOf(workbook));
});

test.each([true, false])('says in an Excel file if the total has no VAT (VAT %s)', (vat) => {
  const texts = vi.spyOn(i18n, 't').mockImplementation(((key: string) => key) as never);
  const sheet = estimateWorkbook(estimatesOf(page(vat))).sheets.sheet1;
  texts.mockRestore();
  expect(JSON.stringify(sheet?.cellData).includes('estimate:withoutVat')).toBe(!vat);
});

test('makes the rows of long names high enough in Excel files, because LibreOffice does not', () => {
  const long = [...items, { d: '거실 벽 석고보드 두 겹, 친환경 페인트 두 번 칠하기, 몰딩 포함', q: '', u: '', p: '5' }];
  const sheet = estimateWorkbook(estimatesOf(page(true, long))).sheets.sheet1;
  expect(sheet?.rowData).toEqual({ 0: { h: 30 }, 6: { h: 60 } });
});

test('shows no sum if the discounts are larger than the items', () => {
  const discount = page(true, [{ d: 'Discount', q: '', u: '', p: '-1' }]);
  expect(tableOf(withEstimatesAsTables(discount)).at(-1)?.at(-1)).toBe('–');
  expect(estimateWorkbook(estimatesOf(discount)).sheets.sheet1?.cellData?.['5']).toMatchObject({ 4: { v: '–' } });
});

test.each([
  ['no item has a price', []],
  ['only a discount has a price', [{ d: 'Discount', q: '', u: '', p: '-5' }]],
])('adds a price that is filled in later in the Excel file to the total if %s', (_case, discounts) => {
  const unpriced = [
    { d: 'Oak floor', q: '12', u: 'm2', p: '' },
    { d: 'Painting', q: '', u: '', p: '' },
  ];
  const sheet = estimateWorkbook(estimatesOf(page(false, [...unpriced, ...discounts]))).sheets.sheet1;
  const rows: Record<string, CellSnapshot | null>[] = Object.values(sheet?.cellData ?? {});
  const amounts = rows.flatMap((row) => (row[4]?.f ? [row[4]] : []));
  const last = 5 + discounts.length;
  expect(amounts.map(({ f }) => f)).toEqual([
    ...Array.from({ length: last - 3 }, (_, index) => estimateAmountFormula(4 + index)),
    estimateSumFormula(3, last + 1),
  ]);
  expect(rows[3]?.[3]).toEqual({ s: { n: { pattern: '#,##0' } } });
  // Until then, the cells look empty.
  expect(amounts.filter(({ v }) => v === 0).map(({ v, s }) => cellText(v, (s as CellStyle).n?.pattern))).toEqual([
    '',
    '',
    '',
  ]);
});

test('an Excel file names the supplier as completely as the page, and keeps the formats of cells', () => {
  const supplier = { name: 'Oak Studio', ceo: 'Kim', regNo: '1234567890', phone: '02-123-4567' };
  const marked = [{ d: 'Oak', q: '1', u: '', p: '5', s: { p: { weight: 'bold', color: 'red' } } }];
  const data = serializeEstimateData({ items: marked, supplier });
  const [sheet] = Object.values(estimateWorkbook(estimatesOf([{ type: 'estimate', props: { data } }])).sheets);
  const rows = Object.values(sheet?.cellData ?? {});
  expect(rows.map((row) => row['1']?.v)).toEqual(
    expect.arrayContaining(['Oak Studio', 'Kim · 123-45-67890', '02-123-4567']),
  );
  expect(rows.map((row) => row['3']?.s)).toContainEqual({ n: { pattern: '#,##0' }, bl: 1, cl: { rgb: '#b3362a' } });
});
