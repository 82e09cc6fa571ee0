// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { useDroppedFiles } from './useDroppedFiles.ts';

// Drops a file on a page without a dialog and then on the same page with one. Both passes share
// one mock, so the final check also proves that the second drop was not handed over.
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

function Page({ onFiles, hasDialog }: { onFiles: (files: readonly File[]) => void; hasDialog: boolean }) {
  useDroppedFiles(onFiles);
  return hasDialog && <div role="dialog" aria-modal="true" />;
}

test('takes files that are dropped on the window, but not behind a dialog', () => {
  const onFiles = vi.fn();
  const root = createRoot(document.body);
  const files = [new File([], 'hall.jpg')];
  for (const hasDialog of [false, true]) {
    act(() => root.render(<Page onFiles={onFiles} hasDialog={hasDialog} />));
    // Has just the parts of a `DragEvent` that the hook reads. Without `cancelable`,
    // `defaultPrevented` would stay false.
    const drop = Object.assign(new Event('drop', { cancelable: true }), { dataTransfer: { types: ['Files'], files } });
    act(() => dispatchEvent(drop));
    expect(drop.defaultPrevented, 'the browser must not open the file').toBe(true);
  }
  expect(onFiles).toHaveBeenCalledExactlyOnceWith(files, expect.any(Event));
});
