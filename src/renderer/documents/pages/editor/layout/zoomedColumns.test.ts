// @vitest-environment jsdom
import { BlockNoteEditor } from '@blocknote/core';
import { columnResizingPluginKey } from 'prosemirror-tables';
import { expect, test } from 'vitest';
import { type PagePartialBlock, pageSchema } from '../pageSchema.tsx';
import { zoomedColumns } from './zoomedColumns.ts';

test.for([
  [1, 330],
  [0.5, 360],
  [2, 315],
])('drags a column border by 30 window pixels at zoom %d: width %d', ([zoom = 1, width]) => {
  const content = { type: 'tableContent', columnWidths: [300, 100], rows: [{ cells: ['a', 'b'] }] };
  const initialContent = [{ id: 'table', type: 'table', content } as PagePartialBlock];
  const editor = BlockNoteEditor.create({ schema: pageSchema, initialContent, extensions: [zoomedColumns()] });
  const page = document.body.appendChild(document.createElement('div'));
  editor.mount(page);
  const table = page.querySelector('table') as HTMLTableElement;
  Object.defineProperty(table, 'offsetWidth', { value: 400 });
  table.getBoundingClientRect = () => new DOMRect(0, 0, 400 * zoom, 30);

  let cell = -1;
  editor.prosemirrorState.doc.descendants((node, position) => {
    if (node.type.name === 'tableCell' && cell === -1) cell = position;
  });
  editor.prosemirrorView?.dispatch(
    editor.prosemirrorState.tr.setMeta(columnResizingPluginKey, { setHandle: cell }) as never,
  );
  const at = (clientX: number) => ({ clientX, bubbles: true, cancelable: true, buttons: 1 });
  table.querySelector('td')?.dispatchEvent(new MouseEvent('mousedown', at(300)));
  document.body.dispatchEvent(new MouseEvent('mouseup', at(330)));
  expect(editor.getBlock('table')?.content).toMatchObject({ columnWidths: [width, 100] });
  editor.unmount();
});
