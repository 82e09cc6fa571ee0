/*
 * Checks which surfaces an automatic selection leaves out, and which reason is given when it
 * leaves out none. All cases share one valid floor request, and each replaces only the top-level
 * fields that it names, so a changed `analysis` has to repeat its other values.
 */
import { expect, it } from 'vitest';
import { resolveExclusionContext } from './exclusion.ts';

const mask = new Uint8Array(1);
const [wall, floor] = [
  { surface: 'wall', mask },
  { surface: 'floor', mask },
];
/**
 * The radius follows from the longer side: 2 * 2048 / 1024 = 4. `alpha` needs 2048 * 1 entries, so
 * the mask with one entry fails the size check.
 */
const found: Parameters<typeof resolveExclusionContext>[0] = {
  ...{ sourceImage: 'photo', surfaceType: 'floor', size: { width: 2048, height: 1 }, alpha: new Uint8Array(2048) },
  analysis: { status: 'ready', sourceImage: 'photo', elements: [wall, floor] },
};

it.each<[string, Partial<typeof found>, object]>([
  ['other surfaces', {}, { reason: null, radius: 4, elements: [wall] }],
  ['nothing if it is switched off', { enabled: false }, { reason: 'off' }],
  ['nothing of another picture', { sourceImage: 'other' }, { reason: 'source' }],
  ['nothing from a rug', { surfaceType: 'rug' }, { reason: 'surface' }],
  ['nothing from a mask of another size', { alpha: mask }, { reason: 'alignment' }],
  [
    'nothing if a mask is missing',
    { analysis: { ...found.analysis, elements: [wall, floor, { surface: 'ceiling', mask: null }] } },
    { reason: 'masks', radius: 0, elements: [] },
  ],
])('excludes %s', (_, changes, expected) => {
  expect(resolveExclusionContext({ ...found, ...changes })).toMatchObject(expected);
});
