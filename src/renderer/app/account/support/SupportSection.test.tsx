// @vitest-environment jsdom
import { act, type ReactNode } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { invokeMain } from '../../../bridge/index.ts';
import { SupportSection } from './SupportSection.tsx';

vi.mock('react-i18next', () => ({ useTranslation: () => ({ t: (key: string) => key, i18n: { language: 'en' } }) }));
vi.mock('../../../bridge/index.ts', () => ({ invokeMain: vi.fn(), currentExpectedUserId: () => 'user' }));
vi.mock('../describeAccountError.ts', () => ({ accountErrorText: () => 'failed' }));
vi.mock('./InquiryConversation.tsx', () => ({ InquiryConversation: () => 'conversation' }));
vi.mock('./BackButton.tsx', () => ({
  BackButton: ({ onClick }: { onClick: () => void }) => (
    <button type="button" onClick={onClick}>
      back
    </button>
  ),
}));
vi.mock('./NewInquiry.tsx', async (original) => ({ ...(await original<object>()), hasUnsentInquiry: () => true }));
vi.mock('../../../ui/index.ts', () => ({
  Form: ({ onSubmit, children }: { onSubmit: () => void; children: ReactNode }) => (
    <form
      onSubmit={(event) => {
        event.preventDefault();
        onSubmit();
      }}
    >
      {children}
    </form>
  ),
  ListState: () => 'list',
  ...Object.fromEntries(
    ['Badge', 'Button', 'FormFailure', 'Message', 'Select', 'TextArea', 'TextField'].map((name) => [name, () => null]),
  ),
}));
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

test.each([
  { goesBack: false, shown: 'conversation', lists: 0 },
  { goesBack: true, shown: 'list', lists: 2 },
])('opens a sent inquiry, or lists it if the user has gone back: %j', async ({ goesBack, shown, lists }) => {
  const receipt = Promise.withResolvers<unknown>();
  const invoke = vi.mocked(invokeMain).mockReset();
  invoke.mockImplementation((async (channel: string) =>
    channel === 'support-inquiry:create' ? receipt.promise : { inquiries: [] }) as never);
  const place = document.body.appendChild(document.createElement('div'));
  const root = createRoot(place);
  await act(async () => root.render(<SupportSection />));
  await act(async () => place.querySelector('form')?.requestSubmit());
  if (goesBack) await act(async () => place.querySelector('button')?.click());
  await act(async () => receipt.resolve({ inquiry: { id: 'inquiry' } }));
  expect(place.textContent).toBe(shown);
  expect(invoke.mock.calls.filter(([channel]) => channel === 'support-inquiry:list')).toHaveLength(lists);
  await act(async () => root.unmount());
});
