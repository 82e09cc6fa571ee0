// @vitest-environment jsdom
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import type { BoardNode, PlainRecord } from '../../../shared/board/model.ts';
import { setCurrentAccount } from '../../bridge/account.ts';
import type { InvokeMain } from '../../bridge/index.ts';
import { registerDraftSenders } from '../../platform/drafts/draftSenders.ts';
import type { BoardCanvasCore } from '../canvas/canvas.ts';
import { hasOnlyCells, readCells, readSeveralCells, readSingleCell, readWholeTable } from '../nodes/table/readCells.ts';
import { collectNodeAssetReferences, snapshotAssetImportScope } from './assetImportScope.ts';
import { admitBackgroundClipboardRecovery } from './backgroundRecovery.ts';
import type { BoardClip } from './boardClip.ts';
import { copyCardDocuments } from './cardDocuments.ts';
import {
  clipboardDocumentOperationKey,
  copyAvailableFiles,
  copyNodeFiles,
  keepSharedFiles,
  verifyClipboardDocumentAdmissions,
} from './clipboardDocuments.ts';
import { textAndTables } from './copiedParts.ts';
import { writeCopiedPicture } from './copiedPicture.ts';
import { bringClip, clipWithNewIds, withoutRefusedDocuments } from './copies.ts';
import { orderNodesByEdges } from './insertedNodes.ts';
import { adoptLayerStack, layerStacksOf } from './layerStacks.ts';
import { convertVideoLayersToStills, prepareNodeForClipboard, rehomeNodeToBoard } from './prepareNodes.ts';
import { embeddedImages, readFullImages, readPastedImageUrl } from './readTransfer.ts';

vi.mock('../../platform/drafts/draftDatabase.ts', async (original) => ({
  ...(await original<typeof import('../../platform/drafts/draftDatabase.ts')>()),
  listDrafts: async () => ['page_slow', 'page_1'].map((id) => ['u', 'page', id]),
}));

// Node.js has no canvas to convert other notations.
vi.mock('../../ui/cssColor.ts', () => ({
  cssColorToHex(color: string) {
    const parts = /^rgb\((.+)\)$/.exec(color)?.[1]?.split(',') ?? [];
    return parts.length ? `#${parts.map((part) => Number(part).toString(16).padStart(2, '0')).join('')}` : color;
  },
}));

const node = (id: string, data: PlainRecord = {}, more: Partial<BoardNode> = {}): BoardNode => ({
  id,
  type: 'referenceNode',
  position: { x: 0, y: 0 },
  data,
  ...more,
});

afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

test('a large copied picture does not replace what the user copies after it', async () => {
  const written: string[] = [];
  const write = async ([formats]: Record<string, Promise<string>>[]) =>
    written.push(String(await formats?.['image/png']));
  const drawn = { getContext: () => ({ translate() {}, rotate() {}, drawImage() {} }), convertToBlob: () => 'png' };
  vi.stubGlobal('navigator', { clipboard: { write } });
  vi.stubGlobal('ClipboardItem', function clipboardItem(formats: object) {
    return formats;
  });
  vi.stubGlobal('OffscreenCanvas', function surface() {
    return drawn;
  });
  vi.stubGlobal('createImageBitmap', async () => ({ width: 10, height: 10 }));
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const canvas = { assets: { readFile: async () => new Blob() } } as unknown as BoardCanvasCore;
  const clip = { nodes: [node('photo_1', { assetId: 'a' })], strokes: [] } as unknown as BoardClip;

  const copied = writeCopiedPicture(canvas, clip, '<div></div>');
  document.dispatchEvent(new Event('copy', { bubbles: true }));
  await copied;
  expect(written).toEqual([]);
  await writeCopiedPicture(canvas, clip, '<div></div>');
  expect(written).toEqual(['png']);
});

test.each([
  ['doc 1!', 7, 'cbdoc_doc1_00070'],
  ['!!!', 0, 'cbdoc_op_0000000'],
  ['presentation-final', 12, 'cbdoc_presentation-final_0012'],
])('gives the document %j with the index %i the key %s', (base, index, key) => {
  expect(clipboardDocumentOperationKey(base, index)).toBe(key);
});

