import { expect, it } from 'vitest';
import { withStoredResources } from './storedResources.ts';

it('keeps the data of plugins that only a newer version of the program has', () => {
  const workbook = (resources: object[]) => ({ sheetOrder: [], sheets: {}, resources });
  const filter = { name: 'SHEET_FILTER_PLUGIN', data: '{"sheet":{}}' };
  const formats = (data: string) => ({ name: 'SHEET_CONDITIONAL_FORMATTING_PLUGIN', data });
  const opened = workbook([formats('{"sheet":[1]}'), filter]);
  // The user has removed the last conditional format.
  expect(withStoredResources(workbook([formats('{}')]), opened).resources).toEqual([filter]);
  expect(withStoredResources(workbook([formats('{"sheet":[2]}')]), opened).resources).toEqual([
    formats('{"sheet":[2]}'),
    filter,
  ]);
});
