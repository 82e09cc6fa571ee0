// @vitest-environment jsdom
import { act } from 'react';
import { expect, test, vi } from 'vitest';
import { i18n, startTexts } from '../../locales/index.ts';
import { languageSetting } from '../../platform/language.ts';
import { openTestScreen } from '../../ui/testScreen.ts';
import { OfficeFileList } from './OfficeFileList.tsx';

// Follows the whole path from the menu entry to the callback: the bridge is asked for the file as
// slides, and its answer arrives at makeSlides as a File.
test('makes slides from a PowerPoint file of the project', async () => {
  languageSetting.choose('en');
  // The texts have to be loaded before rendering, because the menu entry is found by its English
  // label.
  await startTexts(languageSetting);
  await i18n.loadNamespaces(['officeFiles', 'pages']);
  // A single byte is enough to prove that the content is carried over: it becomes the size of 1
  // expected below.
  const answer = { success: true, edits: [], name: 'Lobby.pptx', bytes: new Uint8Array([1]) };
  const invoke = vi.fn(async (_channel: string, _request: object) => answer);
  vi.stubGlobal('tarvexbrdBridge', { invoke });
  const rows = [{ id: 'office_1', title: 'Lobby', kind: 'pptx' }];
  const files = { status: 'ready', rows, hasMore: false, retry: async () => {} } as never;
  const makeSlides = vi.fn();
  const { screen, close } = await openTestScreen(
    <OfficeFileList boardId="house" canEdit files={files} makeSlides={makeSlides} />,
  );
  const click = (element: Element | null | undefined) => act(async () => (element as HTMLElement).click());
  await click(screen.querySelector('[aria-haspopup]'));
  // Searches the whole document, so the entries are found even if the menu is rendered outside the
  // screen element.
  const entries = [...document.querySelectorAll('[role=menuitem]')];
  await click(entries.find(({ textContent }) => textContent === 'Convert to slides'));
  // The file is read asynchronously after the click, so the callback has to be awaited before its
  // arguments are checked.
  await vi.waitFor(() => expect(makeSlides).toHaveBeenCalledOnce());
  expect(makeSlides.mock.lastCall?.[0]).toMatchObject({ name: 'Lobby.pptx', size: 1 });
  const request = { fileId: 'office_1', boardId: 'house', target: 'slides' };
  expect(invoke).toHaveBeenCalledWith('office-files:read', expect.objectContaining(request));
  close();
});
