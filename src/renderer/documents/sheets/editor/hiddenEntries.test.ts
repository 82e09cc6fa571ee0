// @vitest-environment jsdom
import { SheetsUIMenuSchema } from '@univerjs/preset-sheets-core';
import { expect, test } from 'vitest';
import { HIDDEN_ENTRIES } from './hiddenEntries.ts';

/** Returns the ids of all menu entries that are shown. Hidden submenus hide their entries, too. */
function shownEntries(menu: object): string[] {
  return Object.entries(menu).flatMap(([id, entry]) =>
    id in HIDDEN_ENTRIES || typeof entry !== 'object' ? [] : [id, ...shownEntries(entry)],
  );
}

test('offers no protection of tabs and ranges in any menu', () => {
  const shown = shownEntries(SheetsUIMenuSchema);
  expect(shown).toContain('sheet.command.insert-row-before');
  expect(shown.filter((id) => /protect|permission/i.test(id))).toEqual([]);
});
