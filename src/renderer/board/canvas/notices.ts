import { type TextKey, textOf } from '../../locales/index.ts';
import { addToast, type Toast } from '../../ui/index.ts';

/** A word beside the work. One of a kind is shown at a time. */
export function tellBoard(text: TextKey, toast: Omit<Toast, 'message'> = {}, values?: Record<string, unknown>): void {
  addToast({ replaceKey: text, ...toast, message: textOf(text, values) });
}
