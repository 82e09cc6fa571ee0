/**
 * Converts estimates to texts and tables, because Word and Hangul documents have no estimates. The amounts are
 * calculated and formatted by the same functions as on the screen.
 */
import {
  computeEstimateTotals,
  isEstimateTitleRow,
  numberEstimateRows,
  withoutEmptyRows,
} from '../../../../shared/pages/estimateAmounts.ts';
import {
  formatEstimateKrw,
  formatEstimateQuantity,
  formatEstimateRegNo,
  formatEstimateWon,
  groupEstimateKrwDigits,
} from '../../../../shared/pages/estimateTexts.ts';
import { PAGE_INLINE_IMAGE_TYPE, type PageBlock } from '../../../../shared/pages/pageBlocks.ts';
import {
  type EstimateCellStyle,
  type EstimateDocument,
  type EstimateSupplier,
  isUninitializedEstimateData,
  normalizeEstimateData,
  PAGE_ESTIMATE_TYPE,
} from '../../../../shared/pages/pageEstimateContract.ts';
import { type TextKey, textOf } from '../../../locales/index.ts';
import { showDate } from '../../dateText.ts';
import { totalInWords } from '../editor/estimate/fieldText.ts';

/** In pixels, for the columns of the items. The last one holds the largest total in bold without a line break. */
const WIDTHS = { n: 44, d: 180, q: 72, u: 56, p: 110, a: 150 };
export const SEAL_WIDTH = 56;

export function withEstimatesAsTables(blocks: readonly PageBlock[]): PageBlock[] {
  return blocks.flatMap((block) => {
    const children = withEstimatesAsTables(block.children ?? []);
    const { design, data } = block.props ?? {};
    if (block.type !== PAGE_ESTIMATE_TYPE || isUninitializedEstimateData(data)) return [{ ...block, children }];
    return [...blocksOf(normalizeEstimateData(data), design === 'form'), ...children];
  });
}

function blocksOf(data: EstimateDocument, isForm: boolean): PageBlock[] {
  const { total } = computeEstimateTotals(data.items, data);
  const inWords = isForm && totalInWords(total);
  const sum = [
    textOf('estimate:sum'),
    ...(inWords ? [inWords] : []),
    formatEstimateWon(total),
    `(${textOf(data.vat ? 'estimate:withVat' : 'estimate:withoutVat')})`,
  ];
  const { name } = data.recipient;
  const addressee = name && textOf('estimate:addressee', { name });
  return [
    { type: 'heading', props: { level: 2 }, content: [run(textOf('estimate:title'))] },
    ...labeled([
      ['estimate:number', data.number],
      ['estimate:issuedOn', showDate(data.issuedOn)],
      ['estimate:validUntil', showDate(data.validUntil)],
    ]),
    tableOf([
      [cell(textOf('estimate:recipient'), { bold: true }), cell(textOf('estimate:supplier'), { bold: true })],
      [cell(partyText({ ...data.recipient, name: addressee })), cell(partyText(data.supplier), { seal: data.seal })],
    ]),
    paragraph(sum.join(' '), { bold: true }),
    itemsTable(data, isForm),
    ...(data.notes
      ? [paragraph(textOf('estimate:notes'), { bold: true }), ...data.notes.split('\n').map((line) => paragraph(line))]
      : []),
  ];
}

function itemsTable(data: EstimateDocument, isForm: boolean): PageBlock {
  const items = withoutEmptyRows(data.items);
  const { lines, subtotal, vat, total } = computeEstimateTotals(items, data);
  const numbers = numberEstimateRows(items);
  const columns = (['n', 'd', 'q', 'u', 'p', 'a'] as const).slice(isForm ? 0 : 1);
  const isNumber = (column: string) => ['q', 'p', 'a'].includes(column);
  const header = columns.map((column) =>
    cell(textOf(`estimate:columns.${column}`), { bold: true, isRight: isNumber(column) }),
  );
  const rows = items.map((item, row) => {
    const texts = {
      n: String(numbers[row] ?? ''),
      d: item.d,
      q: formatEstimateQuantity(item.q),
      u: item.u,
      p: groupEstimateKrwDigits(item.p),
      a: formatEstimateKrw(lines[row]),
    };
    return columns.map((column) => {
      const style = column === 'n' ? {} : item.s?.[column];
      const bold = style?.weight === 'bold' || (column === 'd' && isEstimateTitleRow(item));
      return cell(texts[column], { bold, isRight: isNumber(column), color: style?.color });
    });
  });
  const sums: [TextKey, number | null][] = [
    ...(data.vat
      ? ([
          ['estimate:subtotal', subtotal],
          ['estimate:vat', vat],
        ] as [TextKey, number | null][])
      : []),
    ['estimate:total', total],
  ];
  const totals = sums.map(([name, amount]) => [
    ...columns.slice(2).map(() => cell('')),
    cell(textOf(name), { bold: name === 'estimate:total', isRight: true }),
    cell(formatEstimateWon(amount), { bold: name === 'estimate:total', isRight: true }),
  ]);
  const widths = columns.map((column) => WIDTHS[column] + (column === 'd' && !isForm ? WIDTHS.n : 0));
  return tableOf([header, ...rows, ...totals], { columnWidths: widths, footerRows: totals.length });
}

const partyText = (party: Partial<EstimateSupplier>) => partyLines(party).join('\n');

/** Returns everything that the estimate shows about the client or the supplier. */
export function partyLines(party: Partial<EstimateSupplier>): string[] {
  const { name, ceo, regNo, address, phone, email, bizType, bizItem } = party;
  const lines = [[name], [ceo, formatEstimateRegNo(regNo)], [address], [phone, email]];
  return [...lines, [bizType, bizItem]].map(join).filter(Boolean);
}

const join = (parts: (string | undefined)[]) => parts.filter(Boolean).join(' · ');

function labeled(lines: [name: TextKey, value: string][]): PageBlock[] {
  return lines.filter(([, value]) => value).map(([name, value]) => paragraph(`${textOf(name)}: ${value}`));
}

interface Look {
  bold?: boolean;
  isRight?: boolean;
  color?: EstimateCellStyle['color'];
  /** The address of the image that a cell shows after its text. */
  seal?: string;
}

function paragraph(words: string, look: Look = {}): PageBlock {
  return { type: 'paragraph', content: [run(words, look)] };
}

function tableOf(
  rows: readonly ReturnType<typeof cell>[][],
  looks: { columnWidths: readonly number[]; footerRows?: number } = { columnWidths: [306, 306] },
): PageBlock {
  const cells = rows.map((row) => ({ cells: row }));
  return { type: 'table', content: { type: 'tableContent', ...looks, headerRows: 1, rows: cells } };
}

function cell(words: string, look: Look = {}) {
  const props = { textAlignment: look.isRight ? 'right' : 'left' };
  const seal = { type: PAGE_INLINE_IMAGE_TYPE, props: { url: look.seal, previewWidth: SEAL_WIDTH } };
  return { type: 'tableCell', props, content: [run(words, look), ...(look.seal ? [seal] : [])] };
}

function run(words: string, { bold = false, color }: Look = {}) {
  const textColor = color === 'muted' ? 'gray' : color;
  return { type: 'text', text: words, styles: { ...(bold && { bold }), ...(textColor && { textColor }) } };
}