test('gives documents of one paste different keys, even with a very long base name', () => {
  const keys = [0, 1].map((index) => clipboardDocumentOperationKey('a'.repeat(300), index));
  expect(new Set(keys).size).toBe(2);
  expect(keys[0]).toHaveLength(128);
  expect(() => clipboardDocumentOperationKey('', 0)).toThrow('board_clipboard_document_operation_key_invalid');
});

test('accepts document receipts only in the requested order and for the copied objects', () => {
  const descriptors = ['a', 'b'].map((assetId) => ({ assetId, operationKey: `key_${assetId}` }));
  const receipts = descriptors.map((one) => ({ ...one, state: 'finalized', assetObjectId: `object_${one.assetId}` }));
  const result = { assets: receipts.map(({ assetId, assetObjectId }) => ({ assetId, assetObjectId })) };
  expect(() => verifyClipboardDocumentAdmissions(receipts, descriptors, result)).not.toThrow();
  for (const wrong of [
    receipts.toReversed(),
    receipts.slice(1),
    receipts.with(0, { ...receipts[0]!, state: 'open' }),
  ]) {
    expect(() => verifyClipboardDocumentAdmissions(wrong, descriptors, result)).toThrow(
      'board_clipboard_document_admission_unconfirmed',
    );
  }
});

test.each([
  ['a shared board', 'shared', [['theirs']], [['own', 'theirs']]],
  ['an own board', null, [], []],
])('copies images of other users only when needed: %s', async (_case, assetReadBoardId, pasted, cut) => {
  setCurrentAccount({ userId: 'u', sessionIncarnation: 1 });
  const copies: unknown[] = [];
  const invoke = vi.fn(async (_channel: string, request: { sourceAssetIds?: unknown; assetIds?: unknown }) => {
    const assetIds = request.sourceAssetIds ?? request.assetIds;
    if (assetIds) copies.push(assetIds);
    return { success: true, assets: [] };
  }) as unknown as InvokeMain;
  const nodes = ['own', 'theirs'].map((assetId) => node(assetId, { assetId }));
  const canShow = async (assetId: string) => assetId === 'own';
  const clip = { boardId: 'shared', scope: snapshotAssetImportScope({ assetReadBoardId }) };
  await copyNodeFiles(clip, { nodes, targetBoardId: 'mine', canShow }, invoke);
  expect(copies).toEqual(pasted);
  // A cut copies the files before the source board stops sharing them.
  await keepSharedFiles({ ...clip, nodes }, invoke);
  expect(copies.slice(pasted.length)).toEqual(cut);
});

test('pastes the other nodes if an image is missing on the source board', async () => {
  setCurrentAccount({ userId: 'u', sessionIncarnation: 1 });
  const gone = ['gone', 'gone source'];
  const invoke = (async (_channel: string, request: { assetId?: string; sourceAssetIds?: string[] }) => {
    if (request.assetId)
      return gone.includes(request.assetId) ? { ok: false, failureCode: 'broken_reference' } : { ok: true };
    if (request.sourceAssetIds?.some((id) => gone.includes(id))) throw new Error('board_asset_source_missing');
    return { success: true, assets: [] };
  }) as unknown as InvokeMain;
  const nodes = [
    node('1', { assetId: 'gone' }),
    node('2', { assetId: 'sofa', sourceAssetId: 'gone source' }),
    node('3', { textHtml: 'Oak' }),
  ];
  const copy = (copied: BoardNode[]) =>
    copyAvailableFiles({ boardId: 'teamboard_1', scope: null }, { nodes: copied, targetBoardId: 'mine' }, invoke);
  expect((await copy(nodes)).map(({ id }) => id)).toEqual(['2', '3']);
  await expect(copy(nodes.slice(0, 1))).rejects.toThrow('board_asset_source_missing');
});

