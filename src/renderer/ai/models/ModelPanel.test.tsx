// @vitest-environment jsdom
import { MantineProvider } from '@mantine/core';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import type { SceneItem } from '../../board/canvas/scene.ts';

// React's `act` logs warnings unless this global is true. It is set before the first render.
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });
// jsdom has no `matchMedia`, which Mantine's provider calls when it mounts.
vi.stubGlobal('matchMedia', () => ({ matches: false, addEventListener() {}, removeEventListener() {} }));

/**
 * `vi.mock` calls are hoisted above the imports, so the mocks that their factories use have to be
 * created just as early.
 */
const { runTool, uploadReviewPhoto } = vi.hoisted(() => ({ runTool: vi.fn(), uploadReviewPhoto: vi.fn() }));
vi.mock('../../board/canvas/CanvasContext.ts', () => ({ useCanvas: () => ({ assets: {}, board: { boardId: 'b' } }) }));
vi.mock('../../bridge/index.ts', async (original) => ({
  ...(await original<object>()),
  currentExpectedUserId: () => 'user',
}));
vi.mock('../../project/pictures/reviewPhotos.ts', () => ({ uploadReviewPhoto }));
vi.mock('../board/runTool.ts', () => ({ runTool }));
vi.mock('../kit/page/openToolWith.ts', () => ({ openToolWith: vi.fn() }));
vi.mock('../kit/source/PictureGrid.tsx', () => ({ Thumbnail: () => null }));
// Returns the id unchanged, so the uploaded `left` can be recognised in the settings at the end.
vi.mock('../kit/source/sourcePicture.ts', () => ({ settingsPictureFor: async (id: string) => id }));

import { ModelPanel } from './ModelPanel.tsx';

const item = { id: 'n', node: { id: 'n', type: 'mediaNode', data: { assetId: 'front' } } } as unknown as SceneItem;

async function openPanel() {
  const screen = document.body.appendChild(document.createElement('div'));
  const root = createRoot(screen);
  await act(async () =>
    root.render(
      <MantineProvider>
        <ModelPanel item={item} close={() => {}} />
      </MantineProvider>,
    ),
  );
  return { screen, close: () => act(async () => root.unmount()) };
}

test('keeps a picture that is stored after the panel was closed', async () => {
  // The promise stays open until the test resolves it, which leaves room to close one panel and
  // open another in between.
  const upload = Promise.withResolvers<{ assetId: string }>();
  uploadReviewPhoto.mockReturnValueOnce(upload.promise);
  const first = await openPanel();
  const input = first.screen.querySelector<HTMLInputElement>('input[type="file"]') as HTMLInputElement;
  // The `files` list of an input can't be filled by assigning an array, so a property on the
  // element itself shadows it.
  Object.defineProperty(input, 'files', { value: [new File([], 'left.png')] });
  await act(async () => input.dispatchEvent(new Event('change', { bubbles: true })));
  await first.close();

  const { screen } = await openPanel();
  const make = [...screen.querySelectorAll('button')].at(-1) as HTMLButtonElement;
  // The new panel is already busy, which shows that `saving` outlived the first one.
  expect(make.disabled).toBe(true);
  // This finishes the `choose` call of the closed panel. Its result has to enable the button here,
  // or the click below would do nothing.
  await act(async () => upload.resolve({ assetId: 'left' }));
  await act(async () => make.click());
  expect(runTool.mock.lastCall?.[3]).toMatchObject({ views: { left: { assetId: 'left' } } });
});
