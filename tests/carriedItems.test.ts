/** Items that are carried to another project, while their source is deleted. `scripts/carriedItems.ts` tries all ways. */
import { expect, test } from 'vitest';
import { planRows, runCarriedItems } from './support/carriedItems/run.ts';

test('loses nothing that is cut, or saved as a new project, when the source is deleted', async () => {
  const rows = planRows('1', /^(cut|save as new project) from own to own, the source is purged$/);
  expect(rows).toHaveLength(2);
  expect(await runCarriedItems({ rows })).toEqual([]);
});
