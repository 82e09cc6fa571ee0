// @vitest-environment jsdom
import { useFocusReturn } from '@mantine/hooks';
import { act, useRef, useState } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { useFocusInside, useFocusOfRemoved } from './focusInside.ts';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

function Viewer({ hasModel = false }) {
  const frame = useRef<HTMLElement>(null);
  const [page, setPage] = useState(1);
  useFocusInside(frame);
  return (
    <section ref={frame} tabIndex={-1}>
      <button type="button" disabled={page === 3} onClick={() => setPage(page + 1)} />
      <output key={page} tabIndex={-1} />
      {hasModel && <canvas tabIndex={-1} data-entry />}
    </section>
  );
}

test('keeps the focus in the layer when the focused element is removed or disabled', async () => {
  const root = createRoot(document.body);
  await act(async () => root.render(<Viewer />));
  const [frame, button] = ['section', 'button'].map((name) => document.querySelector(name) as HTMLElement);
  expect(document.activeElement).toBe(frame);
  document.querySelector('output')?.focus();
  act(() => button?.click());
  await vi.waitFor(() => expect(document.activeElement).toBe(frame));
  button?.focus();
  act(() => button?.click());
  await vi.waitFor(() => expect(document.activeElement).toBe(frame));
  act(() => root.unmount());
});

test('focuses a model that appears in the layer, because the arrow keys turn it', async () => {
  const root = createRoot(document.body);
  await act(async () => root.render(<Viewer />));
  await act(async () => root.render(<Viewer hasModel />));
  expect(document.activeElement?.tagName).toBe('CANVAS');
  act(() => root.unmount());
});

/** The menu of Mantine uses the same hook. */
function MenuWithViewer({ isMenuOpen, isViewing }: { isMenuOpen: boolean; isViewing: boolean }) {
  useFocusReturn({ opened: isMenuOpen });
  return isViewing ? <Viewer /> : null;
}

test('keeps the focus in the layer when the menu that opened it closes', async () => {
  vi.useFakeTimers();
  document.body.innerHTML = '<main tabindex="0"></main><div></div>';
  const root = createRoot(document.querySelector('div') as HTMLElement);
  const show = (isMenuOpen: boolean, isViewing: boolean) =>
    act(async () => root.render(<MenuWithViewer isMenuOpen={isMenuOpen} isViewing={isViewing} />));
  await show(false, false);
  document.querySelector('main')?.focus();
  await show(true, false);
  await show(false, true);
  vi.runAllTimers();
  expect(document.activeElement?.tagName).toBe('SECTION');
  await act(async () => root.unmount());
  vi.useRealTimers();
});

test.each([
  ['cut', () => new Event('cut', { bubbles: true })],
  ['undo', () => new InputEvent('beforeinput', { inputType: 'historyUndo', bubbles: true })],
])('keeps %s from the page behind the layer', (_command, createEvent) => {
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  const text = document.body.appendChild(document.createElement('p'));
  const page = vi.fn();
  for (const type of ['cut', 'beforeinput']) text.addEventListener(type, page);
  act(() => root.render(<Viewer />));
  text.dispatchEvent(createEvent());
  expect(page).not.toHaveBeenCalled();
  act(() => root.unmount());
  text.dispatchEvent(createEvent());
  expect(page).toHaveBeenCalledOnce();
});

function Panel({ files }: { files: string[] }) {
  const panel = useRef<HTMLElement>(null);
  useFocusOfRemoved(panel, true);
  return (
    <aside ref={panel}>
      {files.map((name) => (
        <button type="button" key={name} id={name} />
      ))}
    </aside>
  );
}

test('keeps the focus in a panel when the focused row is deleted, and leaves it alone otherwise', async () => {
  const root = createRoot(document.body);
  const show = (...files: string[]) => act(async () => root.render(<Panel files={files} />));
  await show('plan', 'house', 'site');
  document.getElementById('plan')?.focus();
  await show('house', 'site');
  expect(document.activeElement?.tagName).toBe('ASIDE');
  document.getElementById('house')?.focus();
  document.getElementById('house')?.blur();
  await show('site');
  expect(document.activeElement).toBe(document.body);
  await act(async () => root.unmount());
});
