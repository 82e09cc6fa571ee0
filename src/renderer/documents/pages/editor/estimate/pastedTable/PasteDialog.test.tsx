// @vitest-environment jsdom
import { MantineProvider } from '@mantine/core';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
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

test('leaves out the rows that the user has excluded, also after another column was chosen', async () => {
  const lines = ['구분|변경 전|변경 후', '도배|1,200,000|1,500,000', '마루|2,500,000|2,600,000'];
  const table = readPastedTable(
    lines.map((line) => line.split('|')),
    'd',
  );
  const onPaste = vi.fn<PasteDialogProps['onPaste']>();
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  root.render(
    <MantineProvider env="test">
      <PasteDialog
        data={createEstimateData()}
        table={table}
        place={{ row: 0, field: 'd' }}
        onPaste={onPaste}
        onClose={() => {}}
      />
    </MantineProvider>,
  );
  const click = (selector: string) =>
    vi.waitFor(() => {
      const element = document.querySelector<HTMLElement>(selector);
      expect(element, selector).not.toBeNull();
      element?.click();
    });
  await click('tbody [type="checkbox"]');
  await click('[data-unanswered]');
  await click('[role="option"][value="1"]');
  await vi.waitFor(() => expect(document.querySelector('[data-unanswered]')).toBeNull());
  await click('[type="submit"]');
  await vi.waitFor(() => expect(onPaste).toHaveBeenCalled());
  expect(onPaste.mock.lastCall?.[0].items).toEqual([{ d: '마루', q: '', u: '', p: '2500000' }]);
  root.unmount();
});
