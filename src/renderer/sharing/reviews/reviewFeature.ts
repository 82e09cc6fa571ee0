import { MessageCirclePlus } from 'lucide-react';
import type { BoardFeature } from '../../board/features.ts';
import type { OpenBoard } from '../../board/store/openBoard.ts';
import { canEditProjectItems } from '../../project/access/editRights.ts';
import { projects } from '../../project/index.ts';
import { findBoard } from '../../project/state/projectsState.ts';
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
      isAllowed: ({ board }) => canCommentOn(board),
    },
  ],
  actions: [
    {
      id: 'comment',
      group: 'edit',
      icon: MessageCirclePlus,
      label: 'canvas:actions.comment',
      shortcut: 'Mod+Alt+M',
      visible: ({ canvas, items }) => items.length === 1 && canCommentOn(canvas.board),
      run: ({ items: [item] }) => item && commentOn(item.id),
    },
  ],
};

/** Only editors can comment. They still can while their board is frozen for saving. */
function canCommentOn({ boardId, store }: OpenBoard): boolean {
  return store.getState().editable || canEditProjectItems(findBoard(projects.store.getState().projects, boardId));
}
