// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, it, vi } from 'vitest';
import { ErrorBoundary } from './ErrorBoundary.tsx';

vi.mock('./reportError.ts');
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

function Board({ id }: { id: string }) {
  if (id === 'broken') throw new Error('The board cannot be shown.');
  return id;
}

it('shows the next board after one that failed', () => {
  const page = document.createElement('div');
  const root = createRoot(page, { onCaughtError() {} });
  const shown = ['broken', 'healthy'].map((id) => {
    act(() =>
      root.render(
        <ErrorBoundary screen="board" subject={id} fallback="failed">
          <Board id={id} />
        </ErrorBoundary>,
      ),
    );
    return page.textContent;
  });
  expect(shown).toEqual(['failed', 'healthy']);
});
