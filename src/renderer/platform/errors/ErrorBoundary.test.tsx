// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, it, vi } from 'vitest';
import { ErrorBoundary } from './ErrorBoundary.tsx';
import { reportError } from './reportError.ts';

vi.mock('./reportError.ts');
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

function Board({ id }: { id: string }) {
  if (id === 'broken') throw new Error('The board cannot be shown.');
  return id;
}

it('shows the next board after one that failed, and reports each failure once', () => {
  const page = document.createElement('div');
  const root = createRoot(page, { onCaughtError() {} });
  const shown = ['healthy', 'broken', 'healthy'].map((id) => {
    act(() =>
      root.render(
        <ErrorBoundary screen="board" subject={id} fallback="failed">
          <Board id={id} />
        </ErrorBoundary>,
      ),
    );
    return page.textContent;
  });
  expect(shown).toEqual(['healthy', 'failed', 'healthy']);
  expect(reportError).toHaveBeenCalledOnce();
});
