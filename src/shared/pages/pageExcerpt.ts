/** Extracts the first lines of a page for its card on a board. */
import { isRecord, listOf, recordOf } from '../records/looseValues.ts';
import { computeEstimateTotals } from './estimateAmounts.ts';
import { formatEstimateWon } from './estimateTexts.ts';
import type { PageBlock } from './pageBlocks.ts';
import { isUninitializedEstimateData, normalizeEstimateData } from './pageEstimateContract.ts';

export interface ExcerptLine {
  kind: 'heading' | 'text' | 'item' | 'check' | 'checked' | 'picture' | 'table' | 'estimate';
  words: string;
  /** Set for the total of an estimate without VAT. Clients see it on shared boards, and would expect to pay no more. */
  isWithoutVat?: true;
}

const MOST_LINES = 14;
const MAX_LINE_LENGTH = 300;

const KINDS: Readonly<Record<string, ExcerptLine['kind']>> = {
  heading: 'heading',
  bulletListItem: 'item',
  toggleListItem: 'item',
  checkListItem: 'check',
  image: 'picture',
  table: 'table',
  estimate: 'estimate',
};

export function excerptOf(blocks: readonly PageBlock[]): ExcerptLine[] {
  const lines: ExcerptLine[] = [];
  const readAll = (siblings: readonly PageBlock[]) => {
    let number = 0;
    for (const block of siblings) {
      // Only the first item of a list stores its number.
      if (block.type !== 'numberedListItem') number = 0;
      else number = number ? number + 1 : Number(block.props?.start) || 1;
      read(block, number);
    }
  };
  const read = (block: PageBlock, number: number) => {
    if (lines.length >= MOST_LINES) return;
    const kind = block.props?.checked === true ? 'checked' : (KINDS[block.type] ?? 'text');
    if (kind === 'estimate') lines.push(...linesOfEstimate(block.props?.data));
    else {
      const text = kind === 'table' ? firstRowOf(block.content) : wordsOf(block.content);
      const words = text && number ? `${number}. ${text}` : text;
      if (words || kind === 'picture') lines.push({ kind, words: words.slice(0, MAX_LINE_LENGTH) });
    }
    // Clients see the card, and the author has folded these lines to hide them.
    if (block.type !== 'toggleListItem') readAll(block.children ?? []);
  };
  readAll(blocks);
  return lines.slice(0, MOST_LINES);
}

/** Returns the total, followed by the items with their amounts. */
function linesOfEstimate(data: unknown): ExcerptLine[] {
  if (isUninitializedEstimateData(data)) return [{ kind: 'estimate', words: '' }];
  const { items, vat } = normalizeEstimateData(data);
  const { lines: amounts, total } = computeEstimateTotals(items, { vat });
  const rows = items.flatMap(({ d: name }, row): ExcerptLine[] => {
    const amount = amounts[row] ?? null;
    const words = [name, amount !== null && formatEstimateWon(amount)].filter(Boolean).join(' · ');
    return words ? [{ kind: 'item', words }] : [];
  });
  if (total === null) return [{ kind: 'estimate', words: '' }, ...rows];
  return [{ kind: 'estimate', words: formatEstimateWon(total), ...(!vat && { isWithoutVat: true }) }, ...rows];
}

function wordsOf(content: unknown): string {
  return listOf(content)
    .map((item) => (isRecord(item) && item.type === 'link' ? wordsOf(item.content) : String(recordOf(item).text ?? '')))
    .join('')
    .trim();
}

function firstRowOf(content: unknown): string {
  const [row] = listOf(recordOf(content).rows);
  return listOf(recordOf(row).cells)
    .map((cell) => wordsOf(isRecord(cell) ? cell.content : cell))
    .filter(Boolean)
    .join(' · ');
}
