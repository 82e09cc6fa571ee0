// @vitest-environment jsdom
import { act } from 'react';
import { expect, test, vi } from 'vitest';
import type { BoardNode } from '../../../../shared/board/model.ts';
import type { SceneItem } from '../../../board/canvas/scene.ts';
import { openTestScreen } from '../../../ui/testScreen.ts';
import type { PictureDockProps } from './PictureDock.tsx';

const { runTool } = vi.hoisted(() => ({ runTool: vi.fn() }));
// The dock reads `board.boardId` while it renders, so the canvas needs a board even though nothing
// is stored on it.
vi.mock('../../../board/canvas/CanvasContext.ts', () => ({
  useCanvas: () => ({ assets: {}, board: { boardId: 'b' } }),
}));
// Shows two pictures in one dock at the same time, so choices that leak from one to the other
// become visible. Choosing on the board is immediate here: it fills the open inputs with the lamp.
vi.mock('./PictureDock.tsx', () => ({
  PictureDock: ({ children }: Pick<PictureDockProps, 'children'>) =>
    ['photo', 'next'].map((id) => (
      <div key={id} id={id}>
        {children({ id } as SceneItem, ({ open, fill }) => fill({ id: 'lamp' } as BoardNode, open))}
      </div>
    )),
}));
vi.mock('../../../board/nodes/picture/finalPicture.ts', () => ({
  finalNodeOf: async (_: unknown, node: object) => node,
}));
// Each step passes the id on unchanged, so the node 'lamp' ends up as the asset 'lamp' in the
// settings.
vi.mock('../../kit/source/sourcePicture.ts', () => ({
  sourceOfNode: async (_: unknown, { id }: BoardNode) => ({ assetId: id }),
  referencePicture: async (picture: object) => picture,
  settingsPictureFor: async (assetId: string) => assetId,
}));
// Both input mocks render a button with the same attribute, so one selector works in either mode.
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

const PICKED = '[data-pick]';
/**
 * The button right after the input is the one for choosing on the board. It exists only while the
 * input has room, which is the case before the first pick.
 */
const SELECTED_ON_BOARD = '[data-pick] + button';

test.each([
  ['the end frame', 'frames', PICKED, { mode: 'frames', endAssetId: 'end' }],
  [
    'references, with a model that supports them',
    'references',
    PICKED,
    { mode: 'references', referenceAssetIds: ['sofa'] },
  ],
  ['an end frame from the board', 'frames', SELECTED_ON_BOARD, { mode: 'frames', endAssetId: 'lamp' }],
  ['a reference from the board', 'references', SELECTED_ON_BOARD, { mode: 'references', referenceAssetIds: ['lamp'] }],
])('creates a video with %s, which the next picture does not get', async (_, mode, input, settings) => {
  const { screen, close } = await openTestScreen(<VideoDock menu={null} close={() => {}} />);
  // Takes the first match on the screen, which belongs to 'photo' unless the selector names the
  // other picture.
  const click = (selector: string) => act(async () => screen.querySelector<HTMLElement>(selector)?.click());
  await click(`input[value="${mode}"]`);
  await click(input);
  // The first button of a picture is a camera move, which starts the video.
  await click('button');
  // Checks the last call because the mock is not cleared between the cases.
  expect(runTool).toHaveBeenLastCalledWith(
    expect.anything(),
    { id: 'photo' },
    'video',
    expect.objectContaining(settings),
  );
  await click('#next button');
  // These are the defaults. The second picture must get them although the first one has just been
  // given an end frame or a reference.
  const unchanged = expect.objectContaining({ mode: 'frames', endAssetId: null, referenceAssetIds: [] });
  expect(runTool).toHaveBeenLastCalledWith(expect.anything(), { id: 'next' }, 'video', unchanged);
  await close();
});
