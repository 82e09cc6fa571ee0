// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, it, vi } from 'vitest';
import { UiProvider } from '../../../ui/UiProvider.tsx';
import { openOfficeFile } from '../openFiles.ts';
import { EmbeddedEditor } from './EmbeddedEditor.tsx';
import { freeArea } from './freeArea.ts';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

const AREA = { x: 50, y: 100, width: 800, height: 600 };
const FILE = { id: 'office_1', title: 'Offer', boardId: 'board' };

it.each([
  ['a message at the bottom', { x: 600, y: 620, width: 300, height: 60 }, { y: 100, height: 520 }],
  ['a menu of the top bar', { x: 60, y: 40, width: 200, height: 160 }, { y: 200, height: 500 }],
  ['a panel beside the area', { x: 900, y: 100, width: 200, height: 600 }, { y: 100, height: 600 }],
])('leaves %s visible', (_case, cover, free) => {
  expect(freeArea(AREA, [cover])).toEqual({ ...AREA, ...free });
});

it('places the editor over its board, and hides it while a dialog is open and on other pages', async () => {
  const places: unknown[] = [];
  const sent: unknown[] = [];
  /** Stands in for the main process on a system that can place an editor over the window. */
  const main: Record<string, (argument: { rect?: unknown; name?: string }) => object> = {
    'office-files:unsynced-edits': () => ({ edits: [] }),
    'office-files:open': () => ({ version: 1, readOnly: false, editing: 'editor', embedded: true }),
    'office-files:embed-bounds': ({ rect }) => ({ placed: places.push(rect) }),
    'office-files:embed-command': ({ name }) => ({ sent: sent.push(name) > 0 }),
  };
  const invoke = async (name: string, argument: object) => ({ success: true, ...main[name]?.(argument) });
  vi.stubGlobal('tarvexbrdBridge', { invoke, on: () => () => {}, flags: {} });
  /** The browser calls it at once with the first size. */
  class Sizes {
    readonly observe: () => void;
    constructor(changed: () => void) {
      this.observe = changed;
    }
    disconnect() {}
  }
  vi.stubGlobal('ResizeObserver', Sizes);
  vi.spyOn(Element.prototype, 'getBoundingClientRect').mockReturnValue(new DOMRect(50, 100, 800, 600));
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  const show = (boardId: string) =>
    act(() =>
      root.render(
        <UiProvider>
          <EmbeddedEditor boardId={boardId} />
        </UiProvider>,
      ),
    );

  await show('board');
  await act(() => openOfficeFile(FILE, { embed: true }));
  await vi.waitFor(() => expect(places).toEqual([AREA]));
  const dialog = document.body.appendChild(document.createElement('div'));
  dialog.setAttribute('aria-modal', 'true');
  await vi.waitFor(() => expect(places.at(-1)).toBeNull());
  dialog.remove();
  await vi.waitFor(() => expect(places.at(-1)).toEqual(AREA));
  await act(async () => document.querySelector<HTMLElement>('[aria-label="editor.print"]')?.click());
  expect(sent).toEqual(['print']);
  await show('another board');
  expect(places.at(-1)).toBeNull();
  await show('board');
  await vi.waitFor(() => expect(places.at(-1)).toEqual(AREA));
  act(() => root.unmount());
});
