// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { useFocusReturn } from './focusReturn.ts';
import { followWorkArea } from './workArea.ts';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

function Layer() {
  useFocusReturn(true);
  return null;
}

test('returns the focus to the work area if a menu has focused its button before the dialog opened', async () => {
  document.body.innerHTML = `<div id="board" tabindex="0"></div><button aria-haspopup="menu"></button><main></main>`;
  const leave = followWorkArea(document.getElementById('board') as HTMLElement);
  const root = createRoot(document.querySelector('main') as Element);
  document.querySelector('button')?.focus();
  act(() => root.render(<Layer />));
  (document.activeElement as HTMLElement).blur();
  act(() => root.render(null));
  await vi.waitFor(() => expect(document.activeElement?.id).toBe('board'));
  leave();
});

test.each([
  ['the button that opened it', 'opener'],
  ['the button of the menu whose entry opened it', 'entry'],
])('returns the focus to %s when a dialog is unmounted', async (_case, pressed) => {
  document.body.innerHTML = `
    <button id="opener"></button><div role="menu" aria-labelledby="opener"><button id="entry"></button></div><main></main>`;
  const root = createRoot(document.querySelector('main') as Element);
  document.getElementById(pressed)?.focus();
  act(() => root.render(<Layer />));
  document.querySelector('[role=menu]')?.remove();
  (document.activeElement as HTMLElement).blur();
  act(() => root.render(null));
  await vi.waitFor(() => expect(document.activeElement?.id).toBe('opener'));
});
