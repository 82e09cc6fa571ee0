// @vitest-environment jsdom
import { expect, test, vi } from 'vitest';
import { filesOfDrop } from '../platform/arrivingFiles.ts';
import { addToast } from '../ui/index.ts';
import { openTestScreen } from '../ui/testScreen.ts';
import { readOnlinePicture } from './board/onlineItems.ts';
import { useDropsOnDocuments } from './useDropsOnDocuments.ts';

vi.mock('../ui/index.ts', () => ({ addToast: vi.fn() }));
vi.mock('../locales/index.ts', () => ({ i18n: { t: String, loadNamespaces: async () => {} } }));
vi.mock('./board/onlineItems.ts', () => ({ readOnlinePicture: vi.fn() }));
vi.mock('./draggedItems.ts', () => ({
  readDraggedItems: () => null,
  readDraggedOnlineItems: ({ online }: Transfer) => online,
}));
vi.mock('./readItemFile.ts', () => ({}));

class Transfer {
  online: string[] | null = null;
  files: File[] = [];
  items = { add: (file: File) => this.files.push(file) };
}
class FileDrop extends MouseEvent {
  readonly dataTransfer: Transfer;
  constructor(type: string, { dataTransfer = new Transfer(), ...init }: MouseEventInit & { dataTransfer?: Transfer }) {
    super(type, init);
    this.dataTransfer = dataTransfer;
  }
}
vi.stubGlobal('DataTransfer', Transfer);
vi.stubGlobal('DragEvent', FileDrop);

function Window() {
  useDropsOnDocuments();
  return <div data-slide-stage="first" />;
}

test('drops a material on the page that the slides show now, even if the user turns the page during the download', async () => {
  const download = Promise.withResolvers<File>();
  vi.mocked(readOnlinePicture).mockReturnValue(download.promise);
  const { screen, close } = await openTestScreen(<Window />);
  const stage = screen.querySelector('[data-slide-stage]') as HTMLElement;
  const inserted = vi.fn(async (event: Event) => (await filesOfDrop(event as DragEvent)).map(({ name }) => name));
  stage.addEventListener('drop', inserted);
  stage.setAttribute('aria-busy', 'true');
  const dataTransfer = Object.assign(new Transfer(), { online: ['oak'] });
  stage.dispatchEvent(new FileDrop('drop', { bubbles: true, cancelable: true, dataTransfer }));
  await Promise.resolve();
  expect(inserted, 'the page is still loading').not.toHaveBeenCalled();
  stage.setAttribute('aria-busy', 'false');
  await vi.waitFor(() => expect(inserted).toHaveBeenCalledOnce());
  download.resolve(new File(['x'], 'oak.png'));
  expect(await inserted.mock.results[0]?.value).toEqual(['oak.png']);
  expect(addToast).not.toHaveBeenCalled();
  close();
});
