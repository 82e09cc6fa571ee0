/*
 * Checks the pure function shiftOptions with fixed sizes, so no layout or browser is needed. Each
 * case gives a view, positions that replace the defaults, the width of the buttons and the
 * expected shifts in pixels.
 */
import { expect, test } from 'vitest';
import { VR_VIEWER_DEFAULT_OVERLAY_POSITIONS } from '../../../../shared/vr/vrProjectSchema.ts';
import { shiftOptions } from './optionShifts.ts';

const CONTROLS = { width: 190, height: 40 };
const moved = { globalGroupButtons: { x: 0.2, y: 0.5 }, globalToggleButtons: { x: 0.8, y: 0.5 } };

test.each([
  ['leaves short names beside the controls', { width: 1280, height: 720 }, {}, 300, { globalGroupButtons: 0 }],
  ['moves long names above the controls', { width: 768, height: 1024 }, {}, 460, { globalGroupButtons: -48 }],
  [
    'moves groups apart that were beside each other on a wide screen',
    { width: 360, height: 740 },
    moved,
    300,
    { globalGroupButtons: 0, globalToggleButtons: -48 },
  ],
])('%s', (_, view, positions, width, shifts) => {
  const sizes = new Map([
    ['viewControls', CONTROLS],
    ['globalGroupButtons', { width, height: 40 }],
    ...('globalToggleButtons' in positions ? [['globalToggleButtons', { width, height: 40 }] as const] : []),
  ]);
  // A shift of -48 is the height of 40 plus the gap of 8, upwards. Elements without a size in the
  // map take no space.
  expect(shiftOptions(view, { ...VR_VIEWER_DEFAULT_OVERLAY_POSITIONS, ...positions }, sizes)).toEqual(shifts);
});
