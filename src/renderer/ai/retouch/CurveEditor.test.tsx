// @vitest-environment jsdom
import { MantineProvider } from '@mantine/core';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { CurveEditor } from './CurveEditor.tsx';
import { type Curves, NO_CURVES } from './settings.ts';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

test('a double-click removes a point of the curve, but not one that it has just added', () => {
  // Mantine uses `matchMedia` and `ResizeObserver`, which jsdom does not provide.
  vi.stubGlobal('matchMedia', () => ({ matches: false, addEventListener() {}, removeEventListener() {} }));
  vi.stubGlobal(
    'ResizeObserver',
    class {
      observe() {}
      disconnect() {}
    },
  );
  const root = createRoot(document.body);
  let curves: Curves = NO_CURVES;
  // The editor keeps no curves of its own, so it must be rendered again with the latest value to
  // see its own change.
  const show = () =>
    act(() =>
      root.render(
        <MantineProvider>
          <CurveEditor
            value={curves}
            onChange={(next) => {
              curves = next;
            }}
          />
        </MantineProvider>,
      ),
    );
  show();
  const surface = document.querySelector('[role="application"]') as SVGSVGElement;
  // A box of 255 by 255 pixels makes one pixel equal one level. The click at 100, 50 therefore
  // means x = 100 and y = 255 - 50 = 205.
  surface.getBoundingClientRect = () => new DOMRect(0, 0, 255, 255);
  surface.setPointerCapture = () => {};
  const doubleClick = () => {
    // The editor captures the pointer, so it is the target of all events.
    for (const type of ['pointerdown', 'pointerup', 'pointerdown', 'pointerup', 'dblclick']) {
      act(() => void surface.dispatchEvent(new MouseEvent(type, { clientX: 100, clientY: 50, bubbles: true })));
      show();
    }
  };
  const added = { x: 100, y: 205 };
  doubleClick();
  expect(curves.master).toContainEqual(added);
  // The first double-click left the count of presses at 1, which is too low to remove the point.
  // These two presses raise it to 3.
  doubleClick();
  expect(curves.master).not.toContainEqual(added);
  act(() => root.unmount());
});
