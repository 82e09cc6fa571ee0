// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test } from 'vitest';
import { DocumentBar, OpenItemChrome } from './OpenItemChrome.tsx';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

test('shows the common bar again when the last bar of the document is unmounted', () => {
  const root = createRoot(document.body);
  const barsAfter = (bars: number) => {
    act(() =>
      root.render(
        <OpenItemChrome chrome={{}} name="평면도">
          {Array.from({ length: bars }, (_, index) => index).map((index) => (
            <DocumentBar key={index} />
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
