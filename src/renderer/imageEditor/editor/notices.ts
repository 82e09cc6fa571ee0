import type { Size } from '../../../shared/board/model.ts';
import { IMAGE_DOC_MAX_SIDE } from '../../../shared/imageEditor/imageDocument.ts';
import { type TextKey, textOf } from '../../locales/index.ts';
import { addToast, type Toast } from '../../ui/index.ts';

export function notifyEditor(message: TextKey, toast: Partial<Toast> = {}): void {
  addToast({ message: textOf(message), ...toast });
}

/** Returns false and notifies the user if a document of this size could not be saved. */
export function checkDocumentSize({ width, height }: Size): boolean {
  const isPossible = Math.max(width, height) <= IMAGE_DOC_MAX_SIDE;
  if (!isPossible) {
    addToast({ type: 'warning', message: textOf('imageEditor:notices.tooLarge', { max: IMAGE_DOC_MAX_SIDE }) });
  }
  return isPossible;
}
