// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import type { BoardSession } from '../../project/session/boardSession.ts';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

const { analyzeScene } = vi.hoisted(() => ({ analyzeScene: vi.fn() }));
vi.mock('./analysis/sceneAnalysis.ts', () => ({ analyzeScene }));
vi.mock('./analysis/nodeAnalysis.ts', () => ({ recordAnalysis: async () => {} }));
vi.mock('./startRegionEdit.ts', () => ({ findSourceNode: () => null }));
vi.mock('../kit/mask/largePicture.ts', () => ({ readLargePicture: async () => new Blob() }));
vi.mock('../kit/page/useResultBoard.ts', () => ({ keepBoardOpen: (_: string, work: () => unknown) => work() }));

import { useAnalysis } from './useAnalysis.ts';

const session = { boardId: 'b' } as BoardSession;
const source = { assetId: 'hall', name: 'Hall', boardId: 'b', nodeId: 'n' };

function Analyze() {
  const { items, step, start } = useAnalysis(session, source);
  return (
    <button type="button" onClick={start}>
      {step ?? items.map(({ label }) => label).join()}
    </button>
  );
}

async function open() {
  const screen = document.createElement('div');
  const root = createRoot(screen);
  await act(async () => root.render(<Analyze />));
  const press = () =>
    act(async () => screen.querySelector('button')?.dispatchEvent(new MouseEvent('click', { bubbles: true })));
  return { screen, press, close: () => act(() => root.unmount()) };
}

test('continues an analysis while the picture is not selected', async () => {
  const analyzed = Promise.withResolvers<unknown>();
  analyzeScene.mockReturnValue(analyzed.promise);
  const first = await open();
  document.body.append(first.screen);
  await first.press();
  first.close();
  const second = await open();
  document.body.append(second.screen);
  expect(second.screen.textContent).toBe('scene');
  await second.press();
  expect(analyzeScene).toHaveBeenCalledOnce();
  await act(async () => analyzed.resolve({ sceneType: null, items: [{ id: 'sofa', label: 'Sofa' }] }));
  expect(second.screen.textContent).toBe('Sofa');
});
