// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { codedError } from '../../shared/errors/codedError.ts';
import { InviteField } from './InviteField.tsx';

// Translations return their key, so the tests below look for keys such as `oneAddress` instead of
// sentences.
vi.mock('react-i18next', () => ({ useTranslation: () => ({ t: (key: string) => key }) }));
/**
 * Vitest moves `vi.mock` above the other statements. A plain constant would not be initialized yet
 * when the factory uses it, so it has to be hoisted too.
 */
const addToast = vi.hoisted(() => vi.fn());
// The replaced popover renders its children whether it is opened or not. Rows therefore disappear
// only if the field itself stops rendering them.
vi.mock('../ui/index.ts', () => {
  const Part = ({ children }: { children?: React.ReactNode }) => <div>{children}</div>;
  return {
    addToast,
    Avatar: Part,
    SkeletonRows: Part,
    Popover: Object.assign(Part, { Target: Part, Dropdown: Part }),
    // Has to be a real input: the field selects its text on Enter only if the event's target is an
    // `HTMLInputElement`.
    SearchField: ({ value, onChange, onKeyDown }: SearchFieldProps) => (
      <input value={value} onChange={(event) => onChange(event.target.value)} onKeyDown={onKeyDown} />
    ),
  };
});
// Tells React that this environment supports `act`; otherwise it warns about updates in the tests.
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

interface SearchFieldProps {
  value: string;
  onChange: (text: string) => void;
  onKeyDown: React.KeyboardEventHandler;
}

// Enter comes at once, before the typing pause of 250 ms is over. A whole address is then looked
// up directly, but "jun" could be anybody and invites nobody.
test.each([
  ['jun@example.com', ['jun@example.com']],
  ['jun', []],
])('invites "%s" if Enter was pressed before the results arrived: %j', async (text, invited) => {
  vi.useFakeTimers();
  const invite = vi.fn(async () => true);
  // The similar address comes first on purpose: taking the first result instead of the exact match
  // would invite the wrong person.
  const found = ['jung@example.com', 'jun@example.com'].map((email) => ({ email, availability: 'available' }));
  const target = { kind: 'team', search: async () => found } as never;
  const place = document.body.appendChild(document.createElement('div'));
  const root = createRoot(place);
  act(() => root.render(<InviteField target={target} invite={invite} />));
  enter(place, text);
  await act(() => vi.advanceTimersByTimeAsync(1_000));
  // Flattening the calls gives one list of candidates, which is empty if nobody was invited.
  expect(invite.mock.calls.flat()).toEqual(invited.map((email) => expect.objectContaining({ email })));
  act(() => root.unmount());
  vi.useRealTimers();
});

// The numbers are the pause between typing and Enter, and the one between Enter and the next
// address. 500 ms is enough for the search to answer, while 0 leaves it waiting.
test.each([
  ['before its result arrives', 0, 500],
  ['and the next one is typed at once', 0, 0],
  ['after its result has arrived', 500, 500],
])('invites a second address after the first if Enter is pressed %s', async (_, pauseMs, nextMs) => {
  vi.useFakeTimers();
  const invite = vi.fn(() => new Promise<boolean>((resolve) => setTimeout(() => resolve(true), 2_000)));
  const search = async (email: string) => [{ email, availability: 'available' }];
  const place = document.body.appendChild(document.createElement('div'));
  const root = createRoot(place);
  act(() => root.render(<InviteField target={{ kind: 'team', search } as never} invite={invite} />));
  for (const email of ['jun@example.com', 'mina@example.com']) {
    type(place, email);
    await act(() => vi.advanceTimersByTimeAsync(pauseMs));
    pressEnter(place);
    await act(() => vi.advanceTimersByTimeAsync(nextMs));
  }
  // An invitation takes 2,000 ms. In the slowest case, the first one starts at 500 and ends at
  // 2,500, while the clock is at 2,000 here, so the second must still be waiting.
  expect(invite).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ email: 'jun@example.com' }));
  await act(() => vi.advanceTimersByTimeAsync(2_000));
  expect(invite).toHaveBeenLastCalledWith(expect.objectContaining({ email: 'mina@example.com' }));
  act(() => root.unmount());
  vi.useRealTimers();
});

// Enter is pressed for "jun" at 500 ms and for "choi" at 1,000 ms, when the dialog closes. The
// first invitation runs until 2,500 ms, so the second one starts only after the field is gone.
test('invites a person who was found by name while another invitation is being sent and the dialog is closed', async () => {
  vi.useFakeTimers();
  const invite = vi.fn(() => new Promise<boolean>((resolve) => setTimeout(() => resolve(true), 2_000)));
  const search = async (name: string) => [{ email: `${name}@example.com`, availability: 'available' }];
  const place = document.body.appendChild(document.createElement('div'));
  const root = createRoot(place);
  act(() => root.render(<InviteField target={{ kind: 'team', search } as never} invite={invite} />));
  for (const name of ['jun', 'choi']) {
    type(place, name);
    await act(() => vi.advanceTimersByTimeAsync(500));
    pressEnter(place);
    // What the user types next replaces the name.
    expect(selectedText(place)).toBe(name);
  }
  act(() => root.unmount());
  await vi.advanceTimersByTimeAsync(5_000);
  expect(invite).toHaveBeenCalledTimes(2);
  expect(invite).toHaveBeenLastCalledWith(expect.objectContaining({ email: 'choi@example.com' }));
  vi.useRealTimers();
});

