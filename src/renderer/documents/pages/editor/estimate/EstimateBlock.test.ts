// @vitest-environment jsdom
import { BlockNoteEditor } from '@blocknote/core';
import { BlockNoteViewRaw } from '@blocknote/react';
import { MantineProvider } from '@mantine/core';
import { createElement } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import {
  createEstimateData,
  type EstimateItem,
  normalizeEstimateData,
  PAGE_ESTIMATE_TYPE,
  serializeEstimateData,
} from '../../../../../shared/pages/pageEstimateContract.ts';
import { recordOf } from '../../../../../shared/records/looseValues.ts';
import { embeddedImages } from '../../../../board/clipboard/readTransfer.ts';
import { addToast } from '../../../../ui/index.ts';
import { pages } from '../../state/index.ts';
import { pageSchema } from '../pageSchema.tsx';
import { keepFocus } from '../typing/keepFocus.ts';
import { pasteBelowText } from '../typing/pastedBlocks.ts';
import { readCopied, readCopiedItems } from './pastedTable/copiedCells.ts';

vi.mock('../../../../bridge/index.ts', async (original) => ({
  ...(await original<object>()),
  invokeMain: async () => ({ success: true, profile: { name: 'Oak Design' } }),
}));

vi.mock('../../../../ui/index.ts', async (original) => ({ ...(await original<object>()), addToast: vi.fn() }));

vi.stubGlobal(
  'ResizeObserver',
  class {
    observe() {}
    unobserve() {}
    disconnect() {}
  },
);
// Node.js does not have this function yet.
Object.assign(Uint8Array, { fromBase64: (text: string) => Uint8Array.from(Buffer.from(text, 'base64')) });
vi.stubGlobal(
  'ClipboardEvent',
  class extends Event {
    clipboardData: unknown;
    constructor(type: string, init: ClipboardEventInit = {}) {
      super(type, init);
      this.clipboardData = init.clipboardData;
    }
  },
);
vi.stubGlobal('matchMedia', () => ({ matches: false, addEventListener() {}, removeEventListener() {} }));

const BOARD_IMAGES = {
  userId: null,
  boardId: 'board',
  nodes: ['sofa', 'lamp'].map((id) => ({ id, type: 'mediaNode', position: { x: 0, y: 0 }, data: { assetId: id } })),
  edges: [],
  strokes: [],
};
const POINTS = [0, 40].map((x) => ({ x, y: x }));
const STROKE = { id: 'arrow', points: POINTS, color: '#ff0000', size: 2, tool: 'pen', opacity: 1 };
const BOARD_SKETCH = { ...BOARD_IMAGES, nodes: [], strokes: [STROKE] };
const LAMP: EstimateItem = { d: 'Lamp', q: '', u: '', p: '5000' };

/** Stands for the function that inserts image files and the images of boards. */
const insertImages = vi.fn(() => true);

/** Call `root.unmount` at the end of the test. */
function showEstimate(...estimates: EstimateItem[][]) {
  const editor = BlockNoteEditor.create({
    schema: pageSchema,
    initialContent: estimates.map((items) => ({
      type: PAGE_ESTIMATE_TYPE,
      props: { data: serializeEstimateData({ ...createEstimateData(), items }) },
    })),
    extensions: [keepFocus(), pasteBelowText()],
    pasteHandler: ({ event, defaultPasteHandler }) =>
      event.clipboardData?.types.includes('blocknote/html') ? defaultPasteHandler() : insertImages(),
  });
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  root.render(createElement(MantineProvider, null, createElement(BlockNoteViewRaw, { editor: editor as never })));
  return { editor, root };
}

/** The HTML of a copied estimate with one lamp. */
function copyOf({ vat }: { vat: boolean }): string {
  const props = { data: serializeEstimateData({ ...createEstimateData(), items: [LAMP], vat }) };
  return BlockNoteEditor.create({ schema: pageSchema }).blocksToHTMLLossy([{ type: PAGE_ESTIMATE_TYPE, props }]);
}

