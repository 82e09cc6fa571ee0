import { textOf } from '../../locales/index.ts';
import { addToast, type Toast } from '../../ui/index.ts';

const MAX_NAMES = 3;

/**
 * Shows one message for all files with the same problem. Without it, adding a folder to a full disk would fill the
 * screen with messages. Create a new one for each time the user adds files.
 */
export function createFileNotices(titleOf = (names: string) => names) {
  const batch = crypto.randomUUID();
  const filesByMessage = new Map<string, string[]>();

  return (fileName: string, message: string, toast: Pick<Toast, 'type' | 'duration'> = { type: 'error' }): void => {
    const files = [...(filesByMessage.get(message) ?? []), fileName];
    filesByMessage.set(message, files);
    const more = files.length > MAX_NAMES ? ` +${files.length - MAX_NAMES}` : '';
    const title = titleOf(files.slice(0, MAX_NAMES).join(', ') + more);
    addToast({ ...toast, title, message, replaceKey: `${batch} ${message}` });
  };
}

/** Tells users where their files can go if they drop or paste them where nothing takes them. */
export function showUnusedFiles(action: 'dropped' | 'pasted'): void {
  addToast({ type: 'warning', message: textOf(`common:unusedFiles.${action}`), replaceKey: 'unused-files' });
}

export type FileNotices = ReturnType<typeof createFileNotices>;
