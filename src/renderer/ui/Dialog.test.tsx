// @vitest-environment jsdom
import { MantineProvider } from '@mantine/core';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { Dialog } from './Dialog.tsx';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

vi.stubGlobal('matchMedia', () => ({ matches: false, addEventListener() {}, removeEventListener() {} }));

test.each([
  ['text', 'Client wants oak', 0],
  ['text', '', 1],
  ['search', 'oak', 1],
])('closes after a click outside, but keeps typed text: %s field with "%s"', (type, text, closed) => {
  const onClose = vi.fn();
  const root = createRoot(document.body);
  act(() =>
    root.render(
      <MantineProvider env="test">
        <Dialog open onClose={onClose} title="Task">
          <input type={type} />
        </Dialog>
      </MantineProvider>,
    ),
  );
  const field = document.querySelector('input') as HTMLInputElement;
  field.value = text;
  act(() => void field.dispatchEvent(new InputEvent('input', { bubbles: true })));
  const overlay = document.querySelector<HTMLElement>('.mantine-Modal-overlay');
  act(() => void overlay?.dispatchEvent(new MouseEvent('click', { bubbles: true, detail: 2 })));
  expect(onClose, 'the second click of a double click on the button that opened it').not.toHaveBeenCalled();
  act(() => overlay?.click());
  expect(onClose).toHaveBeenCalledTimes(closed);
  act(() => root.unmount());
});

test.each([
  ['was refused', <p key="state" role="alert" />, 0],
  ['was refused because of a field', <input key="state" aria-invalid />, 0],
  ['is running', <button key="state" type="submit" aria-busy="true" />, 0],
  ['was successful', null, 1],
])('keeps typed text after a click outside unless its submit succeeded: it %s', (_case, state, closed) => {
  const onClose = vi.fn();
  const root = createRoot(document.body);
  act(() =>
    root.render(
      <MantineProvider env="test">
        <Dialog open onClose={onClose} title="Inquiry">
          <form onSubmit={(event) => event.preventDefault()}>
            <textarea />
            {state}
          </form>
        </Dialog>
      </MantineProvider>,
    ),
  );
  const field = document.querySelector('textarea') as HTMLTextAreaElement;
  field.value = 'The export fails';
  act(() => void field.dispatchEvent(new InputEvent('input', { bubbles: true })));
  act(() => document.querySelector('form')?.requestSubmit());
  act(() => document.querySelector<HTMLElement>('.mantine-Modal-overlay')?.click());
  expect(onClose).toHaveBeenCalledTimes(closed);
  act(() => root.unmount());
});

test('ignores Enter on a button while it is still held from the button that has opened the dialog', () => {
  const root = createRoot(document.body);
  act(() =>
    root.render(
      <MantineProvider env="test">
        <Dialog open insistent onClose={() => {}} title="Leave?" actions={<button type="button">Leave</button>} />
      </MantineProvider>,
    ),
  );
  const isAllowed = (repeat: boolean) =>
    document
      .querySelector('footer button')
      ?.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', repeat, bubbles: true, cancelable: true }));
  expect([isAllowed(true), isAllowed(false)]).toEqual([false, true]);
  act(() => root.unmount());
});

test('keeps Ctrl+X from the board behind the dialog if no text field has the focus', () => {
  const root = createRoot(document.body);
  const cut = vi.fn();
  document.addEventListener('cut', cut);
  act(() =>
    root.render(
      <MantineProvider env="test">
        <Dialog open onClose={() => {}} title="Share">
          <input />
        </Dialog>
      </MantineProvider>,
    ),
  );
  document.body.dispatchEvent(new Event('cut', { bubbles: true }));
  expect(cut).not.toHaveBeenCalled();
  document.querySelector('input')?.dispatchEvent(new Event('cut', { bubbles: true }));
  expect(cut).toHaveBeenCalledOnce();
  act(() => root.unmount());
  document.removeEventListener('cut', cut);
});
