import { expect, test, vi } from 'vitest';
import { addToast } from '../../ui/index.ts';
import { reportRefusedFiles } from './refusedFiles.ts';

vi.mock('../../ui/index.ts', () => ({ addToast: vi.fn() }));
vi.mock('../../locales/index.ts', () => ({
  textOf: (key: string, values = {}) => [key.split('.').at(-1), ...Object.values(values)].join(' '),
}));

test('tells how to save the files that a board does not take', () => {
  const names = ['계약서.doc', '메모.rtf', '도면.dxf', 'photo.heic', 'backup.zip', 'a.doc', 'b.doc'];
  reportRefusedFiles([...names.map((name) => new File([], name)), new Blob([], { type: 'image/png' })]);
  const toasts = vi.mocked(addToast).mock.calls.map(([toast]) => toast);
  const shown = toasts.map(({ title, message }) => [title, message]);
  expect(shown).toEqual([
    ['andMore 계약서.doc, 메모.rtf, a.doc 1', 'refusedFormat DOCX'],
    ['도면.dxf', 'refusedFormat DWG'],
    ['photo.heic', 'refusedImage'],
    ['backup.zip', 'refusedFile'],
  ]);
  // While the other files are being added, the user may not be looking.
  expect(toasts.every(({ duration }) => duration === 0)).toBe(true);
});
