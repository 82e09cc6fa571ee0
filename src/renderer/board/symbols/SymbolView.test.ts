// @vitest-environment jsdom
import { expect, test, vi } from 'vitest';
import type { Brush } from '../canvas/far/brush.ts';
import type { SceneItem } from '../canvas/scene.ts';
import { stickerView } from '../nodes/sticker/StickerNode.tsx';

// Checks the far view of a symbol with a fake brush, whose `picture` returns an icon at once, so
// the callback that renders the real one never runs.
test('a board that is zoomed far out shows the icon of a symbol in its color', () => {
  const surface = { drawImage: vi.fn(), fillRect: vi.fn() };
  const picture = vi.fn(() => 'icon');
  const brush = { surface, colors: { ink: '#222' }, scale: 0.1, picture } as unknown as Brush;
  const data = { stickerShape: 'symbol', symbolId: 'sofa', color: '#c0392b' };
  const place = { x: 100, y: 0, width: 200, height: 100 };
  stickerView.paint(brush, {
    id: 's',
    ...place,
    node: { id: 's', type: 'stickerNode', position: place, data },
  } as SceneItem);
  expect(picture).toHaveBeenCalledWith('symbol sofa #c0392b', expect.any(Function));
  // The shorter side is 100, so the icon is 78 wide and starts at 100 + (200 - 78) / 2 = 161.
  expect(surface.drawImage).toHaveBeenCalledExactlyOnceWith('icon', 161, 0, 78, 78);
});
