import { DARK_TEXT_COLOR, readableTextColorOn } from '../colors.ts';
import type { NodeTraits } from '../nodeTraits.ts';
import { stickerOf } from './stickerOf.ts';

export const stickerTraits: NodeTraits = {
  resizing: (node) => ({ proportional: stickerOf(node).stickerShape === 'symbol' ? 'always' : 'corners' }),
  growsWith: 'text',
  textColor(node) {
    const { stickerShape, bgColor } = stickerOf(node);
    return stickerShape === 'note' ? readableTextColorOn(bgColor) || DARK_TEXT_COLOR : '';
  },
};
