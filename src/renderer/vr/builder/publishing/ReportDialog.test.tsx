// @vitest-environment jsdom
import { act, type ReactNode } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { invokeMain } from '../../../bridge/index.ts';
import { ReportDialog } from './ReportDialog.tsx';

vi.mock('react-i18next', () => ({ useTranslation: () => ({ t: (key: string) => key }) }));
vi.mock('../../../bridge/index.ts', () => ({ invokeMain: vi.fn() }));
// Answers pass through unchanged, so the test can resolve the call with just the access code.
vi.mock('./publishCalls.ts', () => ({ publishAnswerOf: (answer: unknown) => answer }));
vi.mock('../../../ui/index.ts', () => ({
  Button: () => null,
  Dialog: ({ children }: { children: ReactNode }) => children,
  Form: ({ children }: { children: ReactNode }) => children,
  // A real input makes the value visible to the test. The dialog itself removes characters that
  // aren't digits, so this still happens here.
  TextField: ({ value, onChange }: { value: string; onChange: (value: string) => void }) => (
    <input value={value} onChange={(event) => onChange(event.target.value)} />
  ),
}));
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

// The stored code may fill an empty field, but the "22" that the user has begun to type must
// survive.
test.each([
  ['', '111111'],
  ['22', '22'],
])('when the stored code arrives after the user has typed "%s", the field shows %s', async (typed, shown) => {
  const answer = Promise.withResolvers<unknown>();
  vi.mocked(invokeMain).mockReturnValue(answer.promise as never);
  const place = document.body.appendChild(document.createElement('div'));
  const root = createRoot(place);
  // Only a page with an enabled report makes the dialog ask for the stored code.
  const page = { slug: 'loft', reportUrl: '', reportEnabled: true } as never;
  await act(async () => root.render(<ReportDialog page={page} onClose={() => {}} />));
  const field = place.querySelector('input');
  // React remembers the value set through the element itself and would ignore the event as no
  // change. The setter of the prototype bypasses that.
  Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')?.set?.call(field, typed);
  // The event has to bubble, because React listens at the root.
  act(() => void field?.dispatchEvent(new Event('input', { bubbles: true })));
  // The answer arrives only now, after the typing.
  await act(async () => answer.resolve({ accessCode: '111111' }));
  expect(field?.value).toBe(shown);
  await act(async () => root.unmount());
});
