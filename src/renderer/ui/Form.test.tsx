// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { Form } from './Form.tsx';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

test('does not submit again while Enter is held, but allows new lines', () => {
  const root = createRoot(document.body);
  act(() =>
    root.render(
      <Form onSubmit={() => {}}>
        <input />
        <textarea />
      </Form>,
    ),
  );
  const isAllowed = (field: string, repeat: boolean) =>
    document
      .querySelector(field)
      ?.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', repeat, bubbles: true, cancelable: true }));
  expect([isAllowed('input', false), isAllowed('input', true), isAllowed('textarea', true)]).toEqual([
    true,
    false,
    true,
  ]);
  act(() => root.unmount());
});

test.each([
  ['submits with Enter after an option was selected', null, 1],
  // Otherwise, Enter would submit again while the first request is running.
  ['leaves Enter on an option to the browser if there is a submit button', <button key="submit" type="submit" />, 0],
])('%s', (_name, button, times) => {
  const root = createRoot(document.body);
  const onSubmit = vi.fn();
  act(() =>
    root.render(
      <Form onSubmit={onSubmit}>
        <input type="radio" />
        {button}
      </Form>,
    ),
  );
  const enter = new KeyboardEvent('keydown', { key: 'Enter', bubbles: true });
  act(() => void document.querySelector('input')?.dispatchEvent(enter));
  expect(onSubmit).toHaveBeenCalledTimes(times);
  act(() => root.unmount());
});
