// @vitest-environment jsdom
import { act, type ReactNode } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { invokeMain } from '../../../bridge/index.ts';
import { Recovery } from './Recovery.tsx';

vi.mock('react-i18next', () => ({ useTranslation: () => ({ t: (key: string) => key }) }));
// No progress events arrive in these tests, so the dialog shows only the progress that it sets
// itself.
vi.mock('../../../bridge/index.ts', () => ({ invokeMain: vi.fn(), useMainEvent: () => {} }));
vi.mock('../../../locales/index.ts', () => ({ i18n: { t: (key: string) => key } }));
vi.mock('./publishCalls.ts', () => ({ publishAnswerOf: (answer: unknown) => answer }));
// The real button is used because the first test depends on how it treats clicks while it is busy
// or disabled.
vi.mock('../../../ui/index.ts', async () => ({
  Button: (await import('../../../ui/Button.tsx')).Button,
  // Renders only the buttons inside the message, so the tests can find them by their order.
  Message: ({ children }: { children: ReactNode }) => children,
  Progress: () => 'progress',
  addToast: () => {},
}));
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

test('ignores further clicks while an interrupted publication is being canceled', async () => {
  // The promise stays open during the clicks, so the request is still pending when the second and
  // third one happen.
  const answer = Promise.withResolvers<unknown>();
  vi.mocked(invokeMain).mockReturnValue(answer.promise as never);
  const onDone = vi.fn();
  const place = document.body.appendChild(document.createElement('div'));
  const root = createRoot(place);
  await act(async () => root.render(<Recovery onDone={onDone} onLater={() => {}} />));
  // Skips the first button, which postpones the decision.
  const [, discard, finish] = place.querySelectorAll('button');
  // Each click has its own `act`, so React has rendered the busy state before the next click.
  for (const button of [discard, discard, finish]) act(() => button?.click());
  await act(async () => answer.resolve({ success: true, results: [] }));
  // Compares the complete list of calls: neither the second discard nor the attempt to finish may
  // reach the main process.
  expect(vi.mocked(invokeMain).mock.calls).toEqual([['vr-builder:publish-v2-recover', { discard: true }]]);
  expect(onDone).toHaveBeenCalledTimes(1);
  await act(async () => root.unmount());
});

test('shows the progress of a publication that a closed window has begun to finish', async () => {
  const answer = Promise.withResolvers<unknown>();
  vi.mocked(invokeMain).mockReturnValue(answer.promise as never);
  const onDone = vi.fn();
  const place = document.body.appendChild(document.createElement('div'));
  const root = createRoot(place);
  // With `isRunning` the dialog starts waiting when it is mounted, without a click.
  await act(async () => root.render(<Recovery isRunning onDone={onDone} onLater={() => {}} />));
  // The exact text also proves that no buttons are offered. The percentage is 0 here, which must
  // still count as progress.
  expect(place.textContent).toBe('progress');
  await act(async () => answer.resolve({ success: true, results: [] }));
  expect(onDone).toHaveBeenCalledTimes(1);
  await act(async () => root.unmount());
});