// The server writes the address with a capital letter, and the typed text has none. The first
// Enter hides the rows for this text, so the second one finds no candidate to invite.
test('sends a failed invitation only once if Enter was pressed twice, and hides the results until then', async () => {
  vi.useFakeTimers();
  const invite = vi.fn(() => new Promise<boolean>((resolve) => setTimeout(() => resolve(false), 2_000)));
  const search = async () => [{ email: 'Jun@example.com', availability: 'available' }];
  const place = document.body.appendChild(document.createElement('div'));
  const root = createRoot(place);
  act(() => root.render(<InviteField target={{ kind: 'team', search } as never} invite={invite} />));
  type(place, 'jun@example.com');
  await act(() => vi.advanceTimersByTimeAsync(500));
  const countResults = () => place.querySelectorAll('[role="option"]').length;
  pressEnter(place);
  pressEnter(place);
  expect(countResults()).toBe(0);
  await act(() => vi.advanceTimersByTimeAsync(3_000));
  expect(invite).toHaveBeenCalledOnce();
  // `invite` returned false, so the text stays in the field and its row comes back for another
  // attempt.
  expect(countResults()).toBe(1);
  act(() => root.unmount());
  vi.useRealTimers();
});

test('says that there were too many searches, also if the user has already typed the next address', async () => {
  vi.useFakeTimers();
  const invite = vi.fn(async () => true);
  const search = () => Promise.reject(codedError('board_member_search_rate_limited'));
  const place = document.body.appendChild(document.createElement('div'));
  const root = createRoot(place);
  act(() => root.render(<InviteField target={{ kind: 'team', search } as never} invite={invite} />));
  enter(place, 'jun@example.com');
  // Typed before the lookup of the first address has answered. Its failure no longer belongs to
  // the text in the field, so it has to appear as a toast that names the address. The failed
  // search for "mina" shows in the list instead, which is why exactly one toast is expected.
  type(place, 'mina');
  await act(() => vi.advanceTimersByTimeAsync(1_000));
  expect(addToast).toHaveBeenCalledExactlyOnceWith(
    expect.objectContaining({ title: 'searchTooOften', message: 'jun@example.com' }),
  );
  act(() => root.unmount());
  vi.useRealTimers();
});

// Two addresses make 34 characters, but twenty make 368, more than the 120 that a project search
// accepts. The message must appear in both cases, and without a request to the server.
test.each([2, 20])('says that addresses must be entered one at a time after %i were pasted', async (count) => {
  vi.useFakeTimers();
  const search = vi.fn(async () => []);
  const place = document.body.appendChild(document.createElement('div'));
  const root = createRoot(place);
  act(() => root.render(<InviteField target={{ kind: 'project', search } as never} invite={async () => true} />));
  enter(place, Array.from({ length: count }, (_, index) => `jun${index}@example.com`).join(', '));
  await act(() => vi.advanceTimersByTimeAsync(1_000));
  expect(place.textContent).toContain('oneAddress');
  expect(search).not.toHaveBeenCalled();
  act(() => root.unmount());
  vi.useRealTimers();
});

// The row for "jun" appears at 250 ms and is replaced by "jung" at 550 ms. The first click comes
// at 600 ms, within the 400 ms in which clicks are ignored; the second comes at 1,100 ms and
// counts.
test('ignores a click on a row in which another person has just appeared', async () => {
  vi.useFakeTimers();
  const invite = vi.fn(async () => true);
  const search = async (query: string) => [{ email: `${query}@example.com`, availability: 'available' }];
  const place = document.body.appendChild(document.createElement('div'));
  const root = createRoot(place);
  act(() => root.render(<InviteField target={{ kind: 'team', search } as never} invite={invite} />));
  const clickFirst = () => act(async () => place.querySelector<HTMLElement>('[role="option"]')?.click());
  for (const text of ['jun', 'jung']) {
    type(place, text);
    await act(() => vi.advanceTimersByTimeAsync(300));
  }
  await clickFirst();
  expect(invite).not.toHaveBeenCalled();
  await act(() => vi.advanceTimersByTimeAsync(500));
  await clickFirst();
  expect(invite).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ email: 'jung@example.com' }));
  act(() => root.unmount());
  vi.useRealTimers();
});

/**
 * Replaces the whole text of the field. The setter of the prototype is needed because React tracks
 * values that are set on the element itself, and would then see no change and skip `onChange`.
 */
function type(place: HTMLElement, text: string): void {
  const field = place.querySelector('input') as HTMLInputElement;
  act(() => {
    Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')?.set?.call(field, text);
    field.dispatchEvent(new Event('input', { bubbles: true }));
  });
}

/**
 * Returns the part that the next typed character would replace, or an empty string if nothing is
 * selected.
 */
function selectedText(place: HTMLElement): string {
  const { value, selectionStart, selectionEnd } = place.querySelector('input') as HTMLInputElement;
  return value.slice(selectionStart ?? 0, selectionEnd ?? 0);
}

/** Types the text and presses Enter at once. */
function enter(place: HTMLElement, text: string): void {
  type(place, text);
  pressEnter(place);
}

/**
 * The event must bubble, because React listens at the root and not at the input.
 */
function pressEnter(place: HTMLElement): void {
  const field = place.querySelector('input');
  act(() => void field?.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true })));
}
