/*
 * Checks that flattening a group moves an embedded object and its preview picture by the same
 * amount. Both start with the same box, so one expected offset serves for the two.
 */
import { expect, test } from 'vitest';
import type { Box, GroupElement, PassthroughElement, PictureElement } from '../model/elements.ts';
import { noAnchor } from '../slides/anchors.ts';
import { flattenGroups } from './placement.ts';

const placedAt = (offset: Box) => ({
  id: 'a',
  anchor: noAnchor(),
  transform: { offset, rot: 0, flipH: false, flipV: false },
});

test('the picture of an embedded object moves and grows with its group', () => {
  const box = { x: 10, y: 10, cx: 20, cy: 20 };
  const picture: PictureElement = { ...placedAt(box), type: 'picture', mediaRef: 'sheet.png' };
  const object: PassthroughElement = { ...placedAt(box), type: 'passthrough', kind: 'ole', previewPicture: picture };
  const group: GroupElement = {
    ...placedAt({ x: 100, y: 0, cx: 80, cy: 80 }),
    type: 'group',
    childOffset: { x: 0, y: 0, cx: 40, cy: 40 },
    children: [object],
  };
  // The group draws a 40 wide space 80 wide, a scale of 2. The child's center (20, 20) lands on
  // the group's center (140, 40), and half the new size of 40 is subtracted.
  const offset = { x: 120, y: 20, cx: 40, cy: 40 };
  expect(flattenGroups([group])).toMatchObject([{ transform: { offset }, previewPicture: { transform: { offset } } }]);
});