test('pastes an image that is still being uploaded although another one is missing', async () => {
  setCurrentAccount({ userId: 'u', sessionIncarnation: 1 });
  const invoke = (async (_channel: string, { sourceAssetIds }: { sourceAssetIds?: string[] }) => {
    if (sourceAssetIds) throw new Error('board_asset_source_missing');
    return { ok: false, failureCode: 'broken_reference' };
  }) as unknown as InvokeMain;
  const nodes = ['gone', 'uploading'].map((assetId) => node(assetId, { assetId }));
  const clip = { boardId: 'shared', scope: { originScope: 'shared' } } as unknown as BoardClip;
  const canShow = async (assetId: string) => assetId === 'uploading';
  const copied = await copyAvailableFiles(clip, { nodes, targetBoardId: 'mine', canShow }, invoke);
  expect(copied.map(({ id }) => id)).toEqual(['uploading']);
});

test('gives a pasted card a copy of its document, and finds the copy again if the answer was lost', async () => {
  setCurrentAccount({ userId: 'u', sessionIncarnation: 1 });
  const keys: string[] = [];
  const invoke = vi.fn(async (_channel: string, { key }: { key: string }) => {
    keys.push(key);
    if (keys.length === 1) throw new Error('fetch failed');
    return { success: true, newIds: { page_1: 'page_copy' } };
  }) as unknown as InvokeMain;
  const card = (id: string, pageId: string) => node(id, { pageId, boardId: 'b' }, { type: 'noteNode' });
  const clip = { boardId: 'a', nodes: [card('n', 'page_1'), card('m', 'page_deleted'), node('text')] };
  await expect(copyCardDocuments(clip, 'b', invoke)).rejects.toThrow('fetch failed');
  const pasted = (await copyCardDocuments(clip, 'b', invoke)).map((one) => rehomeNodeToBoard(one, 'b').data);
  expect(pasted).toEqual([
    { pageId: 'page_copy', boardId: 'b' },
    // The card has to find out whether its page was deleted or is in a project that the account can't open.
    { pageId: 'page_deleted', boardId: 'b', historyBoardId: 'a' },
    { boardId: 'b' },
  ]);
  await copyCardDocuments(clip, 'b', invoke);
  expect([keys[1] === keys[0], keys[2] === keys[0]]).toEqual([true, false]);
  expect(await copyCardDocuments(clip, 'a', invoke)).toEqual(clip.nodes);
});

test('copies no page if something else could not be copied, because the next paste would copy the page again', async () => {
  const channels: string[] = [];
  const invoke = async (channel: string) => channels.push(channel);
  vi.stubGlobal('tarvexbrdBridge', { flags: {}, on: () => () => {}, invoke });
  onTestFinished(() => void vi.unstubAllGlobals());
  setCurrentAccount({ userId: 'u', sessionIncarnation: 1 });
  const clip = { userId: 'u', boardId: 'a', nodes: [node('n', { pageId: 'page_1' }, { type: 'noteNode' })] };
  const copyDocuments = () => Promise.reject(new Error('fetch failed'));
  const features = { list: [{ id: 'images', copyDocuments }] } as never;
  const target = { targetBoardId: 'b', features, isCut: false };
  await expect(bringClip({ ...clip, scope: null, edges: [], strokes: [] }, target)).rejects.toThrow('fetch failed');
  expect(channels).toEqual([]);
});

test('copies the other items if a team board refuses a CAD drawing', async () => {
  const invoke = vi.fn();
  vi.stubGlobal('tarvexbrdBridge', { flags: {}, on: () => () => {}, invoke });
  setCurrentAccount({ userId: 'u', sessionIncarnation: 1 });
  const drawing = node('n', { assetId: 'a', kind: 'dwg', fileName: 'plan.dwg' }, { type: 'documentFileNode' });
  const clip = { userId: 'u', boardId: 'a', nodes: [drawing], scope: null, edges: [], strokes: [] };
  const target = { targetBoardId: 'teamboard_1', features: { list: [] } as never, isCut: false };
  await expect(bringClip(clip, target)).rejects.toMatchObject({ code: 'team_document_import_type_invalid' });
  expect(invoke).not.toHaveBeenCalled();
  const mixed = { ...clip, nodes: [drawing, node('picture')] };
  const idsFor = (boardId: string) => withoutRefusedDocuments(mixed, boardId).nodes.map(({ id }) => id);
  expect([idsFor('teamboard_1'), idsFor('mine')]).toEqual([['picture'], ['n', 'picture']]);
});

