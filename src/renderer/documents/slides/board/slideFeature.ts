import { PencilRuler, Presentation } from 'lucide-react';
import type { BoardFeature } from '../../../board/features.ts';
import { isDeck } from '../deck/isDeck.ts';
import { copyMarkups } from './copyMarkups.ts';
import { isDrawable, openDrawingFromNode } from './drawOnPicture.ts';
import { SlideLayer } from './SlideLayer.tsx';
import { slideView } from './SlideNode.tsx';
import { slideDialogs } from './slideDialogs.ts';

/** Shows slides on boards as cards, and converts presentations to slides. */
export const slideFeature: BoardFeature = {
  id: 'slides',
  texts: ['slideCards', 'markup'],
  nodeViews: { slideDocumentNode: slideView },
  tools: [
    {
      id: 'slides',
      label: 'slideCards:tool',
      icon: Presentation,
      group: 'insert',
      run: (canvas) => slideDialogs.setState({ open: { kind: 'choose', canvas } }),
    },
  ],
  actions: [
    {
      id: 'draw-on-picture',
      group: 'edit',
      icon: PencilRuler,
      label: 'slideCards:draw',
      visible: ({ items, editable }) => editable && items.length === 1 && items.every(({ node }) => isDrawable(node)),
      run: ({ canvas, items: [item] }) => {
        if (item) void openDrawingFromNode(canvas, item.node);
      },
    },
  ],
  takeFiles(canvas, files, at) {
    const decks = files.filter(isDeck);
    if (decks.length) slideDialogs.setState({ open: { kind: 'decks', canvas, files: decks, at } });
    return files.filter((file) => !isDeck(file));
  },
  copyAttached: copyMarkups,
  Overlay: SlideLayer,
};
