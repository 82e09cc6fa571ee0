// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, it } from 'vitest';
import { changeToolState, fillToolState, useToolState } from './toolState.ts';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

const photo = { assetId: 'photo', name: '' };
const first = { ...photo, boardId: 'board', nodeId: 'first' };
const Source = ({ tool }: { tool: string }) => JSON.stringify(useToolState(tool).source);

// Copies of a photo have the same asset. The result for a copy must not be added to the photo of the last session.
it.each([
  ['a copy on the same board', { ...first, nodeId: 'copy' }, { ...first, nodeId: 'copy' }],
  ['a copy on another board', { ...first, boardId: 'other' }, { ...first, boardId: 'other' }],
  ['a picture whose board is unknown', { ...photo, boardId: null, nodeId: null }, first],
])('opens %s after a restart', async (tool, source, expected) => {
  const screen = document.createElement('div');
  await act(async () => createRoot(screen).render(<Source tool={tool} />));
  await act(async () => {
    changeToolState(tool, { source });
    fillToolState(tool, { source: first, settings: { size: 1 } });
  });
  expect(JSON.parse(screen.textContent)).toEqual(expected);
});
