/** Loads the first cells of a sheet for its card. */
import { type ExcerptCell, excerptOf } from '../../../../shared/office/sheetExcerpt.ts';
import { createPromiseCache, invokeMain } from '../../../bridge/index.ts';

const MOST_EXCERPTS = 200;

const excerpts = createPromiseCache<readonly ExcerptCell[][]>({ maxEntries: MOST_EXCERPTS });

export function readExcerpt(sheet: { id: string; updatedAt: string | null }): Promise<readonly ExcerptCell[][] | null> {
  return excerpts.resolve(`${sheet.id} ${sheet.updatedAt}`, async () => {
    const answer = await invokeMain('sheets:get', { sheetId: sheet.id });
    return answer.success && answer.sheet.snapshot ? excerptOf(answer.sheet.snapshot) : null;
  });
}
