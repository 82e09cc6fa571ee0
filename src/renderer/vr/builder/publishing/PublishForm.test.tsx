// @vitest-environment jsdom
import { act, type InputHTMLAttributes, type ReactNode } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import type { VrPublishedPage } from '../../../../shared/channels/vrBuilder.ts';
import { createEmptyVrProject } from '../../../../shared/vr/project.ts';
import { PublishForm } from './PublishForm.tsx';
import { startPublication } from './publication.ts';

/**
 * The part of the props that the fake radio group below uses.
 */
interface Choice {
  value: string;
  onChange: (value: string) => void;
  children: ReactNode;
}

vi.mock('react-i18next', () => ({ useTranslation: () => ({ t: (key: string) => key, i18n: { language: 'en' } }) }));
// The delayed check of the address gets an answer without a code, so only the pages passed to the
// form can make an address count as taken.
vi.mock('../../../bridge/index.ts', () => ({ invokeMain: async () => ({ success: true }) }));
// Without an unfinished request, the form selects the first page of the tour and still treats its
// proposed address as not typed by the user.
vi.mock('./publication.ts', () => ({ startPublication: vi.fn(), unfinishedRequestOf: () => null }));
vi.mock('./publishCalls.ts', () => ({ publishAnswerOf: (answer: unknown) => answer }));
vi.mock('../tour/tourSession.ts', () => ({ tourSession: {} }));
vi.mock('../../../ui/index.ts', () => ({
  Button: (props: InputHTMLAttributes<HTMLButtonElement>) => <button type="submit">{props.children}</button>,
  // The handler becomes the action of a real form, so that React runs it when the test submits the
  // form.
  Form: ({ children, onSubmit }: { children: ReactNode; onSubmit: () => void }) => (
    <form action={onSubmit}>{children}</form>
  ),
  Radio: Object.assign(() => null, {
    // One click on this button reports the choice of a new address, whichever radios the group
    // contains.
    Group: ({ onChange, children }: Choice) => (
      <button type="button" onClick={() => onChange('')}>
        {children}
      </button>
    ),
  }),
  SegmentedControl: () => null,
  Select: () => null,
  TextButton: () => null,
  TextField: () => null,
}));
// Tells React that updates in this environment are wrapped in `act`. Otherwise it logs warnings.
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

test('proposes an address that none of the pages of the tour has, because publishing would replace that page', async () => {
  const project = createEmptyVrProject('Loft');
  // 1e9 ms is about 11.6 days ahead, so the pages have not expired while the test runs.
  const expiresAt = new Date(Date.now() + 1e9).toISOString();
  // Both pages need the id of the project, because the form ignores pages of other tours. The
  // proposal "loft" is then taken, as is "loft-2", and the effect in the form stops at "loft-3".
  const pages = ['loft', 'loft-2'].map((slug) => ({
    id: slug,
    slug,
    projectId: project.id,
    status: 'active',
    expiresAt,
  }));
  const place = document.body.appendChild(document.createElement('div'));
  const root = createRoot(place);
  const props = { project, pages: pages as unknown as VrPublishedPage[], publicOrigin: '', teams: [] };
  await act(async () => root.render(<PublishForm {...props} onManage={() => {}} />));
  // The form starts with the update of "loft". The search for a free address begins only after
  // this choice.
  await act(async () => place.querySelector<HTMLElement>('[type=button]')?.click());
  // `requestSubmit` fires the submit event that React needs to run the action. `submit` would skip
  // it.
  await act(async () => place.querySelector('form')?.requestSubmit());
  expect(startPublication).toHaveBeenCalledWith(expect.objectContaining({ mode: 'new', slug: 'loft-3' }));
  await act(async () => root.unmount());
});
