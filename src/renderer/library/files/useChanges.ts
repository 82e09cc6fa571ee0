import { useRef } from 'react';
import { codeOf } from '../../../shared/errors/codedError.ts';
import { STALE_LIST_CODES } from '../../../shared/fileLibrary/libraryFiles.ts';
import { addToast } from '../../ui/index.ts';
import { libraryErrorText } from './libraryCalls.ts';

export type Change = (work: () => Promise<unknown>) => Promise<boolean>;

/**
 * Runs one change at a time and shows an error if it fails. The list is reloaded in both cases, because a failure often
 * means that it was out of date.
 */
export function useChanges(reload: () => Promise<void>): Change {
  const isBusy = useRef(false);
  return async (work) => {
    if (isBusy.current) return false;
    isBusy.current = true;
    try {
      await work();
      return true;
    } catch (error) {
      const code = codeOf(error);
      const type = STALE_LIST_CODES.includes(code) ? 'warning' : 'error';
      addToast({ type, message: libraryErrorText(code), replaceKey: 'file-library' });
      return false;
    } finally {
      isBusy.current = false;
      await reload();
    }
  };
}
