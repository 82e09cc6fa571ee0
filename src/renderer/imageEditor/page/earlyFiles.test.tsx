// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test } from 'vitest';
import { takeEarlyFiles, useEarlyFiles } from './earlyFiles.ts';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

function Opening() {
  useEarlyFiles();
  return null;
}

/** Opens a document, and adds files meanwhile. */
async function openWith(name: string) {
  const root = createRoot(document.createElement('div'));
  await act(async () => root.render(<Opening />));
  const transfer = (kind: string) => ({ types: ['Files'], files: [new File([], `${kind} ${name}`)] });
  dispatchEvent(Object.assign(new Event('drop'), { dataTransfer: transfer('dropped') }));
  dispatchEvent(Object.assign(new Event('paste'), { clipboardData: transfer('pasted') }));
  await act(async () => root.unmount());
}

test('keeps files for the document that is opening, and adds them once', async () => {
  await openWith('failed');
  await openWith('photo');
  expect(takeEarlyFiles().map(({ name }) => name)).toEqual(['dropped photo', 'pasted photo']);
  expect(takeEarlyFiles()).toEqual([]);
});
