import { afterEach, expect, test, vi } from 'vitest';
import { setCopiedObjects } from './clipboard.ts';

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
