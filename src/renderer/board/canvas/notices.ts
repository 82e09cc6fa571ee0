import { type TextKey, textOf } from '../../locales/index.ts';
import { addToast, type Toast } from '../../ui/index.ts';

/** Shows a toast. A new toast replaces an earlier one with the same text. */
export function showBoardNotice(
  text: TextKey,
  toast: Omit<Toast, 'message'> = {},
  values?: Record<string, unknown>,
): void {
  addToast({ replaceKey: text, ...toast, message: textOf(text, values) });
}