test.each([
  ['copies the card after its draft was sent', true],
  ['refuses to copy the card if its draft could not be sent', false],
])('%s, without waiting for the drafts of other documents', async (_case, isSent) => {
  setCurrentAccount({ userId: 'u', sessionIncarnation: 1 });
  const sendDraft = (id: string) => (id === 'page_1' ? Promise.resolve(isSent) : new Promise<boolean>(() => {}));
  const read = async () => null;
  registerDraftSenders({
    page: async () => ({ sendDraft, hasDraftConflict: () => false, readProjectId: read, readDraft: read }),
  });
  onTestFinished(() => registerDraftSenders({}));
  const invoke = (async () => ({ success: true, newIds: { page_1: 'page_copy' } })) as unknown as InvokeMain;
  const clip = { boardId: 'a', nodes: [node('n', { pageId: 'page_1' }, { type: 'noteNode' })] };
  const copied = copyCardDocuments(clip, 'b', invoke);
  if (isSent) expect(await copied).toMatchObject([{ data: { pageId: 'page_copy' } }]);
  else await expect(copied).rejects.toThrow('item_copy_unsent');
});

test('copies a page only when its photos are uploaded', async () => {
  setCurrentAccount({ userId: 'u', sessionIncarnation: 1 });
  const upload = Promise.withResolvers<void>();
  registerDraftSenders({ page: vi.fn() }, () => upload.promise);
  onTestFinished(() => registerDraftSenders({}, async () => {}));
  const invoke = vi.fn(async () => ({ success: true, newIds: {} }));
  const clip = { boardId: 'a', nodes: [node('n', { pageId: 'page_1' }, { type: 'noteNode' })] };
  const copied = copyCardDocuments(clip, 'b', invoke as unknown as InvokeMain);
  await new Promise((resolve) => setTimeout(resolve));
  expect(invoke).not.toHaveBeenCalled();
  upload.resolve();
  await copied;
  expect(invoke).toHaveBeenCalledOnce();
});

test('stops waiting for photos that are never added to a copied document', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  setCurrentAccount({ userId: 'u', sessionIncarnation: 1 });
  registerDraftSenders({ page: vi.fn() }, () => new Promise(() => {}));
  onTestFinished(() => registerDraftSenders({}, async () => {}));
  const clip = { boardId: 'a', nodes: [node('n', { documentId: 'slides' }, { type: 'slideDocumentNode' })] };
  const copied = expect(copyCardDocuments(clip, 'b', vi.fn())).rejects.toThrow('item_copy_uploading');
  await vi.advanceTimersByTimeAsync(60_000);
  await copied;
});

test.each([
  ['one picture of a page', '<p><img src="https://a.example/oak.png"></p>', '', 'https://a.example/oak.png'],
  [
    'two pictures',
    '<img src="https://a.example/1.png"><img src="https://a.example/2.png">',
    'https://a.example/1.png',
    null,
  ],
  ['a list of one address', '', '# copied\r\nhttps://a.example/oak.webp', 'https://a.example/oak.webp'],
  ['a page instead of a picture', '', 'https://a.example/oak.html', null],
  ['a file of this computer', '<img src="file:///etc/oak.png">', '', null],
])('reads %s from the clipboard as %s', (_case, html, list, url) => {
  const getData = (type: string) => (type === 'text/html' ? html : list);
  expect(readPastedImageUrl({ getData })).toEqual(url && { url });
});

test.each([
  ['Offer.pdf', 'Offer.png'],
  ['living room', 'living room.png'],
  ['Plan 2.1', 'Plan 2.1.png'],
  ['', 'image.png'],
])('a copied image described as "%s" becomes the file %s', (alt, name) => {
  // Node.js does not have this function yet.
  Object.assign(Uint8Array, { fromBase64: (text: string) => Uint8Array.from(Buffer.from(text, 'base64')) });
  const html = `<p>Oak</p><img alt="${alt}" src="data:image/png;base64,${'AAAA'.repeat(1_000)}">`;
  expect(embeddedImages(html).map((file) => file.name)).toEqual([name]);
});

