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
import { pageSchema } from '../pageSchema.tsx';

vi.mock('../../../../bridge/index.ts', async (original) => ({
  ...(await original<object>()),
  invokeMain: async () => ({ success: true, profile: { name: 'Oak Design' } }),
}));

vi.stubGlobal(
  'ResizeObserver',
  class {
    observe() {}
    disconnect() {}
  },
);
vi.stubGlobal('matchMedia', () => ({ matches: false, addEventListener() {}, removeEventListener() {} }));

test('copies an estimate with its quantities and prices, but without buttons', () => {
  const data = { ...createEstimateData(), items: [{ d: 'Lamp', q: '2.5', u: 'ea', p: '5000' }] };
  const editor = BlockNoteEditor.create({ schema: pageSchema });
  const html = editor.blocksToHTMLLossy([{ type: PAGE_ESTIMATE_TYPE, props: { data: serializeEstimateData(data) } }]);
  const copied = new DOMParser().parseFromString(html, 'text/html');
  const cells = [...copied.querySelectorAll('tbody td')].map(({ textContent }) => textContent);
  expect(cells).toEqual(['Lamp', '2.5', 'ea', '5,000', '12,500']);
  expect(copied.querySelectorAll('button, input')).toHaveLength(0);
  expect(copied.body.textContent).toMatch(/sum ₩[\d,]+ with/);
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
