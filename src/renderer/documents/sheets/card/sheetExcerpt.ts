/** Loads the first cells of a sheet for its card. */
import { createPermits } from '../../../../shared/async/permits.ts';
import { type ExcerptCell, excerptOf } from '../../../../shared/office/sheetExcerpt.ts';
import { lacksResults } from '../../../../shared/office/sheetFormulas.ts';
import { createPromiseCache, invokeMain } from '../../../bridge/index.ts';
import { saveResults } from '../sheetCommands.ts';
import { calculateWorkbook } from '../state/calculateWorkbook.ts';

const MOST_EXCERPTS = 200;

/** A board can show many new sheets of AI programs, and each calculation starts a worker with the whole formula engine. */
const calculations = createPermits(2);

const excerpts = createPromiseCache<readonly ExcerptCell[][]>({ maxEntries: MOST_EXCERPTS });

export function readExcerpt(sheet: { id: string; updatedAt: string | null }): Promise<readonly ExcerptCell[][] | null> {
  const key = `${sheet.id} ${sheet.updatedAt}`;
  return excerpts.resolve(key, async () => {
    const answer = await invokeMain('sheets:get', { sheetId: sheet.id });
    if (!answer.success || !answer.sheet.snapshot) return null;
    const { snapshot } = answer.sheet;
    // The sheets of AI programs contain only formulas. The card would show "=B1*2" until somebody edits the sheet.
    // If their calculation takes too long, the card says that its amounts are old.
    if (!lacksResults(snapshot) || snapshot.hasOldResults) return excerptOf(snapshot);
    const calculated = await calculations.run(() => calculateWorkbook(snapshot));
    // The calculation can fail on a busy computer. Don't cache the formulas, so that the next card calculates them again.
    if (lacksResults(calculated)) excerpts.delete(key);
    else void saveResults(answer.sheet, calculated).catch(() => {});
    return excerptOf(calculated);
  });
}
