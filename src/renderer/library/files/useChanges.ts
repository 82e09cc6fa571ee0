import { useRef } from 'react';
import { codeOf } from '../../../shared/errors/codedError.ts';
import { STALE_LIST_CODES } from '../../../shared/fileLibrary/libraryFiles.ts';
import { addToast } from '../../ui/index.ts';
import { libraryErrorText } from './libraryCalls.ts';

export type Change = (work: () => Promise<unknown>) => Promise<boolean>;

/**
 * Runs the changes one after another and shows an error if one fails. The list is reloaded in both cases, because a
 * failure often means that it was out of date.
 */
export function useChanges(reload: () => Promise<void>): Change {
  const last = useRef<Promise<unknown>>(Promise.resolve());
  return async (work) => {
    // With a slow connection, users start the next change before the last one has finished.
    const done = last.current.then(work);
    last.current = done.catch(() => {}); // The error is shown below.
    try {
      await done;
      return true;
    } catch (error) {
      const code = codeOf(error);
      const type = STALE_LIST_CODES.includes(code) ? 'warning' : 'error';
      addToast({ type, message: libraryErrorText(code), replaceKey: 'file-library' });
      return false;
    } finally {
      await reload();
    }
  };
}