test('pastes the stored photo of a page instead of its reduced copy, unless it cannot be read', async () => {
  Object.assign(Uint8Array, { fromBase64: (text: string) => Uint8Array.from(Buffer.from(text, 'base64')) });
  vi.spyOn(console, 'warn').mockReturnValue();
  const invoke = vi.fn(async (_channel: string, { assetId, sharedBoardId }: PlainRecord) =>
    assetId === 'plan' && sharedBoardId === 'team' ? { address: 'data:image/jpeg,full-size' } : {},
  );
  vi.stubGlobal('tarvexbrdBridge', { invoke, flags: {} });
  const image = (id: string) =>
    `<img alt="${id}" data-asset-id="${id}" data-project-id="team" src="data:image/png;base64,${'AAAA'.repeat(1_000)}">`;
  const read = await readFullImages(`${image('plan')}${image('gone')}`);
  expect(read.map(({ name, size }) => [name, size])).toEqual([
    ['plan.jpeg', 'full-size'.length],
    ['gone.png', 3_000],
  ]);
  const loading = '<ul><li>Floor</li><li><span data-asset-id="plan" data-project-id="team">plan.jpg</span></li></ul>';
  expect((await readFullImages(loading)).map(({ size }) => size)).toEqual(['full-size'.length]);
  expect(textAndTables('<p>Floor</p><p><span data-asset-id="plan">plan.jpg</span></p>').textHtml).toBe('Floor');
});

test.each([
  ['another board', 'other', false],
  ['the same board', 'board', true],
])('copies on %s keep sharing one layer stack', (_case, boardId, isKept) => {
  const layerStack = { stackId: 'stack_1', revision: 1 };
  const clip = {
    boardId,
    scope: null,
    nodes: [node('a', { layerStack }), node('b', { layerStack })],
    edges: [],
    strokes: [],
  };
  const stacks = clipWithNewIds(clip, 'board').nodes.map(({ data }) => (data.layerStack as PlainRecord).stackId);
  expect(stacks[0]).toBe(stacks[1]);
  expect(stacks[0] === 'stack_1').toBe(isKept);
});

test.each([
  ['text', 200, true],
  ['text', 201, false],
  ['text', 200_000, false],
  ['html', 200, true],
  ['html', 201, false],
])('reads a table as %s with %d rows, and reports missing ones', (format, rows, isWhole) => {
  const row = format === 'html' ? '<tr><td>oak</td><td>2</td></tr>' : 'oak\t2\n';
  const content = format === 'html' ? `<table>${row.repeat(rows)}</table>` : row.repeat(rows);
  const pasted = readWholeTable({
    getData: (type) => (type === `text/${format === 'html' ? 'html' : 'plain'}` ? content : ''),
  });
  expect(pasted).toMatchObject({ isWhole, table: { rows: 200, columns: 2 } });
});

test('reads the items of a copied estimate without its title and notes', () => {
  const items = '<table><tr><td data-column="d">Oak</td><td>12</td></tr></table>';
  const html = `<div class="page-estimate"><h2>Estimate</h2>${items}<p>Notes</p></div>`;
  const copied = (content: string) => ({ getData: (type: string) => (type === 'text/html' ? content : '') });
  expect(readWholeTable(copied(html))?.table.cells).toMatchObject([{ text: 'Oak' }, { text: '12' }]);
  expect(readWholeTable(copied(`<p>Offer</p>${html}`))).toBeNull();
});

test('finds the tables between the texts of Google Docs', () => {
  const table = '<table><tr><td>Oak</td><td>12</td></tr></table>';
  const html = `<b style="font-weight:normal"><p>Floor</p><div>${table}</div><p>End</p></b>`;
  expect(textAndTables(html)).toMatchObject({ textHtml: 'Floor<br>End', tables: [{ isWhole: true }] });
});

test('leaves out the empty rows and columns of a whole sheet', () => {
  const empty = '<tr><td></td><td></td><td></td></tr>';
  const html = `<table><tr><td>oak</td><td>2</td><td></td></tr>${empty.repeat(999)}</table>`;
  const pasted = readWholeTable({ getData: (type) => (type === 'text/html' ? html : '') });
  expect(pasted).toMatchObject({ isWhole: true, table: { rows: 1, columns: 2 } });
});

