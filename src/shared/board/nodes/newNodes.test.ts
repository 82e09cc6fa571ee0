/*
 * Follows new nodes from their first position to the form in which they are stored. Coordinates,
 * free space and sizes are checked as plain calculations first; the factories that rely on them
 * come next, and their results are passed on to storage normalization and to the table commands.
 * The last cases sanitize markup built from plain objects, so they need no browser document.
 * Images aren't loaded either, because the tests pass their own function for the natural size.
 */
import { expect, it, vi } from 'vitest';
import { normalizeBoardNode } from '../content/storedForm.ts';
import { applyTableCommandToNode, selectedTableNode } from '../table/tableNodes.ts';
import { node } from '../testBoards.ts';
import { type MarkupNode, sanitizeRichTextNode } from '../text/richText.ts';
import {
  createImageDocNode,
  createOfficeFileNode,
  createReferenceNode,
  createShapeNode,
  createSlideDocumentNode,
  createTableNode,
} from './nodeFactories.ts';
import { findFreeNodePosition, fitAspectSize, sanitizePosition, viewportCenterPosition } from './placement.ts';

it('keeps the position of new nodes within the board', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  expect(sanitizePosition({ x: '12', y: '3' })).toEqual({ x: 12, y: 3 });
  expect(sanitizePosition({ x: 5e7, y: 0 }, { x: 1, y: 2 })).toEqual({ x: 1, y: 2 });
  expect(sanitizePosition({ x: Number.NaN, y: 0 })).toEqual({ x: 0, y: 0 });
  // Numeric strings are converted without a warning, so the list holds just the two rejected
  // positions, in call order.
  expect(warn.mock.calls.map(([text]) => text)).toEqual([
    '[sanitizePosition] 비정상적 거대 좌표 → fallback 사용',
    '[sanitizePosition] NaN/Infinity 포착 → fallback 사용',
  ]);
  warn.mockRestore();
});

it('looks for free space to the right first, then one row below', () => {
  // Columns are 190 apart, the default width of 170 plus the gap of 20, so these nodes fill all
  // five places of the first row and the sixth attempt starts the next one.
  const row = [0, 1, 2, 3, 4].map((column) => node(`n${column}`, { position: { x: column * 190, y: 0 } }));
  expect(findFreeNodePosition({ x: 0, y: 0 }, row)).toEqual({ x: 0, y: 190 });
  expect(findFreeNodePosition({ x: 0, y: 0 }, row.slice(0, 1))).toEqual({ x: 190, y: 0 });
  expect(findFreeNodePosition({ x: 0, y: 0 }, [])).toEqual({ x: 0, y: 0 });
  // The wall covers each of the 50 places that are tried. The result is the place after them, in
  // row 10 at 10 × 190 = 1900, although it is covered too.
  const wall = node('wall', { position: { x: -9999, y: -9999 }, style: { width: 99999, height: 99999 } });
  expect(findFreeNodePosition({ x: 0, y: 0 }, [wall])).toEqual({ x: 0, y: 1900 });
  const viewportRect = { left: 100, top: 0, width: 800, height: 600 };
  // The center is at (500, 300). Half the given width of 100 and half the default height of 170
  // are subtracted.
  expect(viewportCenterPosition({ viewportRect, nodeStyle: { width: 100 } })).toEqual({ x: 450, y: 215 });
});

// 1000 × 9 / 16 is 562.5, which is rounded to 563. A height of 562 is within one unit of that, so
// nothing changes.
it.each([
  [1000, 800, 16, 9, { width: 1000, height: 563 }],
  [1000, 562, 16, 9, null],
  [1000, 800, 1, 2, { width: 500, height: 1000 }],
  [1000, 0, 1, 2, null],
])('fits %d × %d to %d:%d', (width, height, aspectWidth, aspectHeight, expected) => {
  expect(fitAspectSize({ width, height }, aspectWidth, aspectHeight)).toEqual(expected);
});

