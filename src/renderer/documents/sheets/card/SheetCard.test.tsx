// @vitest-environment jsdom
import { renderToStaticMarkup } from 'react-dom/server';
import { expect, test } from 'vitest';
import { SheetCells } from './SheetCard.tsx';

test('continues texts over empty cells, but not over colored ones or a merged cell', () => {
  const cell = (text: string, rest = {}) => ({ text, isNumber: false, isBold: false, background: undefined, ...rest });
  const rows = [
    [cell('Estimate for the living room'), cell(''), cell('')],
    [cell('Item'), cell('Price'), cell('')],
    [cell('Paid'), cell('', { background: '#ff0000' }), cell('')],
    [cell('Oak'), cell(''), cell('Carpenter', { rowSpan: 2 })],
    [cell('Ash'), cell('')],
  ];
  document.body.innerHTML = renderToStaticMarkup(<SheetCells rows={rows} />);
  const open = [...document.querySelectorAll('[data-open]')].map(({ textContent }) => textContent);
  expect(open.filter(Boolean)).toEqual(['Estimate for the living room', 'Price']);
});
