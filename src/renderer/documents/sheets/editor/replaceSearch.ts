/**
 * Searches while the user types into the replace dialog. The editor waits for a click on "Find", and until then, "Replace
 * all" is disabled without an explanation.
 */
import { IFindReplaceService } from '@univerjs/preset-sheets-find-replace';
import type { Injector } from '@univerjs/presets';
import { createDebouncedRun } from '../../../../shared/async/debouncedRun.ts';

/** The editor handles a change up to 400 ms later, and then forgets the matches of earlier searches. */
const TIMES = { delayMs: 500, maxWaitMs: 5_000 };

const SEARCH_FIELDS = [
  'inputtingFindString',
  'caseSensitive',
  'matchesTheWholeCell',
  'matchesTheWholeWord',
  'findDirection',
  'findScope',
  'findBy',
] as const;

export function searchBeforeReplacing(injector: Injector): void {
  const service = injector.get(IFindReplaceService);
  let search = () => {};
  service.state$.subscribe(({ inputtingFindString: text, findString, findCompleted }) => {
    search = () => {
      const hasMatches = findCompleted && findString === text;
      if (!text || hasMatches || !service.revealed || !service.replaceRevealed) return;
      service.changeFindString(text);
      service.find();
    };
  });
  const searchLater = createDebouncedRun(() => search(), TIMES);
  service.stateUpdates$.subscribe((changes) => {
    // The search before covers the whole sheet, but only the selected cells must be replaced.
    if (changes.replaceRevealed) service.find();
    if (SEARCH_FIELDS.some((field) => changes[field] !== undefined)) searchLater.schedule();
  });
}
