// @vitest-environment jsdom
import { act, type ReactNode } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { useEscape } from './escape.ts';
import { InlineName } from './InlineName.tsx';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

function Layer({ open, close }: { open: boolean; close: () => void }) {
  useEscape(open, close);
  return null;
}

const press = (target: EventTarget, init: KeyboardEventInit = {}) =>
  target.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true, composed: true, ...init }));

test('Escape closes the layer that was opened last, but not while a menu is open or Hangul is being composed', () => {
  const [panel, dialog] = [vi.fn(), vi.fn()];
  const root = createRoot(document.body);
  const show = (dialogOpen: boolean) =>
    act(() =>
      root.render(
        <>
          <Layer open={dialogOpen} close={dialog} />
          <Layer open close={panel} />
          <div data-mantine-escape-popover="true" />
          <p data-own-escape />
        </>,
      ),
    );
  show(false);
  show(true);
  press(document.body.querySelector('div') as Element);
  press(document.body.querySelector('p') as Element);
  press(document.body, { isComposing: true });
  expect([dialog, panel].map((close) => close.mock.calls.length)).toEqual([0, 0]);
  press(document.body);
  expect([dialog, panel].map((close) => close.mock.calls.length)).toEqual([1, 0]);
  show(false);
  press(document.body);
  expect([dialog, panel].map((close) => close.mock.calls.length)).toEqual([1, 1]);
  act(() => root.unmount());
});

test('Escape cancels renaming and does not close the panel around the name', () => {
  const [close, onDone] = [vi.fn(), vi.fn()];
  const root = createRoot(document.body);
  const show = (name: ReactNode) =>
    act(() =>
      root.render(
        <>
          <Layer open close={close} />
          {name}
        </>,
      ),
    );
  show(null);
  show(<InlineName name="Wall" label="Name" onDone={onDone} />);
  press(document.querySelector('input') as Element);
  expect([close.mock.calls, onDone.mock.calls]).toEqual([[], [[null, false]]]);
  act(() => root.unmount());
});

test('Escape closes a palette before the text for which it was opened', () => {
  document.body.innerHTML = '<textarea data-own-escape></textarea><main></main>';
  const text = document.querySelector('textarea') as HTMLElement;
  const close = vi.fn();
  const root = createRoot(document.querySelector('main') as Element);
  text.focus();
  act(() => root.render(<Layer open close={close} />));
  press(text);
  expect(close).toHaveBeenCalledOnce();
  act(() => root.unmount());
});

test('the first Escape clears a search field, and only the second one closes the dialog around it', () => {
  const close = vi.fn();
  const root = createRoot(document.body);
  act(() =>
    root.render(
      <>
        <Layer open close={close} />
        <input type="search" defaultValue="oak" />
      </>,
    ),
  );
  const field = document.querySelector('input') as HTMLInputElement;
  press(field);
  expect(close).not.toHaveBeenCalled();
  field.value = '';
  press(field);
  expect(close).toHaveBeenCalledOnce();
  act(() => root.unmount());
});