it('creates cards for valid documents only', () => {
  const officeFileId = `office_${'a'.repeat(24)}`;
  expect(createOfficeFileNode({ officeFileId, kind: 'hwp', title: ' ' })?.data).toMatchObject({ title: 'Hangul' });
  expect(createOfficeFileNode({ officeFileId, kind: 'exe' })).toBeNull();
  // The space at the end makes the board id invalid. It isn't trimmed, unlike a title.
  expect(createSlideDocumentNode({ documentId: 'drawing_1', boardId: 'b1 ' })).toBeNull();
  expect(createSlideDocumentNode({ documentId: 'drawing_1', boardId: 'b1' })).toMatchObject({
    type: 'slideDocumentNode',
    position: { x: 200, y: 200 },
    data: { title: 'Slides', label: 'Slides' },
  });
});

it('creates nodes that can be stored, without the data of the canvas', async () => {
  const shape = createShapeNode({ id: 's', shape: 'ellipse', callbacks: { onChange: () => {} }, groupName: 'g' });
  expect(normalizeBoardNode(shape).data).toMatchObject({ shape: 'ellipse', strokeStyle: 'solid', groupName: 'g' });
  expect(normalizeBoardNode(shape).data).not.toHaveProperty('onChange');
  // The shape has its default place and size, so it ends at x = 360. With a gap of 50, the picture
  // needs x ≥ 410: the attempts at 200 and 400 fail, and 600 is free.
  const picture = createReferenceNode({
    dataUrl: 'data:x',
    existingNodes: [shape],
    position: { x: 200, y: 200 },
    loadNaturalSize: async () => ({ width: 600, height: 300 }),
  });
  expect(await picture).toMatchObject({ style: { width: 150, height: 75 }, position: { x: 600, y: 200 } });
  // A failed load must not reject the node. It becomes a square with the default side.
  const broken = createReferenceNode({ dataUrl: 'data:x', loadNaturalSize: () => Promise.reject(new Error('broken')) });
  expect((await broken).style).toEqual({ width: 150, height: 150 });
  const document = createImageDocNode({
    id: 'd',
    docId: 'doc',
    saveId: 'save',
    width: 4000,
    height: 2000,
    preview: { assetId: 'a', mimeType: 'image/png' },
    position: { x: 1.4, y: 1.6 },
  });
  expect(document).toMatchObject({ position: { x: 1, y: 2 }, style: { width: 360, height: 180 } });
});

it('offers table commands for a single unlocked table that is not being edited', () => {
  const table = createTableNode({ id: 't' });
  const grown = applyTableCommandToNode(table, { action: 'insert-row' });
  expect(grown?.data).toMatchObject({ table: { rows: 4 }, tableSelection: { row: 1 } });
  const locked = createTableNode({ id: 't', locked: true });
  expect(applyTableCommandToNode(locked, { action: 'insert-row' })).toBeNull();
  const newer = { ...table, data: { table: { schemaVersion: 2 } } };
  expect(applyTableCommandToNode(newer, { action: 'insert-row' })).toBeNull();
  expect(selectedTableNode([table, node('other')])).toMatchObject({ nodeId: 't', selection: { row: 0 } });
  const editing = createTableNode({ id: 't', tableSelection: { row: 0, column: 0, mode: 'editing' } });
  // The copy with the id `u` is selected like its original, so the last list has two selected
  // tables.
  for (const nodes of [[editing], [locked], [newer], [table, { ...table, id: 'u' }]]) {
    expect(selectedTableNode(nodes)).toBeNull();
  }
});

const text = (nodeValue: string): MarkupNode => ({ nodeType: 3, nodeName: '#text', nodeValue, childNodes: [] });
const tag = (nodeName: string, ...childNodes: MarkupNode[]): MarkupNode => ({
  nodeType: 1,
  nodeName,
  nodeValue: null,
  childNodes,
});

// The expected results show that script text is dropped, unsupported tags leave their content
// behind, and empty items and the whitespace between list items disappear.
it.each([
  [tag('P', text(' a < b '), tag('SCRIPT', text('alert()'))), 'a &lt; b<br>'],
  [tag('DIV', tag('SPAN', text('x')), tag('B', text('y')), tag('I')), 'x<b>y</b><br>'],
  [tag('UL', text('\n'), tag('LI', text('one')), text('\n'), tag('LI')), '<ul><li>one</li></ul>'],
  [tag('BODY', tag('BR'), tag('CENTER', text('z'))), '<br>z'],
])('sanitizes pasted markup %#', (markup, expected) => {
  expect(sanitizeRichTextNode(markup)).toBe(expected);
});