test.each([
  ['cells of a spreadsheet', '<table><tr><td>Oak</td><td>12</td></tr></table>', 'Oak\t12', true],
  ['cells of a text editor', '', 'Oak\t12', true],
  ['one cell', '<table><tr><td>Oak</td></tr></table>', 'Oak', false],
  ['two lines of text', '', 'Oak\n12', false],
])('a paste of %s into an open cell fills several cells: %s %s %s', (_case, html, text, isSeveral) => {
  const cells = readSeveralCells({ getData: (type) => (type === 'text/html' ? html : text) });
  expect(cells !== null).toBe(isSeveral);
});

test('pastes a single cell of Excel without its line break and quotes', () => {
  const html = '<table><tr><td>Oak<br>oiled</td></tr></table>';
  expect(readSingleCell({ getData: (type) => (type === 'text/html' ? html : '"Oak\noiled"\n') })).toBe('Oak\noiled');
});

test('keeps the paragraphs of table cells apart', () => {
  const html = '<table><tr><td>\n<p>1200</p><p>600</p></td><td><div><p>Oak</p></div><br>oiled</td></tr></table>';
  const cells = readCells({ getData: () => html })?.cells.flat();
  expect(cells).toEqual([{ text: '1200\n600' }, { text: 'Oak\noiled' }]);
});

test.each([
  ['<table><tr><td>18 mm</td></tr></table>', true],
  ['<table><tr><td><img src="https://a.test/sofa.png">Sofa</td></tr></table>', false],
  ['<img src="https://a.test/sofa.png">', false],
  ['<p>Sofa</p><table><tr><td>18 mm</td></tr></table>', false],
])('pastes the text instead of its image from %s: %s', (html, isText) => {
  expect(hasOnlyCells({ getData: () => html })).toBe(isText);
});

test('copies the content of a node unchanged', () => {
  const original = node('n', { assetId: 'a', label: 'Oak' }, { type: 'mediaNode' });
  const clip = { boardId: 'board', scope: null, nodes: [prepareNodeForClipboard(original)], edges: [], strokes: [] };
  expect(clipWithNewIds(clip, 'board').nodes).toEqual([{ ...original, id: expect.not.stringMatching(/^n$/) }]);
});

test('leaves comments on a placeholder with its image, unless that is cut and pasted', () => {
  const image = node('n', { placeholderId: 'waiting' }, { type: 'mediaNode' });
  const clip = { boardId: 'board', scope: null, nodes: [image], edges: [], strokes: [] };
  const placeholders = [new Set<string>(), new Set(['n'])].map(
    (cutIds) => clipWithNewIds(clip, 'board', cutIds).nodes[0]?.data.placeholderId,
  );
  expect(placeholders).toEqual([undefined, 'waiting']);
});

test.each([
  ['keeps the job of a copied 3D model, which can be converted', 'other', { assetType: 'model3d' }, 'job_1'],
  ['removes the job of a model that is still being made', 'other', { assetType: 'model3d', isGhost: true }, undefined],
  ['removes the job of an image', 'other', {}, undefined],
  ['removes the job of a 3D model that is copied to a team', 'teamboard_1', { assetType: 'model3d' }, undefined],
])('%s', (_case, target, data, modelJobId) => {
  const copyOf = (copied: BoardNode, boardId: string) =>
    clipWithNewIds({ boardId, scope: null, nodes: [copied], edges: [], strokes: [] }, target).nodes[0]!;
  const copy = copyOf(node('n', { ...data, jobId: 'job_1' }), 'board');
  for (const { data } of [copy, copyOf(copy, target)]) {
    expect([data.jobId, data.modelJobId]).toEqual([undefined, modelJobId]);
  }
});

