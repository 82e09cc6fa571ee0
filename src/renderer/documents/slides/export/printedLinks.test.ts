// @vitest-environment jsdom
import { Rect } from 'fabric';
import { expect, test } from 'vitest';
import { EMPTY_CELL, normalizeTable } from '../../../../shared/board/table/tableModel.ts';
import { createTableObject } from '../objects/table.ts';
import { printedLinks } from './printedLinks.ts';

const url = 'https://example.com/';

test('links the words of table cells, also if another cell has the same words', () => {
  const cells = ['shop', 'floor', 'shop', 'wall'].map((text) => ({ ...EMPTY_CELL, text }));
  const model = { rows: 2, columns: 2, cells, rowHeights: [1, 1], columnWidths: [1, 1], merges: [] };
  const table = createTableObject(normalizeTable(model), { width: 400, height: 200 });
  table.set({ sornLinks: [{ text: 'shop', start: 11, url }] });
  const links = printedLinks([table]);
  const [, matrix = ''] = /matrix\(([^)]*)\)/.exec(links) ?? [];
  expect(links.match(/<a /g)).toHaveLength(1);
  expect(Number(matrix.split(',')[5])).toBeGreaterThan(100);
});

test('links to other pages of the PDF', () => {
  const pages = { pageIds: ['page_a', 'page_b'], pageId: 'page_a' };
  const hrefOf = (sornLink: string) => /href="([^"]*)"/.exec(printedLinks([new Rect({ sornLink })], pages))?.[1];
  const links = ['slide:page_b', 'slide:next', 'slide:previous', 'slide:page_deleted'];
  expect(links.map(hrefOf)).toEqual(['#page_b', '#page_b', undefined, undefined]);
});

test('links the whole area of a visible object, but only to websites', () => {
  const place = { width: 60, height: 40, strokeWidth: 0 };
  const area = 'left:-30px;top:-20px;width:60px;height:40px';
  expect(printedLinks([new Rect({ ...place, sornLink: url })])).toContain(`href="${url}" style="${area}"`);
  expect(printedLinks([new Rect({ ...place, sornLink: 'javascript:alert(1)' })])).toBe('');
  expect(printedLinks([new Rect({ ...place, sornLink: url, visible: false })])).toBe('');
});
