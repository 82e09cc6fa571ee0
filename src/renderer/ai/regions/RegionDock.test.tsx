// @vitest-environment jsdom
import { act } from 'react';
import { expect, test, vi } from 'vitest';
import type { SceneItem } from '../../board/canvas/scene.ts';
import { openTestScreen, typeInto } from '../../ui/testScreen.ts';
import type { DockPanelProps } from '../tools/registry.ts';

// jsdom has no `createImageBitmap`. The dock only reads the size and closes the bitmap, so this is
// enough.
vi.stubGlobal('createImageBitmap', async () => ({ width: 1, height: 1, close() {} }));

/**
 * The `vi.mock` calls run before the imports, so the mock they refer to has to be hoisted with
 * them.
 */
const { startRegionEdit } = vi.hoisted(() => ({
  startRegionEdit: vi.fn(async (..._: unknown[]) => ({ jobId: 'job' })),
}));
vi.mock('../../board/canvas/CanvasContext.ts', () => ({ useCanvas: () => ({ board: { boardId: 'b' } }) }));
vi.mock('../../project/index.ts', () => ({ openBoards: { get: () => ({ assets: {} }) } }));
// Hands the same node to every dock, so a reopened dock finds the request of the first one.
vi.mock('../board/dock/PictureDock.tsx', () => ({
  PictureDock: ({ children }: { children: (item: SceneItem) => unknown }) =>
    children({ id: 'n', node: { id: 'n', data: {} } } as SceneItem),
}));
vi.mock('../kit/source/sourcePicture.ts', () => ({
  sourceOfNode: async () => ({ assetId: 'a' }),
  readPhoto: () => null,
}));
vi.mock('../kit/mask/largePicture.ts', () => ({ readLargePicture: async () => new Blob() }));
vi.mock('./selectItem.ts', () => ({ outlineOf: async () => null }));
// With a single item, the dock falls back to it and shows the form without a choice.
vi.mock('./useAnalysis.ts', () => ({ useAnalysis: () => ({ items: [{ id: 'sofa', label: 'Sofa' }], step: null }) }));
vi.mock('./startRegionEdit.ts', () => ({ startRegionEdit }));

import { aiJobs } from '../run/jobs.ts';
import { RegionDock } from './RegionDock.tsx';

const openDock = () => openTestScreen(<RegionDock {...({} as DockPanelProps)} />);

test('keeps the request until the server has accepted it', async () => {
  const { screen } = await openDock();
  // The text field follows the select in the form, so it is the last input.
  const field = [...screen.querySelectorAll('input')].at(-1) as HTMLInputElement;
  await typeInto(field, 'in green');
  // Left open so that the second submit falls into the time in which the first edit is still being
  // prepared.
  const started = Promise.withResolvers<{ jobId: string }>();
  startRegionEdit.mockReturnValueOnce(started.promise);
  await act(async () => screen.querySelector<HTMLButtonElement>('[type="submit"]')?.click());
  // A click on the board deselects the picture, and the user returns to it while the edit is still being prepared.
  const reopened = await openDock();
  await act(async () => reopened.screen.querySelector<HTMLButtonElement>('[type="submit"]')?.click());
  reopened.close();
  // The edit has started, but the text must stay because nothing has confirmed the job yet.
  await act(async () => started.resolve({ jobId: 'job' }));
  expect(startRegionEdit).toHaveBeenCalledOnce();
  expect(field.value).toBe('in green');
  aiJobs.registerPendingJob({ id: 'job', tempTaskId: 'run_1', boardId: 'b' });
  // The answer is lost. The user sends the same job again with "Retry" on the picture.
  await act(async () => aiJobs.noteUnconfirmed('job', 'offline'));
  expect(field.value).toBe('in green');
  // Only now may the field be emptied, as its text is still the one that was sent.
  await act(async () => aiJobs.noteAccepted('job'));
  expect(field.value).toBe('');
});