test('keeps the ids of a node that was cut from the same project, so that its comments and unsaved changes stay with it', () => {
  setCurrentAccount({ userId: 'mina', sessionIncarnation: 1 });
  const nodes = ['cut', 'copied'].map((id) => node(id, { imageDocRef: { docId: `${id}-image`, saveId: 's' } }));
  const idsOn = (target: string) =>
    clipWithNewIds(
      { boardId: 'board', scope: null, nodes, edges: [], strokes: [] },
      target,
      new Set(['cut']),
    ).nodes.map(({ id, data }) => [id, (data.imageDocRef as PlainRecord).docId]);
  const newIds = (id: string) => [expect.stringMatching(`^${id}_`), expect.not.stringMatching(id)];
  expect(idsOn('board')).toEqual([['cut', 'cut-image'], newIds('copied')]);
  expect(idsOn('other')).toEqual([newIds('cut'), newIds('copied')]);
});

test('links a copied document to its new node and board', () => {
  const document = node(
    'doc',
    { sourceFileNodeId: 'doc', sourceBoardId: 'other', assetId: 'x' },
    { type: 'documentFileNode' },
  );
  const [copy] = clipWithNewIds(
    { boardId: 'other', scope: null, nodes: [document], edges: [], strokes: [] },
    'board',
  ).nodes;
  expect(copy?.data).toMatchObject({ sourceFileNodeId: copy?.id, sourceBoardId: 'board' });
});

test('finds asset ids at every depth of node data', () => {
  const data = { assetId: ' a ', layers: [{ maskAssetId: 'b' }], assetIds: ['c', ''], label: 'd' };
  expect(collectNodeAssetReferences(data).map(({ path, sourceAssetId }) => [path.join('.'), sourceAssetId])).toEqual([
    ['assetId', 'a'],
    ['layers.0.maskAssetId', 'b'],
    ['assetIds.0', 'c'],
  ]);
});

test('sorts nodes along their edges, starting with nodes that have no incoming edge', () => {
  const nodes = ['c', 'b', 'a', 'loose'].map((id) => node(id));
  const edges = [
    { id: '2', source: 'b', target: 'c' },
    { id: '1', source: 'a', target: 'b' },
  ];
  expect(orderNodesByEdges(nodes, edges).map(({ id }) => id)).toEqual(['a', 'b', 'c', 'loose']);
});

test('keeps the newer layer stack, but accepts an older copy as the default', () => {
  const scope = { userId: 'mina', boardId: 'board' };
  const photo = 'a'.repeat(64);
  const size = { width: 800, height: 600 };
  const owned = { stackId: 'stack_one', ownerUserId: 'mina', isDefault: false, sourceAssetId: photo };
  const stack = { ...owned, revision: 2, base: size, frame: size, layers: [] };
  expect(adoptLayerStack(scope, stack)).toEqual(stack);
  expect(adoptLayerStack(scope, { ...stack, revision: 1, isDefault: true })).toEqual(stack);
  expect(layerStacksOf(scope).defaults.get(photo)).toBe('stack_one');
  expect(adoptLayerStack(scope, { ...stack, revision: 'x' })).toBeNull();
});

test('converts video layers to still images, also inside groups', () => {
  const video = { video: { assetId: 'v' }, origin: { resultAssetId: 'v', jobId: 'j' } };
  const document = { layers: [{ type: 'group', children: [video] }, { video: { assetId: 'other' } }] };
  expect(convertVideoLayersToStills(document, new Set(['v']))).toEqual({
    stills: 1,
    doc: {
      layers: [
        { type: 'group', children: [{ origin: { jobId: 'j' }, fromVideo: true }] },
        { video: { assetId: 'other' } },
      ],
    },
  });
});

test('resumes an interrupted paste and only logs a failure', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const place = { accountScope: { userId: 'mina', generation: 1 }, boardId: 'board' };
  const resume = vi.fn().mockRejectedValue(Object.assign(new Error('gone'), { code: 'asset_gone' }));
  expect(admitBackgroundClipboardRecovery({ admits: () => false }, { ...place, resume })).toBe(false);
  expect(admitBackgroundClipboardRecovery({ admits: () => true }, { ...place, resume })).toBe(true);
  await vi.waitFor(() => expect(warn).toHaveBeenCalledWith('[board-clipboard] background recovery failed asset_gone'), {
    timeout: 60_000,
  });
  expect(resume).toHaveBeenCalledTimes(1);
});
