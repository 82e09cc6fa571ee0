// @vitest-environment jsdom
import { FabricImage } from 'fabric';
import { act } from 'react';
import { expect, test, vi } from 'vitest';
import { createStore } from 'zustand';
import { openTestScreen, typeInto } from '../../../ui/testScreen.ts';
import type { Workspace } from '../editor/createWorkspace.ts';
import { WorkspaceContext } from '../workspaceContext.ts';
import { CalibrateDialog } from './CalibrateDialog.tsx';
import { CropDialog } from './CropDialog.tsx';

// The translation function returns its key, so the tests find buttons and regions by keys such as
// "scale.set".
vi.mock('react-i18next', () => ({ useTranslation: () => ({ t: String }) }));

/**
 * The line is 100 pixels long, so a typed length of 3600 mm gives 36 mm per pixel.
 */
const LINE = [
  { x: 0, y: 0 },
  { x: 100, y: 0 },
];

/**
 * Opens one of the two dialogs in a workspace that has only the members these tests need. The set
 * openDialogs is returned so that a test can accept the dialogs from outside, as the workspace
 * would.
 */
async function openDialog(name: 'scale' | 'crop') {
  // The image gets its size here and does not depend on loading a file. The crop cases start from
  // this width of 100.
  const element = Object.assign(new Image(100, 100), { src: 'photo.png' });
  const photo = new FabricImage(element, { id: 'photo' });
  const setMeasure = vi.fn();
  const surface = {
    page: () => ({ width: 800, height: 600, measure: { unit: 'mm' } }),
    ownObjects: () => [photo],
    commit() {},
  };
  // chooseTool does nothing, so the calibration line stays in the store for the whole test.
  const editor = { store: createStore(() => ({ calibrating: LINE })), chooseTool() {} };
  const openDialogs = new Set<() => void>();
  const workspace = { surface, editor, setMeasure, openDialogs, session: { noteInput() {} } } as unknown as Workspace;
  const opened = await openTestScreen(
    <WorkspaceContext value={workspace}>
      {name === 'scale' ? <CalibrateDialog /> : <CropDialog image={photo} onClose={() => {}} />}
    </WorkspaceContext>,
  );
  return { ...opened, photo, setMeasure, openDialogs };
}

const press = (label: string) =>
  act(async () => [...document.querySelectorAll('button')].find((button) => button.textContent === label)?.click());

/**
 * Sends the key to the crop area with Shift held. The event has to bubble to reach the handlers of
 * React, which listens at the root.
 */
const pressKey = (key: string) => {
  const region = document.querySelector('[aria-label="picture.cropArea"]');
  const event = new KeyboardEvent('keydown', { key, shiftKey: true, bubbles: true });
  return act(async () => void region?.dispatchEvent(event));
};

/** The page becomes read-only, and this accepts everything before. */
const lockPage = async (openDialogs: Set<() => void>) => {
  for (const accept of openDialogs) accept();
};

// The number is how often the scale may be set in total, including the unmount that follows each
// way of leaving. In the first case nothing happens before the unmount, so the unmount itself has
// to accept the value.
test.each<[string, (openDialogs: Set<() => void>) => Promise<void>, number]>([
  ['sets the typed scale when the page is left', async () => {}, 1],
  ['sets the typed scale once before the page becomes read-only', lockPage, 1],
  ['sets the typed scale once when the user confirms it', () => press('scale.set'), 1],
  ['keeps the scale when the user cancels', () => press('common:actions.cancel'), 0],
])('%s', async (_case, leave, times) => {
  const { close, setMeasure, openDialogs } = await openDialog('scale');
  const field = document.querySelector('input');
  if (field) await typeInto(field, '3600');
  await leave(openDialogs);
  // Unmounting comes after confirming, cancelling or locking, so this also checks that a dialog
  // does not accept a second time, or after a cancel.
  close();
  expect(setMeasure).toHaveBeenCalledTimes(times);
  if (times) expect(setMeasure.mock.lastCall).toMatchObject([{ mmPerPx: 36 }, LINE]);
});

// The number is the final width of the photo. One step with the left arrow makes the crop area one
// pixel narrower, from 100 to 99, and only cancelling keeps 100.
test.each([
  ['crops the image to the chosen part when the page is left', async () => {}, 99],
  ['crops the image when the user presses Enter', () => pressKey('Enter'), 99],
  ['keeps the image when the user cancels', () => press('common:actions.cancel'), 100],
])('%s', async (_case, leave, width) => {
  const { close, photo } = await openDialog('crop');
  await pressKey('ArrowLeft');
  await leave();
  close();
  expect(photo.width).toBeCloseTo(width);
});
