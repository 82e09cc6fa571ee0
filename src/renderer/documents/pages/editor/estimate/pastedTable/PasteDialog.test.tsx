// @vitest-environment jsdom
import { MantineProvider } from '@mantine/core';
import { createRoot } from 'react-dom/client';
import { expect, onTestFinished, test, vi } from 'vitest';
import { createEstimateData } from '../../../../../../shared/pages/pageEstimateContract.ts';
import { PasteDialog, type PasteDialogProps } from './PasteDialog.tsx';

vi.stubGlobal('matchMedia', () => ({ matches: false, addEventListener() {}, removeEventListener() {} }));
vi.stubGlobal(
  'ResizeObserver',
  class {
    observe() {}
    unobserve() {}
    disconnect() {}
  },
);

function openDialog(...lines: string[]) {
  return openDialogFor({ data: createEstimateData(), field: 'd' }, lines);
}

function openDialogFor(target: Pick<PasteDialogProps, 'data' | 'field'>, lines: readonly string[]) {
  const onPaste = vi.fn<PasteDialogProps['onPaste']>();
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  const copied = lines.map((line) => line.split('|'));
  root.render(
    <MantineProvider env="test">
      <PasteDialog {...target} copied={copied} row={0} onPaste={onPaste} onClose={() => {}} />
    </MantineProvider>,
  );
  onTestFinished(() => root.unmount());
  return () => onPaste.mock.lastCall?.[0].items.map(({ d, q, p }) => `${d} ${q} ${p}`);
}

const click = (selector: string) =>
  vi.waitFor(() => {
    const element = document.querySelector<HTMLElement>(selector);
    expect(element, selector).not.toBeNull();
    element?.click();
  });
const shows = (text: string) => vi.waitFor(() => expect(document.querySelector('footer')?.textContent).toContain(text));
async function choose(field: string, value: string) {
  await click(field);
  // The lists of the other fields can still be in the page.
  const list = await vi.waitFor(() => {
    const id = document.querySelector(field)?.getAttribute('aria-controls');
    expect(id).toBeTruthy();
    return id;
  });
  await click(`[id="${list}"] [value="${value}"]`);
}
const chooseColumn = (column: number, role: string) => choose(`th:nth-child(${column + 1}) input`, role);

test('pastes nothing until the user has chosen the columns of a table without headings', async () => {
  const pasted = openDialog('도배|1,200,000|800,000', '마루|2,500,000|600,000', '합계|3,700,000|1,400,000');
  await click('[type="submit"]');
  await vi.waitFor(() => expect(document.activeElement?.getAttribute('aria-haspopup')).toBe('listbox'));
  expect(pasted()).toBeUndefined();
  await chooseColumn(1, 'd');
  await chooseColumn(2, 'a');
  await shows('₩3,700,000');
  await chooseColumn(3, 'a');
  await shows('₩5,100,000');
  await click('tbody tr:nth-child(2) [type="checkbox"]');
  await shows('₩2,000,000');
  await click('[type="submit"]');
  expect(pasted()).toEqual(['도배  2000000']);
});

test('asks for the unit of the amounts, and subtracts a discount that was copied without a minus sign', async () => {
  const pasted = openDialog('품목|수량|금액(천원)', '의자|4|1,000', '할인||100', '합계||900');
  await shows('paste.differentTotal');
  await click('tbody td:last-child [type="checkbox"]');
  await vi.waitFor(() => expect(document.querySelector('footer')?.textContent).not.toContain('paste.differentTotal'));
  await click('[type="submit"]');
  expect(pasted()).toBeUndefined();
  await choose('form > div:last-child input', '1000');
  await shows('₩900,000');
  await click('[type="submit"]');
  expect(pasted()).toEqual(['의자 4 250000', '할인  -100000']);
});

test('pastes numbers beside existing names, and changes no field that was not copied', async () => {
  const items = ['소파', '의자', '조명', '거울'].map((d) => ({ d, q: '', u: '개', p: d === '조명' ? '5000' : '' }));
  const numbers = ['1|680,000', '2|210,000', '|', '3|50,000', '|1,250,000'];
  const pasted = openDialogFor({ data: { ...createEstimateData(), items }, field: 'q' }, numbers);
  await chooseColumn(3, 'p');
  await shows('₩1,250,000');
  await click('[type="submit"]');
  expect(pasted()).toEqual(['소파 1 680000', '의자 2 210000', '조명  5000', '거울 3 50000']);
});
