import { MessageCirclePlus } from 'lucide-react';
import type { BoardFeature } from '../../board/features.ts';
import { beginComment, COMMENT_TOOL, commentOn } from './reviewDesk.ts';

/** Comments are pinned to the board by a tool, or to the selected node by an action. */
export const reviewFeature: BoardFeature = {
  id: 'reviews',
  tools: [
    {
      id: COMMENT_TOOL,
      label: 'canvas:tools.comment',
      icon: MessageCirclePlus,
      shortcut: 'C',
      cursor: 'crosshair',
      gesture: beginComment,
      readOnly: true,
    },
  ],
  actions: [
    {
      id: 'comment',
      group: 'edit',
      icon: MessageCirclePlus,
      label: 'canvas:actions.comment',
      shortcut: 'Mod+Alt+M',
      visible: ({ items }) => items.length === 1,
      run: ({ items: [item] }) => item && commentOn(item.id),
    },
  ],
};
