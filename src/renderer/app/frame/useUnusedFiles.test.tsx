// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, onTestFinished, test, vi } from 'vitest';
import { useUnusedFiles } from './useUnusedFiles.ts';

/**
 * Calls to vi.mock are moved above the imports, so a factory can't use an ordinary constant of
 * this module. vi.hoisted creates the mock early enough for both.
 */
const { addToast } = vi.hoisted(() => ({ addToast: vi.fn() }));
vi.mock('../../ui/index.ts', () => ({ addToast }));
// Returns the key itself, so the table can expect keys instead of translated text.
vi.mock('../../locales/index.ts', () => ({ textOf: (key: string) => key }));
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

/**
 * Gives the hook a component to run in, with no elements of its own.
 */
function Window() {
  useUnusedFiles();
  return null;
}

test.each<[string, type: string, content: { isTaken?: boolean; text?: string }, messages: string[]]>([
  ['a file is dropped where nothing takes it', 'drop', {}, ['common:unusedFiles.dropped']],
  ['an image is pasted where nothing takes it', 'paste', {}, ['common:unusedFiles.pasted']],
  ['a page takes the file', 'drop', { isTaken: true }, []],
  ['cells are pasted with their image', 'paste', { text: 'sofa' }, []],
])(
  'explains where files can go only if necessary: %s',
  async (_case, type, { isTaken = false, text = '' }, messages) => {
    vi.useFakeTimers();
    const root = createRoot(document.createElement('div'));
    act(() => root.render(<Window />));
    // Pages open later than the window, so their listeners are called after it.
    const take = (event: Event) => isTaken && event.preventDefault();
    addEventListener(type, take);
    onTestFinished(() => {
      removeEventListener(type, take);
      act(() => root.unmount());
      vi.useRealTimers();
      addToast.mockClear();
    });
    const transfer = { files: [new File([], 'oak.png')], getData: () => text };
    // Without bubbles, the event would not get from the body to the listeners of the window.
    // Without cancelable, preventDefault would do nothing and the case with the taken file would
    // fail.
    const event = new Event(type, { bubbles: true, cancelable: true });
    document.body.dispatchEvent(
      Object.assign(event, { [type === 'drop' ? 'dataTransfer' : 'clipboardData']: transfer }),
    );
    // The hook decides in a setTimeout, so no message can exist before the timers have run.
    await vi.runAllTimersAsync();
    expect(addToast.mock.calls.map(([{ message }]) => message)).toEqual(messages);
  },
);
