// @vitest-environment jsdom
import { expect, test } from 'vitest';
import { visibleCells } from './visibleCells.ts';

test('removes hidden rows and columns, and keeps merged cells that are partly visible', () => {
  const html =
    '<table data-copy-id="a"><colgroup><col width="1"><col width="2"><col width="3"></colgroup><tbody>' +
    '<tr><td rowspan="2" colspan="1">Sofa</td><td>cost</td><td>price</td></tr>' +
    '<tr><td>700</td><td>900<br>net</td></tr>' +
    '<tr><td rowspan="1" colspan="2">Total</td><td>950</td></tr></tbody></table>';
  const rows = { indexes: [4, 5, 7], isVisible: (row: number) => row !== 4 };
  const columns = { indexes: [1, 2, 3], isVisible: (column: number) => column !== 2 };
  expect(visibleCells(html, rows, columns)).toEqual({
    html:
      '<table data-copy-id="a"><colgroup><col width="1"><col width="3"></colgroup><tbody>' +
      '<tr><td rowspan="1" colspan="1">Sofa</td><td>900<br>net</td></tr>' +
      '<tr><td rowspan="1" colspan="1">Total</td><td>950</td></tr></tbody></table>',
    plain: 'Sofa\t"900\nnet"\nTotal\t950',
  });
});
