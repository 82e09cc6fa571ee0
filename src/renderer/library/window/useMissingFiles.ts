import { useEffect } from 'react';
import { messageOf } from '../../../shared/errors/codedError.ts';
import { invokeMain } from '../../bridge/index.ts';
import { i18n } from '../../locales/index.ts';
import { addToast } from '../../ui/index.ts';
import { removeItems } from './itemCommands.ts';

/** The list comes first. */
const LOOK_AFTER_MS = 4_000;

/** Offers to remove items whose files somebody has deleted from this computer. */
export function useMissingFiles(): void {
  useEffect(() => {
    const look = async () => {
      const { brokenIds, count } = await invokeMain('library:scan-broken-items');
      if (!count) return;
      addToast({
        ...{ type: 'warning', message: i18n.t('library:filesMissing', { count }), duration: 0 },
        ...{ replaceKey: 'library-files-missing' },
        actions: [{ label: i18n.t('library:remove'), onClick: () => removeItems(brokenIds.map((id) => ({ id }))) }],
      });
    };
    const timer = setTimeout(
      () => look().catch((error) => console.warn('[library] the files could not be looked through:', messageOf(error))),
      LOOK_AFTER_MS,
    );
    return () => clearTimeout(timer);
  }, []);
}
