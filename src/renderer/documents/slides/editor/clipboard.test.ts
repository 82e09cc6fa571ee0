import { afterEach, expect, test, vi } from 'vitest';
import { createTable, EMPTY_CELL, normalizeTable } from '../../../../shared/board/table/tableModel.ts';
import { copiedObjects, setCopiedObjects } from './clipboard.ts';

afterEach(() => vi.unstubAllGlobals());

test.each([
  ['adds the image to the copied objects', undefined],
  ['keeps what the user has copied while the image was being converted', { 'text/plain': 'other' }],
])('%s', async (_case, copiedSince) => {
  let clipboard: Record<string, unknown> = {};
  const item = { types: ['text/html'], getType: async () => ({ text: async () => clipboard['text/html'] ?? '' }) };
  const write = vi.fn(async ([next]: Record<string, unknown>[]) => {
    clipboard = next ?? {};
  });
  const read = vi.fn(async () => [item]);
  vi.stubGlobal('navigator', { clipboard: { write, read } });
  vi.stubGlobal('ClipboardItem', Object);
  vi.stubGlobal(
    'DataTransfer',
    class extends Map<string, string> {
      setData = this.set;
      getData = this.get;
    },
  );
  const image = Promise.withResolvers<Blob>();
  setCopiedObjects({ documentSpace: { kind: 'personal' }, documentId: 'drawing_1', objects: [{}] }, image.promise);
  await vi.waitFor(() => expect(clipboard).toHaveProperty('text/html'));
  const expected = copiedSince ?? { ...clipboard, 'image/png': expect.any(Blob) };
  clipboard = copiedSince ?? clipboard;
  image.resolve(new Blob());
  await vi.waitFor(() => expect(read).toHaveBeenCalled());
  await new Promise((resolve) => setTimeout(resolve));
  expect(clipboard).toEqual(expected);
});

test('pastes objects in another window of the same account', async () => {
  const written: Record<string, string>[] = [];
  vi.stubGlobal('ClipboardItem', Object);
  vi.stubGlobal('navigator', { clipboard: { write: async ([item]: never[]) => void (item && written.push(item)) } });
  const objects = [{ type: 'i-text', text: '“거실” <b>' }];
  setCopiedObjects({ documentSpace: { kind: 'personal' }, documentId: 'drawing_1', objects });
  const html = `<meta charset="utf-8">${written[0]?.['text/html']}`;
  vi.resetModules();
  const otherWindow = await import('./clipboard.ts');
  const pasted = otherWindow.copiedObjects(html);
  expect(pasted).toEqual(copiedObjects(html));
  if (pasted) otherWindow.moveCopied(pasted, { ...pasted, documentId: 'drawing_2' });
  expect(otherWindow.copiedObjects('<p>copied later</p>')).toBeNull();
  const { setCurrentAccount } = await import('../../../bridge/account.ts');
  setCurrentAccount({ userId: 'another', signedIn: true, sessionIncarnation: 1 });
  expect(otherWindow.copiedObjects(html)).toBeNull();
});

test('copies a table with its cells, for sheets and other programs', () => {
  const written: Record<string, string>[] = [];
  vi.stubGlobal('ClipboardItem', Object);
  vi.stubGlobal('navigator', { clipboard: { write: async ([item]: never[]) => void (item && written.push(item)) } });
  const cells = ['Oak', '12,500'].map((text) => ({ ...EMPTY_CELL, text }));
  const sornTable = normalizeTable({ rows: 1, columns: 2, cells });
  const place = { documentSpace: { kind: 'personal' }, documentId: 'drawing_1' } as const;
  setCopiedObjects({ ...place, objects: [{ sornTable }] });
  expect(written[0]?.['text/plain']).toBe('Oak\t12,500');
  expect(written[0]?.['text/html']).toMatch(/<td[^>]*>12,500<\/td>/);

  setCopiedObjects({ ...place, objects: [{ sornTable }, { text: 'Oak\nAsh' }] });
  expect(written.pop()?.['text/html']).toMatch(/12,500<\/td>.*<p>Oak<br>Ash<\/p>/);
  setCopiedObjects({ ...place, objects: [{ sornTable }, { sornTable: createTable(1, 1) }] });
  expect(written.pop()?.['text/html'], 'with an empty table').toMatch(/12,500<\/td>.*<td/);
  setCopiedObjects({ ...place, objects: [{ sornTable: createTable(1, 1) }, { type: 'rect' }, { text: 'Oak' }] });
  expect(written.pop()).toMatchObject({ 'text/plain': 'Oak', 'text/html': expect.stringContaining('>Oak<') });
  // Boards paste the image of these objects, and would only paste the cells if there were any.
  setCopiedObjects({ ...place, objects: [{ sornTable }, { type: 'image' }] });
  expect(written.pop()?.['text/html']).not.toContain('<td');

  // The cells of a table from a newer release can't be read, but slides can still paste it.
  const newer = [{ sornTable: { schemaVersion: 2 } }];
  setCopiedObjects({ ...place, objects: newer });
  expect(copiedObjects(written[1]?.['text/html'] ?? '')?.objects).toEqual(newer);
});

test.each([
  ['the rows of a legend', 'legend', ['치수 목록', '거실 12.00 m²', '의자 2개'], '치수 목록\n거실 12.00 m²\n의자 2개'],
  ['the result of a measure', 'count', ['1', '2', '의자 2개'], '의자 2개'],
])('copies %s as text for sheets, and as an image for pages', (_case, kind, labels, text) => {
  const written: Record<string, string>[] = [];
  vi.stubGlobal('ClipboardItem', Object);
  vi.stubGlobal('navigator', { clipboard: { write: async ([item]: never[]) => void (item && written.push(item)) } });
  const parts = [{ type: 'Rect' }, ...labels.map((label) => ({ type: 'Text', text: label }))];
  const objects = [{ type: 'Group', sornMeasure: { kind }, objects: parts }];
  setCopiedObjects({ documentSpace: { kind: 'personal' }, documentId: 'drawing_1', objects });
  expect(written[0]).toMatchObject({ 'text/plain': text, 'text/html': expect.stringContaining('data-slide-photos') });
});
