// @vitest-environment jsdom
import { expect, test } from 'vitest';
import { rulesForDistantBlocks } from './distantBlocks.ts';

// Enter moves the cursor to a row that an estimate has just added. Hidden, it couldn't receive what the user types next.
test.each([
  ['table', true],
  ['estimate', false],
])('in a long %s, hides distant rows: %s', (type, isHiding) => {
  document.body.innerHTML = `<div class="bn-editor"><div class="bn-block-group"><div class="bn-block-outer" data-id="1">
    <div class="bn-block"><div data-content-type="${type}"><table><tbody>${'<tr><td>x</td></tr>'.repeat(80)}</tbody></table>
    </div></div></div></div></div>`;
  const rules = rulesForDistantBlocks(
    document.querySelector('.bn-editor') as HTMLElement,
    document.querySelector('td'),
  );
  expect(rules.includes('display: none')).toBe(isHiding);
});
