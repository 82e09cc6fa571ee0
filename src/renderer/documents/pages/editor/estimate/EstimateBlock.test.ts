// @vitest-environment jsdom
import { BlockNoteEditor } from '@blocknote/core';
import { expect, test } from 'vitest';
import {
  createEstimateData,
  PAGE_ESTIMATE_TYPE,
  serializeEstimateData,
} from '../../../../../shared/pages/pageEstimateContract.ts';
import { pageSchema } from '../pageSchema.tsx';

test('copies an estimate with its quantities and prices, but without buttons', () => {
  const data = { ...createEstimateData(), items: [{ d: 'Lamp', q: '2.5', u: 'ea', p: '5000' }] };
  const editor = BlockNoteEditor.create({ schema: pageSchema });
  const html = editor.blocksToHTMLLossy([{ type: PAGE_ESTIMATE_TYPE, props: { data: serializeEstimateData(data) } }]);
  const copied = new DOMParser().parseFromString(html, 'text/html');
  const cells = [...copied.querySelectorAll('tbody td')].map(({ textContent }) => textContent);
  expect(cells).toEqual(['Lamp', '2.5', 'ea', '5,000', '12,500']);
  expect(copied.querySelectorAll('button, input')).toHaveLength(0);
});
