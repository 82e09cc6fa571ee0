import { textOf } from '../../locales/index.ts';
import { addToast } from '../../ui/index.ts';

/** The id of the toast that reports a deleted task or event. */
export const DELETED_TOAST = 'planning-deleted';

interface Deletion {
  /** The number of tasks that were deleted with their group. */
  subtasks?: number;
  /** Pass it where the screen has no undo button. */
  undo?: () => void;
}

export function showDeleted(name: string, { subtasks = 0, undo }: Deletion = {}): void {
  addToast({
    type: 'success',
    message:
      subtasks > 0
        ? textOf('canvas:planning.deletedGroup', { name, count: subtasks })
        : textOf('canvas:planning.deleted', { name }),
    replaceKey: DELETED_TOAST,
    ...(undo && { actions: [{ label: textOf('common:actions.undo'), onClick: undo }] }),
  });
}
