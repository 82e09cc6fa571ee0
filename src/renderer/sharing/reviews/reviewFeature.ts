import { MessageCirclePlus } from 'lucide-react';
import type { BoardFeature } from '../../board/features.ts';
import { beginComment, COMMENT_TOOL, commentOn } from './reviewUi.ts';

/** Adds a tool that pins comments to the board, and an action that comments on the selected node. */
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
