// @vitest-environment jsdom
import { beforeAll, expect, test, vi } from 'vitest';
import type { BoardNode } from '../../../shared/board/model.ts';
import { clipToHtml, clipToText, nodeToHtml } from '../../board/clipboard/boardClip.ts';
import { setCurrentAccount } from '../../bridge/account.ts';
import { startTexts } from '../../locales/index.ts';
import { readCopiedFromBoard } from './copiedFromBoard.ts';

// Node.js does not have these functions yet.
beforeAll(() => {
  // Uint8Array.from turns the Buffer into a plain Uint8Array, which is what the real function
  // returns.
  Object.assign(Uint8Array, { fromBase64: (text: string) => Uint8Array.from(Buffer.from(text, 'base64')) });
  // The prototype is taken from an encoded array, so the method reaches the arrays that
  // TextEncoder returns even if they don't inherit from the global Uint8Array of the test
  // environment.
  Object.assign(Object.getPrototypeOf(new TextEncoder().encode()), {
    toBase64(this: Uint8Array) {
      return Buffer.from(this).toString('base64');
    },
  });
});

test('reads the images of a copied selection, and the texts without the names of images', async () => {
  // Reading depends on this account: it has to match the userId of the clip, otherwise the result
  // is null, as the last check of this test shows.
  setCurrentAccount({ userId: 'mina', sessionIncarnation: 1 });
  const position = { x: 0, y: 0 };
  const nodes: BoardNode[] = [
    { id: '1', type: 'mediaNode', position, data: { assetId: 'sofa', label: 'Sofa' } },
    { id: '2', type: 'textNode', position, data: { textHtml: 'Oak floor<br><br>600*1200' } },
    { id: '3', type: 'documentFileNode', position, data: { assetId: 'contract', label: 'Contract' } },
    { id: '4', type: 'mediaNode', position, data: { assetId: 'lamp', fileName: 'lamp.jpg' } },
    {
      id: '5',
      type: 'mediaNode',
      position,
      data: {
        assetId: 'model',
        thumbnailAssetId: 'still',
        mimeType: 'model/gltf-binary',
        label: '3D',
        fileName: 'Chair',
      },
    },
  ];
  const clip = { userId: 'mina', boardId: 'board', scope: null, edges: [], strokes: [] };
  // Each blob spells out its asset and board, so a later check can tell which asset was read and
  // that the board id came from the copied HTML.
  const assetsOf = (boardId: string) => ({
    readFile: async (assetId: string) => new Blob([`${assetId} of ${boardId}`], { type: 'image/png' }),
  });
  // The label of the PDF counts as text, but the labels and file names of the media nodes don't.
  // The two line breaks keep their empty line.
  expect(clipToText({ ...clip, nodes })).toBe('Oak floor\n\n600*1200\nContract');
  const copied = readCopiedFromBoard(clipToHtml({ ...clip, nodes }), assetsOf);
  expect(copied?.text).toBe('Oak floor\n\n600*1200\nContract');
  const table = {
    id: '6',
    type: 'tableNode',
    position,
    data: { table: { rows: 1, columns: 1, cells: [{ text: 'Oak' }] } },
  };
  // A table next to an image doesn't count as something else, unlike the node types in the next
  // test.
  const withTable = readCopiedFromBoard(clipToHtml({ ...clip, nodes: [table, ...nodes.slice(0, 1)] }), assetsOf);
  expect(withTable?.hasOthers).toBe(false);
  const images = await copied?.readImages();
  // The file name wins over the label, so the model is called "Chair" and not "3D". The type is
  // that of the loaded blob, not the mimeType of the node.
  expect(images?.map(({ name, type }) => [name, type])).toEqual([
    ['Sofa', 'image/png'],
    ['lamp.jpg', 'image/png'],
    ['Chair', 'image/png'],
  ]);
  // For the 3D model, the thumbnail "still" is read instead of the asset "model".
  expect(await images?.at(-1)?.text()).toBe('still of board');

  // The slice keeps the text and the PDF. Without any image, the list is empty and nothing is
  // rejected.
  const withoutImages = readCopiedFromBoard(clipToHtml({ ...clip, nodes: [table, ...nodes.slice(1, 3)] }));
  expect(await withoutImages?.readImages()).toEqual([]);
  // A single text node alone gives null, so the caller has nothing special to read here.
  expect(readCopiedFromBoard(clipToHtml({ ...clip, nodes: nodes.slice(1, 2) }))).toBeNull();
  expect(readCopiedFromBoard(clipToHtml({ ...clip, nodes, userId: 'jun' }))).toBeNull();
});

// In the last row only the edge makes the difference, because a lone text node would give null.
// Its two ends use the id that the test gives its node.
test.each([
  ['a PDF', 'documentFileNode', { assetId: 'plan' }, []],
  ['a page with a title', 'noteNode', { pageId: 'page_1', title: 'Notes', label: 'Notes' }, []],
  ['a drawing', 'drawNode', {}, []],
  ['a connector', 'textNode', { textHtml: 'Oak' }, [{ id: 'edge', source: 'node', target: 'node' }]],
])('finds out that documents can’t show %s', (_case, type, data, edges) => {
  setCurrentAccount({ userId: 'mina', sessionIncarnation: 1 });
  const nodes = [{ id: 'node', type, position: { x: 0, y: 0 }, data }];
  const clip = { userId: 'mina', boardId: 'board', scope: null, edges, strokes: [], nodes };
  expect(readCopiedFromBoard(clipToHtml(clip))).toMatchObject({ hasOthers: true });
});

