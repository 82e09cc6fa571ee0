// @vitest-environment jsdom
import { MantineProvider } from '@mantine/core';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { RetryButton } from '../ui/RetryButton.tsx';
import { useLoaded } from './useLoaded.ts';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });
vi.stubGlobal('matchMedia', () => ({ matches: false, addEventListener() {}, removeEventListener() {} }));

function List({ load, hasButton }: { load: () => Promise<string>; hasButton: boolean }) {
  const [loaded, reload] = useLoaded(load);
  if (loaded.status === 'failed') return hasButton && <RetryButton onRetry={() => void reload()} />;
  return loaded.status === 'ready' && loaded.value;
}

test.each([
  ['without a button', false],
  ['with a button that does the same', true],
])('repeats a failed request once when the connection is back, %s', async (_case, hasButton) => {
  const load = vi.fn(async () => 'Oak floor');
  load.mockRejectedValueOnce(new Error('offline'));
  const screen = document.createElement('div');
  const root = createRoot(screen);
  await act(async () =>
    root.render(
      <MantineProvider env="test">
        <List load={load} hasButton={hasButton} />
      </MantineProvider>,
    ),
  );
  await act(async () => dispatchEvent(new Event('online')));
  expect(screen.textContent).toContain('Oak floor');
  expect(load).toHaveBeenCalledTimes(2);
  await act(async () => root.unmount());
});
