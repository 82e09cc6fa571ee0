// @vitest-environment jsdom
import { renderToStaticMarkup } from 'react-dom/server';
import { expect, test } from 'vitest';
import { SheetCells } from './SheetCard.tsx';

test('continues texts over empty cells up to the next content, but not over colored or merged cells', () => {
  const cell = (text: string, rest = {}) => ({ text, isNumber: false, isBold: false, background: undefined, ...rest });
  // The last row has only two cells, because "Carpenter" spans two rows and takes up its third
  // column.
  const rows = [
    [cell('Estimate for the living room'), cell(''), cell('')],
    [cell('Item'), cell('Price'), cell('')],
    [cell('Paid'), cell('', { background: '#ff0000' }), cell('')],
    [cell('Oak'), cell(''), cell('Carpenter', { rowSpan: 2 })],
    [cell('Ash'), cell('')],
  ];
  // Rendering to a string runs no layout effects, so the width fitting with its ResizeObserver
  // doesn't start here.
  document.body.innerHTML = renderToStaticMarkup(<SheetCells rows={rows} />);
  // Elements without text become an empty array, which flatMap drops from the result.
  const texts = (selector: string) =>
    [...document.querySelectorAll(selector)].flatMap(({ textContent }) => textContent || []);
  expect(texts('[data-open]')).toEqual(['Estimate for the living room', 'Price', 'Oak']);
  expect(texts('[data-open] ~ [data-covers]')).toEqual(['Carpenter']);
});
