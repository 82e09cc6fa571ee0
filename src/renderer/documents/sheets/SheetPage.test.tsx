// @vitest-environment jsdom
import { MantineProvider } from '@mantine/core';
import { act, useEffect } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { followPrintShortcut } from '../../platform/downloads/usePrintShortcut.ts';
import { addToast } from '../../ui/index.ts';
import type { SheetEditorProps } from './editor/SheetEditor.tsx';
import SheetPage from './SheetPage.tsx';
import { leaveSheet } from './sheetCommands.ts';
import { sheets } from './state/index.ts';

// React's act logs warnings about an unconfigured test environment unless this global flag is set.
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

// The fake printSheets still runs and awaits its callback, so the code inside the callback is
// exercised and a failure there reaches the caller.
vi.mock('./sheetCommands.ts', () => ({
  enterSheet: vi.fn(),
  leaveSheet: vi.fn(),
  titleOf: () => 'Estimate',
  printSheets: vi.fn(async (_target: string, readSheets: () => Promise<unknown>) => void (await readSheets())),
  SHEET_LEFT: 'sheet_left',
}));
vi.mock('../../ui/index.ts', async (original) => ({ ...(await original<object>()), addToast: vi.fn() }));
/**
 * Vitest moves vi.mock calls above the imports. An object that a mock factory uses must therefore
 * come from vi.hoisted, or it would not be initialized yet.
 */
const rights = vi.hoisted(() => ({ useCanEditProjectItems: () => true, mayEditItemsOf: vi.fn(() => true) }));
vi.mock('../../project/access/editRights.ts', () => rights);
const typing = vi.hoisted(() => ({ finishTyping: vi.fn(async () => {}), cancelTyping: vi.fn() }));
// Replaces the real editor with one that draws nothing but keeps the same contract: it hands
// itself over after mounting and passes null when it unmounts.
vi.mock('./editor/SheetEditor.tsx', () => ({
  default: function CalculatingEditor({ onEditor }: SheetEditorProps) {
    useEffect(() => {
      onEditor({ ...typing, hasNewResults: () => true } as never);
      return () => onEditor(null);
    }, [onEditor]);
    return null;
  },
}));

/**
 * Each call of open renders into the same root, so a second call changes the parameters of the
 * mounted page instead of mounting a new one.
 */
function openPage() {
  // Each request is answered as failed and no flag is on, so the page runs without a main process.
  globalThis.tarvexbrdBridge = { invoke: async () => ({ success: false }), flags: {} } as never;
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  const open = (sheet: string) =>
    act(async () =>
      root.render(
        <MantineProvider>
          <SheetPage params={{ id: 'project', sheet }} />
        </MantineProvider>,
      ),
    );
  return { root, open };
}

test('does not enter a half-typed amount if the page closes because the user has lost the access', async () => {
  const { root, open } = openPage();
  await open('first');
  rights.mayEditItemsOf.mockReturnValueOnce(false);
  await act(async () => root.unmount());
  expect(typing.cancelTyping).toHaveBeenCalledBefore(typing.finishTyping);
  // The next test compares the whole list of calls of this shared mock, so the call made by this
  // unmount must not stay in it.
  vi.mocked(leaveSheet).mockClear();
});

test('saves slow results when the user opens another sheet or leaves the page', async () => {
  const { root, open } = openPage();
  await open('first');
  await open('second');
  expect(vi.mocked(leaveSheet).mock.calls).toEqual([['project', { hasNewResults: true }]]);
  await act(async () => root.unmount());
  expect(vi.mocked(leaveSheet).mock.lastCall).toEqual(['project', { hasNewResults: true }]);
  expect(leaveSheet).toHaveBeenCalledTimes(2);
});

test('tells the user if an export ends because the sheet was left during its calculation', async () => {
  const { root, open } = openPage();
  followPrintShortcut();
  await open('first');
  // The page shows its menu only when the list of the board contains the sheet, so a row with this
  // id is needed.
  await act(async () => sheets.lists.store.setState({ rowsByBoard: { project: [{ id: 'first' } as never] } }));
  const { promise, resolve } = Promise.withResolvers<void>();
  // Only the next call waits for this promise. Later calls use the default again, which resolves
  // at once.
  typing.finishTyping.mockReturnValueOnce(promise);
  await act(async () => void dispatchEvent(new KeyboardEvent('keydown', { code: 'KeyP', ctrlKey: true })));
  await act(async () => root.unmount());
  expect(addToast).not.toHaveBeenCalled();
  await act(async () => resolve());
  expect(addToast).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ title: 'exportStopped' }));
});
