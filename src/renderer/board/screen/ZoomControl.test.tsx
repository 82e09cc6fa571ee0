// @vitest-environment jsdom
import { MantineProvider } from '@mantine/core';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test } from 'vitest';
import { createMemoryAssets } from '../assets/memoryAssets.ts';
import { CanvasContext } from '../canvas/CanvasContext.ts';
import { createCanvas } from '../canvas/canvas.ts';
import type { PointerInput } from '../gestures/pointerInput.ts';
import { createMemoryBackEnd } from '../store/memoryBackEnd.ts';
import { createOpenBoard } from '../store/openBoard.ts';
import { ZoomControl } from './ZoomControl.tsx';

// Tells React that this environment supports act(). Without the flag, React warns about the act()
// calls below.
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

// Each row gives a name for the title, the markup that holds the focus, and whether the press must
// be prevented.
test.each([
  ['an open text', '<p contenteditable="true" tabindex="0"></p>', true],
  ['an open table cell', '<div data-cell><textarea></textarea></div>', true],
  ['a search field', '<input>', false],
])('decides whether a click on a zoom button keeps the focus in %s', async (_place, html, keepsFocus) => {
  // The focused element lies outside the React root, so rendering the control doesn't replace it.
  document.body.innerHTML = `${html}<div id="root"></div>`;
  const board = createOpenBoard({ boardId: 'b', backEnd: createMemoryBackEnd({ boardId: 'b', body: {} }) });
  const canvas = createCanvas({ board, assets: createMemoryAssets(), features: [] });
  const root = createRoot(document.querySelector('#root') as HTMLElement);
  await act(async () =>
    root.render(
      <CanvasContext value={{ canvas, pointerInput: {} as PointerInput }}>
        <MantineProvider>
          <ZoomControl />
        </MantineProvider>
      </CanvasContext>,
    ),
  );
  // The focus has to be in place before the press, since the expected result depends on what holds
  // it.
  document.querySelector<HTMLElement>('p, textarea, input')?.focus();
  // It must bubble to reach React's listener at the root, and be cancelable, or defaultPrevented
  // would stay false in every row.
  const press = new MouseEvent('mousedown', { bubbles: true, cancelable: true });
  document.querySelector('#root button:last-of-type')?.dispatchEvent(press);
  // A browser moves the focus as the default action of mousedown, so a prevented press means that
  // the focus stays.
  expect(press.defaultPrevented).toBe(keepsFocus);
  await act(async () => root.unmount());
});
