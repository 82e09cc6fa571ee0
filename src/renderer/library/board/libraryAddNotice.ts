import { textOf } from '../../locales/index.ts';
import type { Toast } from '../../ui/index.ts';

export interface LibraryAddTally {
  total: number;
  success: number;
  /** The number of items that were already in the library. */
  duplicate: number;
}

export interface LibraryAddNotice {
  type: NonNullable<Toast['type']>;
  message: string;
  failed?: true;
}

/** Returns the notification after a selection was saved. The texts of "library" must be loaded before. */
export function libraryAddNotice({ total, success, duplicate }: LibraryAddTally): LibraryAddNotice {
  if (total > 0 && success === total) {
    return { type: 'success', message: textOf('library:savedToLibraryCount', { count: success }) };
  }
  if (total > 0 && duplicate === total) return { type: 'info', message: textOf('library:alreadyInLibrary') };
  const failed = Math.max(0, total - success - duplicate);
  const message = textOf('library:libraryAddSummary', { saved: success, already: duplicate, failed });
  return failed > 0 ? { type: 'warning', message, failed: true } : { type: 'success', message };
}
