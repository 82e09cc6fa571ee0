import { textOf } from '../../locales/index.ts';
import { addToast } from '../../ui/index.ts';

/** The id of the toast that reports a deleted task or event. */
export const DELETED_TOAST = 'planning-deleted';

/** Pass `undo` where the screen has no undo button. */
export function showDeleted(name: string, undo?: () => void): void {
  addToast({
    type: 'success',
    message: textOf('canvas:planning.deleted', { name }),
    replaceKey: DELETED_TOAST,
    ...(undo && { actions: [{ label: textOf('common:actions.undo'), onClick: undo }] }),
  });
}
