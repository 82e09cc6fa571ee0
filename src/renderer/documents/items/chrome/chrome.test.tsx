// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test } from 'vitest';
import { OpenItemChrome, useOwnBar } from './OpenItemChrome.tsx';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

function Editor() {
  useOwnBar();
  return null;
}

test('shows the common bar again when the last component with its own bar is unmounted', () => {
  const root = createRoot(document.body);
  const barsAfter = (editors: number) => {
    act(() =>
      root.render(
        <OpenItemChrome chrome={{}} name="평면도">
          {Array.from({ length: editors }, (_, index) => index).map((index) => (
            <Editor key={index} />
          ))}
        </OpenItemChrome>,
      ),
    );
    return [document.querySelector('[data-open-item]')?.getAttribute('data-open-item'), document.body.textContent];
  };
  expect([0, 2, 1, 0].map(barsAfter)).toEqual([
    ['host-bar', '평면도'],
    ['own-bar', ''],
    ['own-bar', ''],
    ['host-bar', '평면도'],
  ]);
});
