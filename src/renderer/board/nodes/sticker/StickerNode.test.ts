// @vitest-environment jsdom
import { expect, test } from 'vitest';
import type { Brush } from '../../canvas/far/brush.ts';
import type { SceneItem } from '../../canvas/scene.ts';
import { stickerView } from './StickerNode.tsx';

test('a board with many items shows callouts in their color', () => {
  const fills: string[] = [];
  const surface = {
    fillStyle: '',
    fillRect() {
      fills.push(this.fillStyle);
    },
  };
  const brush = { surface, colors: { danger: '#b23a2e', canvas: '#fff' }, scale: 1 } as unknown as Brush;
  const place = { x: 0, y: 0, width: 200, height: 100 };
  const data = { stickerShape: 'callout', calloutTone: 'danger' };
  stickerView.paint(brush, {
    id: 's',
    ...place,
    node: { id: 's', type: 'stickerNode', position: place, data },
  } as SceneItem);
  expect(fills).toEqual([expect.stringContaining('#b23a2e'), '#b23a2e']);
});
