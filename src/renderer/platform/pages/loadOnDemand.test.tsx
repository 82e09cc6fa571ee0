// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, it, vi } from 'vitest';
import { ErrorBoundary } from '../errors/ErrorBoundary.tsx';
import { loadOnDemand } from './loadOnDemand.tsx';

vi.mock('../errors/reportError.ts');
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

const Title = ({ text }: { text: string }) => <h1>{text}</h1>;

it('shows the fallback until the module is loaded, and then preloaded components at once', async () => {
  const module = Promise.withResolvers<{ default: typeof Title }>();
  const OnDemand = loadOnDemand(
    () => module.promise,
    () => 'loading',
  );
  const first = document.createElement('div');
  act(() => createRoot(first).render(<OnDemand text="board" />));
  expect(first.textContent).toBe('loading');
  await act(async () => module.resolve({ default: Title }));
  expect(first.textContent).toBe('board');

  const second = document.createElement('div');
  act(() => createRoot(second).render(<OnDemand text="slides" />));
  expect(second.textContent).toBe('slides');
});

it('loads a module again after an error', async () => {
  const load = vi.fn().mockRejectedValueOnce(new Error('offline')).mockResolvedValue({ default: Title });
  const OnDemand = loadOnDemand<{ text: string }>(load);
  const page = document.createElement('div');
  const root = createRoot(page, { onCaughtError() {} });
  const show = (key: number) =>
    act(async () =>
      root.render(
        <ErrorBoundary key={key} screen="test" fallback="failed">
          <OnDemand text="board" />
        </ErrorBoundary>,
      ),
    );
  await show(1);
  expect(page.textContent).toBe('failed');
  await show(2);
  expect(page.textContent).toBe('board');
});
