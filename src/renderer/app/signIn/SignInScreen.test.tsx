// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { createStore } from 'zustand';
import { SignInAgain } from './SignInScreen.tsx';

// Every text is empty, because these tests check focus, events and the caret, not wording.
vi.mock('react-i18next', () => ({ useTranslation: () => ({ t: () => '' }) }));
// This plain input is what the focus test finds as the password field.
vi.mock('./AuthViews.tsx', () => ({ AuthViews: () => <input type="password" /> }));
// With a known account and the mode 'sign-in', `SignInArea` leaves out the outbox notice. `reset`
// is called on unmount.
vi.mock('./signInLinks.ts', () => ({ signIn: { store: createStore(() => ({ mode: 'sign-in' })), reset() {} } }));
vi.mock('./signOut.ts', () => ({}));
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });
// `showModal` only marks the dialog as open, and `close` does nothing. The caret test replaces
// `close` with its own version.
Object.assign(HTMLDialogElement.prototype, {
  showModal(this: HTMLDialogElement) {
    this.open = true;
  },
  close() {},
});

test('keeps keys and pasted text from the page behind the dialog', () => {
  const onPage = vi.fn();
  // These listeners are on the window, the last stop of a bubbling event.
  for (const type of ['keydown', 'paste']) addEventListener(type, onPage);
  const place = document.body.appendChild(document.createElement('div'));
  const root = createRoot(place);
  act(() => root.render(<SignInAgain user={{ id: 'user-a', email: 'mina@example.com' } as never} />));
  const button = place.querySelector('button');
  for (const type of ['keydown', 'paste']) button?.dispatchEvent(new Event(type, { bubbles: true }));
  // Without this check, a missing button would make the test pass, because `button?.` would
  // dispatch nothing.
  expect(button).not.toBeNull();
  expect(onPage).not.toHaveBeenCalled();
  act(() => root.unmount());
});

test('focuses the password only after a pause, because the user may still be typing a text', () => {
  vi.useFakeTimers();
  const place = document.body.appendChild(document.createElement('div'));
  const root = createRoot(place);
  act(() => root.render(<SignInAgain user={{ id: 'user-a', email: 'mina@example.com' } as never} />));
  const [dialog, password] = [place.querySelector('dialog'), place.querySelector('input')];
  // Ten keys, 300 ms apart, keep the focus on the dialog for 3 seconds. A pause of up to a second
  // that did not restart with each key would end by the fourth round, at 1,200 ms.
  for (let letter = 0; letter < 10; letter += 1) {
    vi.advanceTimersByTime(300);
    expect(document.activeElement).toBe(dialog);
    dialog?.dispatchEvent(new Event('keydown', { bubbles: true }));
  }
  vi.advanceTimersByTime(1_000);
  expect(document.activeElement).toBe(password);
  act(() => root.unmount());
  vi.useRealTimers();
});

test('returns the caret to its place in the open text, which others may have changed meanwhile', () => {
  const field = document.body.appendChild(document.createElement('div'));
  Object.assign(field, { tabIndex: 0, isContentEditable: true });
  // Imitates a close that focuses the field and puts the caret at its start. The expected offsets
  // therefore have to be set after `close`.
  const close = vi.spyOn(HTMLDialogElement.prototype, 'close').mockImplementation(() => {
    field.focus();
    getSelection()?.collapse(field, 0);
  });
  for (const [isChanged, offset] of [
    [false, 4],
    [true, 1],
  ] as const) {
    field.textContent = 'oak sofa';
    getSelection()?.collapse(field.firstChild, 4);
    const root = createRoot(document.body.appendChild(document.createElement('div')));
    act(() => root.render(<SignInAgain user={{ id: 'user-a', email: 'mina@example.com' } as never} />));
    // Setting `textContent` replaces the text node, so the remembered node has left the page.
    // Offset 4 would not fit the three letters of 'ash' either.
    if (isChanged) field.textContent = 'ash';
    act(() => root.unmount());
    expect(getSelection()?.focusOffset).toBe(offset);
  }
  close.mockRestore();
});