/** Changes the first estimate like a colleague. */
function replaceItems(editor: ReturnType<typeof showEstimate>['editor'], items: readonly EstimateItem[]) {
  const data = serializeEstimateData({ ...createEstimateData(), items });
  editor.updateBlock(String(editor.document[0]?.id), { props: { data } });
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

test('pastes a copied estimate without its empty rows, but otherwise unchanged, whatever its items are called', () => {
  const named = [
    { d: '1. 가구 (합계)', q: '', u: '', p: '' },
    { d: '의자 (20% 할인)', q: '4', u: '개', p: '160000' },
    { d: '타일 절삭', q: '36.5', u: 'm', p: '6000' },
    { d: '', q: '', u: '', p: '' },
    { d: '합계금액 조정', q: '', u: '', p: '2400000' },
    { d: '네고', q: '1', u: '', p: '-50000', s: { p: { weight: 'bold', color: 'red' }, a: { size: 'lg' } } },
    { d: '부가세 포함 운반비', q: '', u: '식', p: '245000' },
  ];
  // One price is a tenth of another amount, as a tax would be.
  const taxLike = [
    { d: '의자', q: '3', u: '', p: '300000' },
    { d: '조명', q: '3', u: '', p: '90000' },
  ];
  for (const [design, items] of [
    ['green', named],
    ['form', named],
    ['green', taxLike],
  ] as const) {
    const editor = BlockNoteEditor.create({ schema: pageSchema });
    const props = { design, data: serializeEstimateData({ ...createEstimateData(), items }) };
    const html = editor.blocksToHTMLLossy([{ type: PAGE_ESTIMATE_TYPE, props }]);
    expect(readCopiedItems({ getData: () => html })).toEqual(items.filter(({ p, d }) => p || d));
  }
});

test('reads the prices if the whole window was copied, with the text fields of the estimate', async () => {
  const { root } = showEstimate([LAMP, { d: '', q: '', u: '', p: '' }]);
  const html = await vi.waitFor(() => {
    expect(document.querySelector('[data-column="p"] input')).not.toBeNull();
    return document.body.innerHTML;
  });
  expect(readCopied({ getData: () => html }, 'items.0.d')).toMatchObject({ items: [LAMP], hasVat: null });
  root.unmount();
});

test('warns if VAT is removed from copied prices that don’t include it', async () => {
  const { editor, root } = showEstimate([LAMP]);
  const props = { data: serializeEstimateData({ ...createEstimateData(), items: [LAMP], vat: false }) };
  editor.updateBlock(String(editor.document[0]?.id), { props });
  await vi.waitFor(() => expect(document.querySelector('[data-field="items.0.d"]')).not.toBeNull());
  const clipboardData = { getData: (type: string) => (type === 'text/html' ? copyOf({ vat: true }) : ''), files: [] };
  const event = Object.assign(new Event('paste', { bubbles: true, cancelable: true }), { clipboardData });
  document.querySelector('[data-field="items.0.d"]')?.dispatchEvent(event);
  for (const [answer, isWrong] of [
    ['none', false],
    ['remove', true],
  ] as const) {
    await vi.waitFor(() => expect(document.querySelector(`[type="radio"][value="${answer}"]`)).not.toBeNull());
    document.querySelector<HTMLElement>(`[type="radio"][value="${answer}"]`)?.click();
    await vi.waitFor(() =>
      expect(document.querySelector('footer')?.textContent.includes('paste.vat.contradicts')).toBe(isWrong),
    );
  }
  root.unmount();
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

test('keeps the cursor in the estimate if undo removes its row', async () => {
  const { root } = showEstimate([LAMP]);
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
  await vi.waitFor(() => expect(cursor()).toBe('items.0.d'));
  press({ code: 'KeyY', ctrlKey: true });
  await vi.waitFor(() => expect(document.querySelector('[data-field="items.1.d"]')).not.toBeNull());
  root.unmount();
});

test('says below a discount that it is added to the total, and subtracts it, but not in copies', async () => {
  const { editor, root } = showEstimate([
    { d: 'Sofa', q: '', u: '', p: '2000000' },
    { d: '특별 할인', q: '', u: '', p: '400000' },
  ]);
  expect(editor.blocksToHTMLLossy()).not.toContain('data-hint');
  const hint = () => document.querySelector('tr:nth-child(2) + tr > [data-hint]');
  await vi.waitFor(() => expect(hint()).not.toBeNull());
  hint()?.querySelector('button')?.click();
  await vi.waitFor(() => expect(hint()).toBeNull());
  expect(normalizeEstimateData(recordOf(editor.document[0]?.props).data).items[1]?.p).toBe('-400000');
  root.unmount();
});

test('keeps the cursor at its place in the item while a colleague adds and removes a row above', async () => {
  const { editor, root } = showEstimate([LAMP]);
  const place = () => {
    const { dataset, selectionStart } = document.activeElement as HTMLInputElement;
    return [dataset.field, selectionStart];
  };
  await vi.waitFor(() => {
    const field = document.querySelector<HTMLInputElement>('[data-field="items.0.p"]');
    field?.focus();
    field?.setSelectionRange(2, 2);
    expect(place()).toEqual(['items.0.p', 2]);
  });
  const table = { ...LAMP, d: 'Table' };
  for (const items of [[table, LAMP], [LAMP], [table, LAMP]]) {
    replaceItems(editor, items);
    await vi.waitFor(() => expect(place()).toEqual([`items.${items.indexOf(LAMP)}.p`, 2]));
  }
  root.unmount();
});

test('changes the right item with the row menu if a colleague adds and removes rows while it is open', async () => {
  const sofa = { ...LAMP, d: 'Sofa' };
  const table = { ...LAMP, d: 'Table' };
  const { editor, root } = showEstimate([LAMP, sofa]);
  const items = () => normalizeEstimateData(recordOf(editor.document[0]?.props).data).items;
  const click = (selector: string) =>
    vi.waitFor(() => {
      const button = document.querySelector<HTMLElement>(selector);
      expect(button, selector).not.toBeNull();
      button?.click();
    });
  const openMenu = async (row: number) => {
    await click(`tbody tr:nth-child(${row}) [aria-haspopup="menu"]`);
    await vi.waitFor(() => expect(document.querySelector('[role="menu"] [data-danger]')).not.toBeNull());
  };
  await click('tbody tr:nth-child(2) [data-column="a"] button');
  await openMenu(2);
  replaceItems(editor, [table, LAMP, sofa]);
  await vi.waitFor(() => expect(document.querySelector('[data-field="items.2.d"]')).not.toBeNull());
  await click('[role="menuitemradio"]');
  expect(items().map(({ s }) => s)).toEqual([undefined, undefined, { a: { weight: 'bold' } }]);
  await vi.waitFor(() => expect(document.querySelector('[role="menu"]')).toBeNull());
  await openMenu(2);
  replaceItems(editor, [LAMP, sofa]);
  await vi.waitFor(() => expect(document.querySelector('[data-field="items.2.d"]')).toBeNull());
  await click('[role="menu"] [data-danger]');
  expect(items().map(({ d }) => d)).toEqual(['Sofa']);
  await vi.waitFor(() => expect(document.querySelector('[role="menu"]')).toBeNull());
  await openMenu(1);
  replaceItems(editor, []);
  await vi.waitFor(() => expect(document.querySelector('[role="menu"]')).toBeNull());
  replaceItems(editor, [table]);
  await vi.waitFor(() => expect(document.querySelector('[data-field="items.0.d"]')).not.toBeNull());
  const reopened = vi.waitFor(() => expect(document.querySelector('[role="menu"]')).not.toBeNull(), { timeout: 200 });
  await expect(reopened, 'for another item').rejects.toThrow();
  root.unmount();
});

test.each(['table td:last-child button', 'article > dl dd'])(
  'leaves the field after a click on the amount "%s", so that Ctrl+A selects the estimate',
  async (amount) => {
    const { editor, root } = showEstimate([LAMP]);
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
    const key = new KeyboardEvent('keydown', { code: 'KeyA', ctrlKey: true, bubbles: true, cancelable: true });
    document.querySelector('.page-estimate')?.dispatchEvent(key);
    expect(editor.prosemirrorState.selection.content().content.firstChild?.type.name).toBe(PAGE_ESTIMATE_TYPE);
    root.unmount();
  },
);

test.each([
  ['typing', false],
  ['undo', true],
])(
  'keeps the estimate if the focus moves from its field to the page after %s, and Backspace follows',
  async (_case, isUndone) => {
    const { editor, root } = showEstimate([LAMP]);
    const field = await vi.waitFor(() => {
      const found = document.querySelector<HTMLElement>('[data-field="items.0.p"]');
      found?.focus();
      expect(document.activeElement).toBe(found);
      return found;
    });
    replaceItems(editor, [{ ...LAMP, p: '6000' }]);
    if (isUndone) editor.undo();
    field?.blur();
    editor.focus();
    expect(document.activeElement).toBe(editor.domElement);
    editor.prosemirrorView.dispatch(editor.prosemirrorState.tr.deleteSelection());
    expect(editor.document.map(({ type }) => type)).toContain(PAGE_ESTIMATE_TYPE);
    root.unmount();
  },
);

test.each(['h2', 'thead th', 'table td:last-child button', 'article > dl dd', 'input[type=radio]'])(
  'copies and pastes in the estimate whose "%s" was clicked, and cuts none',
  async (part) => {
    const { editor, root } = showEstimate([LAMP], [{ ...LAMP, d: 'Sofa' }]);
    const target = await vi.waitFor(() => {
      const found = document.querySelectorAll('.page-estimate')[1]?.querySelector<HTMLElement>(part);
      expect(found).toBeTruthy();
      return found;
    });
    const names = () =>
      editor.document.map(({ props }) => normalizeEstimateData(recordOf(props).data).items.map(({ d }) => d));
    const send = (type: string, text = '', files: File[] = [], formats: Record<string, string> = {}) => {
      const copied = new Map(Object.entries({ 'text/plain': text, ...formats }));
      const clipboardData = {
        types: Object.keys(formats),
        files,
        items: [],
        getData: (format: string) => copied.get(format) ?? '',
        setData: (format: string, value: string) => copied.set(format, value),
        clearData: () => copied.clear(),
      };
      const event = new Event(type, { bubbles: true, cancelable: true });
      document.activeElement?.dispatchEvent(Object.assign(event, { clipboardData }));
      return copied.get('text/plain');
    };
    getSelection()?.selectAllChildren(document.querySelector('h2') ?? document.body);
    target?.dispatchEvent(new MouseEvent('mousedown', { bubbles: true, cancelable: true }));
    target?.focus();
    target?.click();
    expect(getSelection()?.rangeCount, 'the browser would copy the selected text').toBe(0);
    expect(send('copy')).not.toContain('Lamp');
    send('cut');
    expect(names()).toEqual([['Lamp'], ['Sofa']]);
    send('paste', '5,000\n7,000');
    expect(names(), 'after pasting amounts').toEqual([['Lamp'], ['Sofa']]);
    send('paste', 'Oak\nAsh');
    expect(names()).toEqual([['Lamp'], ['Sofa', 'Oak', 'Ash', '']]);
    insertImages.mockClear();
    send('paste', '', [new File([], 'sofa.png', { type: 'image/png' })]);
    for (const clip of [BOARD_IMAGES, BOARD_SKETCH])
      send('paste', '', [], { 'text/html': `<div data-board-clip="${btoa(JSON.stringify(clip))}"></div>` });
    expect(insertImages).toHaveBeenCalledTimes(3);
    const block = (content: string) => `<div data-node-type="blockContainer">${content}</div>`;
    const endOfLine = block('<div data-content-type="paragraph"><p class="bn-inline-content"></p></div>');
    const image = block('<div data-content-type="image" data-name="sofa.png"></div>');
    const row = `<div data-node-type="imageRow">${image}</div>`;
    send('paste', 'sofa.png', [], { 'blocknote/html': endOfLine + row + endOfLine });
    const types = [PAGE_ESTIMATE_TYPE, PAGE_ESTIMATE_TYPE, 'imageRow', 'paragraph'];
    expect(editor.document.map(({ type }) => type)).toEqual(types);
    document.querySelector<HTMLElement>('[data-field="items.0.d"]')?.focus();
    send('paste', '', [new File([], 'sofa.png', { type: 'image/png' })]);
    expect(insertImages, 'after pasting into a field').toHaveBeenCalledTimes(4);
    root.unmount();
  },
);

test('pastes a copied table in one step, after the user has answered whether its prices include VAT', async () => {
  const { editor, root } = showEstimate([{ d: '', q: '', u: '', p: '' }]);
  const field = await vi.waitFor(() => {
    const found = document.querySelector<HTMLElement>('[data-field="items.0.d"]');
    expect(found).not.toBeNull();
    return found;
  });
  const items = () => normalizeEstimateData(recordOf(editor.document[0]?.props).data).items.map(({ d, p }) => d + p);
  const takeLease = vi.spyOn(pages.detail, 'edit');
  const dialog = () => document.querySelector('[role="dialog"]');
  const paste = (text: string) => {
    field?.focus();
    const clipboardData = { getData: () => text };
    field?.dispatchEvent(Object.assign(new Event('paste', { bubbles: true, cancelable: true }), { clipboardData }));
  };
  const table = 'Item\tAmount\nSofa\t2200000\nLamp\t1100000\nTotal (incl. VAT)\t3300000';
  const confirm = () => dialog()?.querySelector<HTMLElement>('footer [type="submit"]')?.click();
  paste('\n\n\n');
  expect(items(), 'empty cells').toEqual(['']);
  paste(table);
  await vi.waitFor(() => expect(dialog()?.textContent).toContain('₩3,300,000'));
  expect(takeLease, 'no colleague can start to edit while the user chooses').toHaveBeenCalledOnce();
  dialog()?.querySelector<HTMLElement>('footer button')?.click();
  await vi.waitFor(() => expect(dialog()).toBeNull());
  expect(items()).toEqual(['']);
  await vi.waitFor(() => expect(document.activeElement).toBe(field));
  paste(table);
  await vi.waitFor(() => expect(dialog()).not.toBeNull());
  confirm();
  await vi.waitFor(() => expect(document.activeElement?.getAttribute('type')).toBe('radio'));
  expect(items(), 'without an answer').toEqual(['']);
  takeLease.mockClear();
  dialog()?.querySelector<HTMLElement>('[type="radio"][value="remove"]')?.click();
  expect(takeLease, 'also if choosing takes long').toHaveBeenCalled();
  await vi.waitFor(() => expect(dialog()?.textContent).toContain('₩3,000,000'));
  // A colleague adds items above and below the row.
  replaceItems(editor, [
    { ...LAMP, d: 'Table' },
    { d: '', q: '', u: '', p: '' },
    { ...LAMP, d: 'Door' },
  ]);
  await vi.waitFor(() => expect(document.querySelector('[data-field="items.2.d"]')).not.toBeNull());
  confirm();
  await vi.waitFor(() => expect(items()).toEqual(['Table5000', 'Sofa2000000', 'Lamp1000000', '', 'Door5000']));
  // The next quote is pasted below this one.
  const cursor = () => (document.activeElement as HTMLElement).dataset.field;
  await vi.waitFor(() => expect(cursor()).toBe('items.3.d'));
  editor.undo();
  expect(items()).toEqual(['Table5000', '', 'Door5000']);
  root.unmount();
});

test.each([
  [
    'prices beside names',
    'p',
    '<table><tr><td>1,000</td></tr><tr><td>2,000</td></tr></table>',
    'beside.step',
    'moneyUnit',
    'vat',
  ],
  ['quantities beside names', 'q', '<table><tr><td>1</td></tr><tr><td>2</td></tr></table>', 'beside.step'],
  ['other names', 'd', '<table><tr><td>Oak</td></tr><tr><td>Ash</td></tr></table>', 'beside.step'],
  [
    'an estimate without the table below it',
    'd',
    `${copyOf({ vat: true })}<table><tr><td>Oak</td><td>9,000</td></tr></table>`,
    'besideEstimate',
    'sameItems',
  ],
  ['items from an estimate without VAT', 'd', copyOf({ vat: false }), 'sameItems', 'vat'],
  ['items from two estimates without VAT', 'd', copyOf({ vat: false }).repeat(2), 'sameItems', 'vat'],
  ['estimates with and without VAT', 'd', copyOf({ vat: true }) + copyOf({ vat: false }), 'sameItems', 'vat'],
  ['an item that the estimate already has', 'd', copyOf({ vat: true }), 'sameItems'],
])('asks before it pastes %s', async (_name, column, html, ...questions) => {
  const { editor, root } = showEstimate([LAMP]);
  await vi.waitFor(() => {
    const field = document.querySelector(`[data-field="items.0.${column}"]`);
    expect(field).not.toBeNull();
    const clipboardData = { getData: (type: string) => (type === 'text/html' ? html : ''), files: [] };
    field?.dispatchEvent(Object.assign(new Event('paste', { bubbles: true, cancelable: true }), { clipboardData }));
  });
  const text = () => document.querySelector('[role="dialog"]')?.textContent ?? '';
  await vi.waitFor(() => expect(text()).not.toBe(''));
  expect(
    ['beside.step', 'besideEstimate', 'sameItems', 'moneyUnit', 'vat'].filter((question) =>
      text().includes(`paste.${question}`),
    ),
  ).toEqual(questions);
  expect(normalizeEstimateData(recordOf(editor.document[0]?.props).data).items).toEqual([LAMP]);
  root.unmount();
});

test.each<[string, string, { inserted?: string; isSilent?: true }]>([
  ['lines', 'Oak\r\n\r\nwhite 12\r\n', { inserted: 'Oak white 12', isSilent: true }],
  ['a line with a price', 'Delivery ₩5,000', {}],
  ['lines with prices', 'Oak\n₩5,000', { inserted: 'Oak ₩5,000' }],
])('adds %s to a filled name as one text', async (_name, copied, { inserted, isSilent }) => {
  vi.mocked(addToast).mockClear();
  const insert = vi.fn<typeof document.execCommand>();
  Object.assign(document, { execCommand: insert });
  const { editor, root } = showEstimate([LAMP]);
  const field = await vi.waitFor(() => {
    const found = document.querySelector<HTMLElement>('[data-field="items.0.d"]');
    expect(found).not.toBeNull();
    return found;
  });
  const clipboardData = { getData: (type: string) => (type === 'text/html' ? '' : copied), files: [] };
  const event = Object.assign(new Event('paste', { bubbles: true, cancelable: true }), { clipboardData });
  field?.dispatchEvent(event);
  expect(normalizeEstimateData(recordOf(editor.document[0]?.props).data).items).toEqual([LAMP]);
  // Otherwise, the browser pastes the text itself.
  expect([event.defaultPrevented, insert.mock.calls.map(([, , text]) => text)]).toEqual([
    inserted !== undefined,
    inserted ? [inserted] : [],
  ]);
  expect(addToast).toHaveBeenCalledTimes(isSilent ? 0 : 1);
  root.unmount();
});
