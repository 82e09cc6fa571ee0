// @vitest-environment jsdom
import { MantineProvider } from '@mantine/core';
import { createRoot } from 'react-dom/client';
import { expect, onTestFinished, test, vi } from 'vitest';
import { createEstimateData } from '../../../../../../shared/pages/pageEstimateContract.ts';
import { PasteDialog, type PasteDialogProps } from './PasteDialog.tsx';
import { readPastedTable } from './readPastedTable.ts';

vi.stubGlobal('matchMedia', () => ({ matches: false, addEventListener() {}, removeEventListener() {} }));
vi.stubGlobal(
  'ResizeObserver',
  class {
    observe() {}
    unobserve() {}
    disconnect() {}
  },
);

function openDialog(lines: readonly string[], items = createEstimateData().items) {
  const table = readPastedTable(
    lines.map((line) => line.split('|')),
    'd',
  );
  const onPaste = vi.fn<PasteDialogProps['onPaste']>();
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  const data = { ...createEstimateData(), items };
  root.render(
    <MantineProvider env="test">
      <PasteDialog data={data} table={table} row={0} onPaste={onPaste} onClose={() => {}} />
    </MantineProvider>,
  );
  onTestFinished(() => root.unmount());
  return onPaste;
}

const click = (selector: string) =>
  vi.waitFor(() => {
    const element = document.querySelector<HTMLElement>(selector);
    expect(element, selector).not.toBeNull();
    element?.click();
  });
const footer = () => document.querySelector('footer')?.textContent;

test('leaves out the rows that the user has excluded, also after another column was chosen', async () => {
  const onPaste = openDialog(['구분|변경 전|변경 후', '도배|1,200,000|1,500,000', '마루|2,500,000|2,600,000']);
  await click('[data-unanswered]');
  await click('[role="option"][value="0"]');
  await click('tbody [type="checkbox"]');
  await click('input[aria-haspopup="listbox"]');
  await click('[role="option"][value="1"]');
  await vi.waitFor(() => expect(footer()).toContain('₩2,600,000'));
  await click('[type="submit"]');
  await vi.waitFor(() => expect(onPaste).toHaveBeenCalled());
  expect(onPaste.mock.lastCall?.[0].items).toEqual([{ d: '마루', q: '', u: '', p: '2600000' }]);
});

test.each([
  ['total', '철거 1000000, 목공 2000000', '철거|1,000,000', '목공|2,000,000', '네고 후|2,900,000'],
  ['item', '철거 1000000, 목공 2000000, 가구 2900000', '철거|1,000,000', '목공|2,000,000', '가구|2,900,000'],
  [
    'total',
    '철거 1000000, 설비 1000000, 전기 500000',
    ...['철거|1,000,000', '설비|1,000,000', '1차|2,000,000', '전기|500,000'],
  ],
  ['discount', '소파 1000000, 할인 -700000', '소파|1,000,000', '할인|700,000'],
  ['total', '목공 , 문 700000, 합판 450000', '목공|1,150,000', '문|700,000', '합판|450,000'],
  ['item', '가구 1150000, 문 700000, 합판 450000', '가구|1,150,000', '문|700,000', '합판|450,000'],
])('asks whether an amount like the sum of others is an item, and with the answer "%s" pastes %s', async (...row) => {
  const [answer, pasted, ...lines] = row;
  const onPaste = openDialog(lines);
  await click('[type="submit"]');
  await vi.waitFor(() => expect(document.activeElement).toBe(document.querySelector('[data-unanswered]')));
  expect(onPaste).not.toHaveBeenCalled();
  await click(`[type="radio"][value="${answer}"]`);
  await vi.waitFor(() => expect(document.querySelector('[data-unanswered]')).toBeNull());
  const isDifferent = pasted === '철거 1000000, 목공 2000000';
  expect(document.querySelector('[data-different]') !== null, 'warns about another total').toBe(isDifferent);
  await click('[type="submit"]');
  const items = onPaste.mock.lastCall?.[0].items ?? [];
  expect(items.map(({ d, p }) => `${d} ${p}`).join(', ')).toBe(pasted);
});

test('leaves out an unclear row that is a total after all, although it was selected again as an item', async () => {
  const onPaste = openDialog(['철거|1,000,000', '목공|2,000,000', '가구|2,900,000']);
  await click('[type="radio"][value="item"]');
  await click('tbody tr:last-child [type="checkbox"]:checked');
  await click('tbody tr:last-child [type="checkbox"]:not(:checked)');
  await click('[type="radio"][value="total"]');
  await vi.waitFor(() => expect(document.querySelector('[type="radio"][value="total"]:checked')).not.toBeNull());
  await click('[type="submit"]');
  expect(onPaste.mock.lastCall?.[0].items.map(({ d }) => d)).toEqual(['철거', '목공']);
});

test('shows the prices that rows keep if only their names are pasted', async () => {
  const items = ['소파', '침대'].map((d) => ({ d, q: '', u: '', p: '500000' }));
  openDialog(['소파', '의자'], items);
  await vi.waitFor(() => expect(footer()).toContain('₩1,000,000'));
  expect(document.querySelector('tbody')?.textContent).toContain('500,000');
});

test('shows the sum with the items that stay in the estimate', async () => {
  const items = ['소파', '식탁', '조명'].map((d) => ({ d, q: '', u: '', p: '500000' }));
  openDialog(['소파|400,000', '조명|500,000'], items);
  await vi.waitFor(() => expect(document.querySelector('[data-different]')?.textContent).toBe('paste.withOthers'));
});
