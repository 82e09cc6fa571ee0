// @vitest-environment jsdom
import { act, useLayoutEffect } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { useStageKeys } from './useStageKeys.ts';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

function PageWithKey({ press }: { press: () => boolean }) {
  useStageKeys(press);
  // Without a dependency list, this runs after each commit and before the passive effects, so the
  // key arrives before an effect could update the handler.
  useLayoutEffect(() => {
    document.body.dispatchEvent(new KeyboardEvent('keydown', { key: '1', bubbles: true }));
  });
  return null;
}

test('uses a key that is pressed right after the page has changed for what the page shows now', () => {
  const [before, now] = [vi.fn(() => true), vi.fn(() => true)];
  const root = createRoot(document.body);
  act(() => root.render(<PageWithKey press={before} />));
  act(() => root.render(<PageWithKey press={now} />));
  // The first key comes before the listener is attached, so `before` gets none. The second must
  // reach `now`.
  expect([before, now].map(({ mock }) => mock.calls.length)).toEqual([0, 1]);
  act(() => root.unmount());
});
