// @vitest-environment jsdom
import { expect, test, vi } from 'vitest';
import { layoutStylesOf } from './layoutStyles.ts';

test('draws the stored lines of each cell', () => {
  vi.stubGlobal('CSS', { escape: String });
  const cellBorders = JSON.stringify([['dddd', 'tttt'], ['dddd'], ['dddd', 'tttt'], [null, 'tttt']]);
  const rows = '<tr><td></td><td></td></tr>'.repeat(5);
  document.body.innerHTML = `<div class="bn-block-outer" data-id="table"><div class="bn-block">
    <div class="bn-block-content"><table><tbody>${rows}</tbody></table></div></div></div>`;
  const styles = document.createElement('style');
  styles.textContent = layoutStylesOf([{ id: 'table', type: 'table', props: { cellBorders } } as never], false);
  document.head.append(styles);
  const lines = [...document.querySelectorAll('td')].map((cell) => getComputedStyle(cell).borderTopStyle);
  const shown = [
    ['dotted', 'solid'],
    ['dotted', 'none'],
    ['dotted', 'solid'],
    ['none', 'solid'],
    ['none', 'none'],
  ];
  expect(lines).toEqual(shown.flat());
});