test('copies texts from top to bottom, with the numbers of their lists', () => {
  const text = (id: string, y: number, textHtml: string): BoardNode => ({
    id,
    type: 'textNode',
    position: { x: 0, y },
    data: { textHtml },
  });
  const list = 'Order<ol><li>Demolition</li><li>Floor<ul><li>Oak</li></ul></li></ol>';
  // The lower text comes first in the array, so the expected order can only come from the y
  // positions 0 and 900.
  const nodes = [text('end', 900, 'Paint'), text('start', 0, list)];
  const clip = { userId: 'mina', boardId: 'board', scope: null, edges: [], strokes: [], nodes };
  expect(clipToText(clip)).toBe('Order\n1. Demolition\n2. Floor\n  - Oak\nPaint');
});

test('copies the content of frames after their titles', () => {
  // A height makes the node a frame. Without one, it is a text node that is 30 high.
  const node = (id: string, [x = 0, y = 0, width = 0, height = 0]: number[], parentId?: string): BoardNode => ({
    ...{ id, type: height ? 'frameNode' : 'textNode', position: { x, y }, style: { width, height: height || 30 } },
    ...{ data: { label: id }, ...(parentId && { parentId }) },
  });
  // Children stand before their frames on purpose. "Oak" has y 10 but follows "Option 2" with y
  // 140, because it belongs to "Materials" at y 200. "Beside" has y 20 but waits until all of
  // "Bedroom" is written.
  const nodes = [
    node('Beside', [1100, 20, 200]),
    node('Option 2', [20, 140, 200], 'Bedroom'),
    node('Option 1', [20, 100, 200], 'Bedroom'),
    node('Title', [400, 20, 200], 'Bedroom'),
    node('Oak', [10, 10, 100], 'Materials'),
    node('Materials', [20, 200, 300, 200], 'Bedroom'),
    node('Bedroom', [0, 0, 1000, 800]),
  ];
  expect(clipToText({ nodes }).split('\n')).toEqual(
    ['Bedroom', 'Title', 'Option 1', 'Option 2', 'Materials', 'Oak', 'Beside'], //
  );
});

test.each([
  ['an empty line', { textHtml: 'Oak<br><br>600*1200' }, '<p>Oak</p><p><br></p><p>600*1200</p>'],
  ['a page without a title', { title: 'Untitled', label: 'Untitled' }, '<p>제목 없음</p>'],
])('copies %s', async (_case, data, html) => {
  // The texts must be loaded before the node is converted, because the title "Untitled" is
  // replaced by the Korean wording.
  await startTexts({ value: () => 'ko', subscribe() {} }, ['canvas']);
  expect(nodeToHtml({ id: '1', type: 'textNode', position: { x: 0, y: 0 }, data })).toBe(html);
});

test('reads texts and images in the order in which they lie on the board', async () => {
  setCurrentAccount({ userId: 'mina', sessionIncarnation: 1 });
  vi.spyOn(console, 'warn').mockReturnValue();
  // The id repeats the y position, so the ids also give the expected order, and '5' is the image
  // that can't be read.
  const placed = (y: number, type: string, data: BoardNode['data']): BoardNode => {
    return { id: `${y}`, type, position: { x: 0, y }, data };
  };
  const nodes = [
    placed(4, 'mediaNode', { assetId: 'lamp', fileName: '"lamp".jpg' }),
    placed(5, 'mediaNode', { assetId: 'gone' }),
    placed(2, 'mediaNode', { assetId: 'sofa', fileName: 'sofa.jpg' }),
    placed(3, 'textNode', { textHtml: 'Lamp' }),
    placed(1, 'textNode', { textHtml: 'Sofa' }),
  ];
  const clip = { userId: 'mina', boardId: 'board', scope: null, edges: [], strokes: [], nodes };
  const readFile = async (assetId: string) => {
    if (assetId === 'gone') throw new Error('image missing');
    return new Blob([assetId]);
  };
  const copied = readCopiedFromBoard(clipToHtml(clip), () => ({ readFile }));
  // The callback supplies the address of each image. The missing one is left out and counted, and
  // the quotes in the file name are escaped for the alt attribute.
  expect(await copied?.readHtml(async (image) => `stored:${await image.text()}`)).toEqual({
    html:
      '<p>Sofa</p><img src="stored:sofa" alt="sofa.jpg">' +
      '<p>Lamp</p><img src="stored:lamp" alt="&quot;lamp&quot;.jpg">',
    failedCount: 1,
  });
  const withoutMissing = readCopiedFromBoard(
    clipToHtml({ ...clip, nodes: nodes.filter(({ id }) => id !== '5') }),
    () => ({ readFile }),
  );
  // Files follow the same order, y 2 before y 4, but their names keep the plain quotes.
  expect((await withoutMissing?.readImages())?.map(({ name }) => name)).toEqual(['sofa.jpg', '"lamp".jpg']);
});

test('reads the other images if one is not available', async () => {
  setCurrentAccount({ userId: 'mina', sessionIncarnation: 1 });
  const nodes = ['sofa', 'lamp'].map(
    (assetId): BoardNode => ({ id: assetId, type: 'mediaNode', position: { x: 0, y: 0 }, data: { assetId } }),
  );
  const html = clipToHtml({ userId: 'mina', boardId: 'board', scope: null, edges: [], strokes: [], nodes });
  // Reads the same HTML again, with only the listed assets available, and returns the contents of
  // the files.
  const read = async (available: string[]) => {
    const readFile = async (assetId: string) => {
      if (!available.includes(assetId)) throw new Error('image missing');
      return new Blob([assetId]);
    };
    const files = await readCopiedFromBoard(html, () => ({ readFile }))?.readImages();
    return Promise.all(files?.map((file) => file.text()) ?? []);
  };
  expect(await read(['lamp'])).toEqual(['lamp']);
  // If every image fails, the error is passed on. An empty list would look like a selection
  // without images.
  await expect(read([])).rejects.toThrow('image missing');
});
