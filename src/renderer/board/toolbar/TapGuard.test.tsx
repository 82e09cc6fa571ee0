// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { TapGuard } from './TapGuard.tsx';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

test('ignores the click of the tap under which the toolbar appeared, and a double tap', () => {
  const cut = vi.fn();
  const frame = document.body.appendChild(document.createElement('div'));
  const root = createRoot(frame);
  act(() =>
    root.render(
      <TapGuard>
        <button type="button" onClick={cut} />
      </TapGuard>,
    ),
  );
  const send = (type: string, init: MouseEventInit) =>
    frame.querySelector('button')?.dispatchEvent(new MouseEvent(type, { bubbles: true, cancelable: true, ...init }));
  const tap = { clientX: 190, clientY: 612, detail: 1 };
  send('click', tap);
  send('pointerdown', tap);
  send('click', { ...tap, detail: 2 });
  expect(cut).not.toHaveBeenCalled();
  send('pointerdown', { clientX: 300, clientY: 612 });
  send('click', { clientX: 300, clientY: 612, detail: 1 });
  expect(cut).toHaveBeenCalledOnce();
  act(() => root.unmount());
});
