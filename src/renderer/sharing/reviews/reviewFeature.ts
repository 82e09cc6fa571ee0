import { MessageCirclePlus } from 'lucide-react';
import type { BoardFeature } from '../../board/features.ts';
import { hasAccessTo } from '../../project/access/hasAccessTo.ts';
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
      isAllowed: ({ board }) => hasAccessTo(board),
    },
  ],
  actions: [
    {
      id: 'comment',
      group: 'edit',
      icon: MessageCirclePlus,
      label: 'canvas:actions.comment',
      shortcut: 'Mod+Alt+M',
      visible: ({ canvas, items }) => items.length === 1 && hasAccessTo(canvas.board),
      run: ({ items: [item] }) => item && commentOn(item.id),
    },
  ],
};
