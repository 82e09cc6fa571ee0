// @vitest-environment jsdom
import { act, type ReactNode } from 'react';
import { expect, test, vi } from 'vitest';
import type { SceneItem } from '../../../board/canvas/scene.ts';
import { openTestScreen } from '../../../ui/testScreen.ts';

const { runTool } = vi.hoisted(() => ({ runTool: vi.fn() }));
vi.mock('../../../board/canvas/CanvasContext.ts', () => ({
  useCanvas: () => ({ assets: {}, board: { boardId: 'b' } }),
}));
vi.mock('./PictureDock.tsx', () => ({
  PictureDock: ({ children }: { children: (item: SceneItem) => ReactNode }) =>
    ['photo', 'next'].map((id) => (
      <div key={id} id={id}>
        {children({ id } as SceneItem)}
      </div>
    )),
}));
vi.mock('../../pages/video/FrameFields.tsx', () => ({
  FrameFields: ({ onEnd }: { onEnd: (assetId: string) => void }) => (
    <button type="button" data-pick onClick={() => onEnd('end')} />
  ),
}));
vi.mock('../../pages/video/ReferenceInputs.tsx', () => ({
  ReferenceInputs: ({ onChange }: { onChange: (changes: object) => void }) => (
    <button type="button" data-pick onClick={() => onChange({ referenceAssetIds: ['sofa'] })} />
  ),
}));
vi.mock('../runTool.ts', () => ({ runTool }));

import { VideoDock } from './VideoDock.tsx';

test.each([
  ['the end frame', 'frames', { mode: 'frames', endAssetId: 'end' }],
  ['references, with a model that supports them', 'references', { mode: 'references', referenceAssetIds: ['sofa'] }],
])('creates a video with %s, which the next picture does not get', async (_, mode, settings) => {
  const { screen, close } = await openTestScreen(<VideoDock menu={null} close={() => {}} />);
  const click = (selector: string) => act(async () => screen.querySelector<HTMLElement>(selector)?.click());
  await click(`input[value="${mode}"]`);
  await click('[data-pick]');
  await click('button');
  expect(runTool).toHaveBeenLastCalledWith(
    expect.anything(),
    { id: 'photo' },
    'video',
    expect.objectContaining(settings),
  );
  await click('#next button');
  const unchanged = expect.objectContaining({ mode: 'frames', endAssetId: null, referenceAssetIds: [] });
  expect(runTool).toHaveBeenLastCalledWith(expect.anything(), { id: 'next' }, 'video', unchanged);
  await close();
});
