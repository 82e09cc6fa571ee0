import { type TextKey, textOf } from '../../locales/index.ts';
import { addToast, type Toast } from '../../ui/index.ts';

export function notifyEditor(message: TextKey, toast: Partial<Toast> = {}): void {
  addToast({ message: textOf(message), ...toast });
}
