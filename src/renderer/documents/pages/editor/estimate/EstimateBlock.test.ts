// @vitest-environment jsdom
import { BlockNoteEditor } from '@blocknote/core';
import { BlockNoteViewRaw } from '@blocknote/react';
import { MantineProvider } from '@mantine/core';
import { createElement } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import {
  createEstimateData,
  PAGE_ESTIMATE_TYPE,
  serializeEstimateData,
} from '../../../../../shared/pages/pageEstimateContract.ts';
import { recordOf } from '../../../../../shared/records/looseValues.ts';
import { embeddedImages } from '../../../../board/clipboard/readTransfer.ts';
import { pageSchema } from '../pageSchema.tsx';

vi.mock('../../../../bridge/index.ts', async (original) => ({
  ...(await original<object>()),
  invokeMain: async () => ({ success: true, profile: { name: 'Oak Design' } }),
}));

vi.stubGlobal(
  'ResizeObserver',
  class {
    observe() {}
    unobserve() {}
    disconnect() {}
  },
);
vi.stubGlobal('matchMedia', () => ({ matches: false, addEventListener() {}, removeEventListener() {} }));

/** Call `root.unmount` at the end of the test. */
function showEstimate() {
  const items = [{ d: 'Lamp', q: '', u: '', p: '5000' }];
  const props = { data: serializeEstimateData({ ...createEstimateData(), items }) };
  const editor = BlockNoteEditor.create({
    schema: pageSchema,
    initialContent: [{ type: PAGE_ESTIMATE_TYPE, props }],
  });
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  root.render(createElement(MantineProvider, null, createElement(BlockNoteViewRaw, { editor: editor as never })));
  return root;
}

test('copies an estimate with its quantities and prices, but without buttons', () => {
  const seal = `data:image/webp;base64,${'AAAA'.repeat(600)}`;
  const data = { ...createEstimateData(), seal, items: [{ d: 'Lamp', q: '2.5', u: 'ea', p: '5000' }] };
  const editor = BlockNoteEditor.create({ schema: pageSchema });
  const html = editor.blocksToHTMLLossy([{ type: PAGE_ESTIMATE_TYPE, props: { data: serializeEstimateData(data) } }]);
  const copied = new DOMParser().parseFromString(html, 'text/html');
  const cells = [...copied.querySelectorAll('tbody td')].map(({ textContent }) => textContent);
  expect(cells).toEqual(['Lamp', '2.5', 'ea', '5,000', '12,500']);
  const sums = [...copied.querySelectorAll('tfoot tr')].map((row) => row.lastElementChild?.textContent);
  expect(sums, 'below the amounts').toEqual(['₩12,500', '₩1,250', '₩13,750']);
  expect(copied.querySelectorAll('button, input')).toHaveLength(0);
  expect(copied.body.textContent).toMatch(/sum ₩[\d,]+ with/);
  expect(copied.querySelector('img')?.src).toBe(seal);
  expect(embeddedImages(html), 'photos for boards and slides').toEqual([]);
  const props = { data: serializeEstimateData({ ...data, vat: false }) };
  expect(editor.blocksToHTMLLossy([{ type: PAGE_ESTIMATE_TYPE, props }])).toContain('total (withoutVat)');
});

test('undoes inserting an estimate, although its first data is filled in later', async () => {
  const editor = BlockNoteEditor.create({ schema: pageSchema, initialContent: [{ type: 'paragraph', content: '/' }] });
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  root.render(createElement(MantineProvider, null, createElement(BlockNoteViewRaw, { editor: editor as never })));
  await vi.waitFor(() => expect(editor.domElement?.isConnected).toBe(true));
  const [line] = editor.document;
  editor.updateBlock(String(line?.id), { type: PAGE_ESTIMATE_TYPE });
  const data = () => recordOf(editor.document[0]?.props).data;
  await vi.waitFor(() => expect(data()).toContain('Oak Design'));
  editor.undo();
  expect(editor.document[0]?.type).toBe('paragraph');
  editor.redo();
  expect(data()).toContain('Oak Design');
  root.unmount();
});

test('redoes with the keyboard after undo has removed the row with the cursor', async () => {
  const root = showEstimate();
  const press = (init: KeyboardEventInit) =>
    document.activeElement?.dispatchEvent(new KeyboardEvent('keydown', { ...init, bubbles: true, cancelable: true }));
  const cursor = () => (document.activeElement as HTMLElement).dataset.field;
  await vi.waitFor(() => {
    document.querySelector<HTMLElement>('[data-field="items.0.p"]')?.focus();
    expect(cursor()).toBe('items.0.p');
  });
  press({ key: 'Enter' });
  await vi.waitFor(() => expect(cursor()).toBe('items.1.d'));
  press({ code: 'KeyZ', ctrlKey: true });
  await vi.waitFor(() => expect(document.querySelector('[data-field="items.1.d"]')).toBeNull());
  press({ code: 'KeyY', ctrlKey: true });
  await vi.waitFor(() => expect(document.querySelector('[data-field="items.1.d"]')).not.toBeNull());
  root.unmount();
});

test.each(['table td:last-child button', 'article > dl dd'])(
  'leaves the field after a click on the amount "%s", so that the next keys don’t change it',
  async (amount) => {
    const root = showEstimate();
    const field = await vi.waitFor(() => {
      const found = document.querySelector<HTMLElement>('[data-field="items.0.p"]');
      found?.focus();
      expect(document.activeElement).toBe(found);
      return found;
    });
    const target = document.querySelector<HTMLElement>(amount);
    target?.dispatchEvent(new MouseEvent('mousedown', { bubbles: true, cancelable: true }));
    target?.click();
    expect(document.activeElement).not.toBe(field);
    root.unmount();
  },
);
