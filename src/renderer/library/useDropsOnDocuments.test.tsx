// @vitest-environment jsdom
import { expect, test, vi } from 'vitest';
import { addToast } from '../ui/index.ts';
import { openTestScreen } from '../ui/testScreen.ts';
import { readOnlinePicture } from './board/onlineItems.ts';
import { useDropsOnDocuments } from './useDropsOnDocuments.ts';

vi.mock('../ui/index.ts', () => ({ addToast: vi.fn() }));
vi.mock('../locales/index.ts', () => ({ i18n: { t: String, loadNamespaces: async () => {} } }));
vi.mock('./board/onlineItems.ts', () => ({ readOnlinePicture: vi.fn() }));
vi.mock('./draggedItems.ts', () => ({
  readDraggedItems: () => null,
  readDraggedOnlineItems: ({ files }: DataTransfer) => (files.length ? null : ['oak']),
}));
vi.mock('./readItemFile.ts', () => ({}));

class Transfer {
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

test.each([
  ['inserts an online item', 'first', 1],
  ['does not insert an online item into the next page', 'second', 0],
])('%s', async (_case, pageAfterwards, count) => {
  const download = Promise.withResolvers<File>();
  vi.mocked(readOnlinePicture).mockReturnValue(download.promise);
  vi.mocked(addToast).mockClear();
  const { screen, close } = await openTestScreen(<Window />);
  const stage = screen.querySelector('[data-slide-stage]') as HTMLElement;
  const inserted = vi.fn();
  stage.addEventListener('drop', inserted);
  stage.dispatchEvent(new FileDrop('drop', { bubbles: true, cancelable: true }));
  // The page is turned while the item is being downloaded.
  await Promise.resolve();
  stage.setAttribute('aria-busy', 'true');
  download.resolve(new File(['x'], 'oak.png'));
  setTimeout(() => {
    stage.dataset.slideStage = pageAfterwards;
    stage.setAttribute('aria-busy', 'false');
  }, 20);
  await vi.waitFor(() => expect(inserted.mock.calls.length + vi.mocked(addToast).mock.calls.length).toBe(1));
  expect(inserted).toHaveBeenCalledTimes(count);
  close();
});
