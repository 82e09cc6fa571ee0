/** Extracts the first lines of a page for its card. */

import type { PageBlock } from '../../../../shared/pages/pageBlocks.ts';
import { isRecord, listOf, recordOf } from '../../../../shared/records/looseValues.ts';
import { createPromiseCache, invokeMain } from '../../../bridge/index.ts';

export interface ExcerptLine {
  kind: 'heading' | 'text' | 'item' | 'check' | 'picture' | 'table' | 'estimate';
  words: string;
}

const MOST_LINES = 14;
const MOST_EXCERPTS = 200;

const KINDS: Readonly<Record<string, ExcerptLine['kind']>> = {
  heading: 'heading',
  bulletListItem: 'item',
  numberedListItem: 'item',
  toggleListItem: 'item',
  checkListItem: 'check',
  image: 'picture',
  table: 'table',
  estimate: 'estimate',
};

export function excerptOf(blocks: readonly PageBlock[]): ExcerptLine[] {
  const lines: ExcerptLine[] = [];
  const read = (block: PageBlock): void => {
    if (lines.length >= MOST_LINES) return;
    const kind = KINDS[block.type] ?? 'text';
    const words = kind === 'table' ? firstRowOf(block.content) : wordsOf(block.content);
    if (words || kind === 'picture' || kind === 'estimate') lines.push({ kind, words });
    block.children?.forEach(read);
  };
  blocks.forEach(read);
  return lines;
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

const excerpts = createPromiseCache<readonly ExcerptLine[]>({ maxEntries: MOST_EXCERPTS });

export function readExcerpt({
  id,
  revision,
}: {
  id: string;
  revision: number;
}): Promise<readonly ExcerptLine[] | null> {
  return excerpts.resolve(`${id} ${revision}`, async () => {
    const answer = await invokeMain('pages:get', { pageId: id });
    return answer.success && answer.page ? excerptOf(answer.page.content) : null;
  });
}
