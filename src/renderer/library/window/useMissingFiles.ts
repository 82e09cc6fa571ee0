import { useEffect } from 'react';
import { messageOf } from '../../../shared/errors/codedError.ts';
import { invokeMain } from '../../bridge/index.ts';
import { i18n } from '../../locales/index.ts';
import { addToast } from '../../ui/index.ts';
import { removeItems } from './itemCommands.ts';

/**
 * Offers to remove items whose files were deleted from this computer. The library window is created at every start, but
 * hidden, so the check only runs once the user opens it.
 */
export function useMissingFiles(): void {
  useEffect(() => {
    const ending = new AbortController();
    const look = async () => {
      ending.abort();
      const { brokenIds, count } = await invokeMain('library:scan-broken-items');
      if (!count) return;
      addToast({
        type: 'warning',
        message: i18n.t('library:filesMissing', { count }),
        duration: 0,
        replaceKey: 'library-files-missing',
        actions: [{ label: i18n.t('library:remove'), onClick: () => removeItems(brokenIds.map((id) => ({ id }))) }],
      });
    };
    const onUse = () =>
      look().catch((error) => console.warn('[library] the files could not be looked through:', messageOf(error)));
    for (const use of ['pointermove', 'keydown']) addEventListener(use, onUse, { signal: ending.signal });
    return () => ending.abort();
  }, []);
}
