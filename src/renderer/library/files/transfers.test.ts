// @vitest-environment jsdom
import { expect, test, vi } from 'vitest';
import type { FileLibraryCalls, UploadAnswer } from '../../../shared/channels/fileLibrary.ts';
import type { Toast } from '../../ui/index.ts';
import { dropUploads } from './transfers.ts';

const notices: Toast[] = [];
vi.mock('../../ui/index.ts', () => ({ addToast: (toast: Toast) => notices.push(toast) }));
vi.mock('../../bridge/index.ts', async (original) => ({
  ...(await original<object>()),
  pathForFile: ({ name }: File) => `/house/${name}`,
}));
vi.mock('../../locales/index.ts', () => ({
  textOf: (key: string, { count, names }: Record<string, unknown>) => [key, count, names].filter(Boolean).join(' '),
}));
vi.mock('./libraryCalls.ts', () => ({
  libraryScope: async () => ({}),
  notifyOnFailure: (work: Promise<unknown>) => work,
  async callFileLibrary(
    _channel: string,
    { paths }: FileLibraryCalls['file-library:drop-upload']['argument'],
  ): Promise<UploadAnswer> {
    return { ids: [], images: paths.length, leftOut: paths.map((path) => path.replace('/house/', '')) };
  },
}));

test('names the files that were not uploaded until the user closes the notice', async () => {
  const names = [...Array.from({ length: 24 }, (_, index) => `${index + 1}.jpg`), 'Thumbs.db', '~$offer.xlsx'];
  await dropUploads(
    { boardId: 'board', boardName: 'House', categoryId: null },
    names.map((name) => new File([], name)),
  );
  expect(notices).toMatchObject([
    {
      title: 'fileLibrary:notUploaded 24',
      message: 'fileLibrary:andMore 19 1.jpg, 2.jpg, 3.jpg, 4.jpg, 5.jpg\nfileLibrary:elsewhere.images 24',
      duration: 0,
    },
  ]);
});
