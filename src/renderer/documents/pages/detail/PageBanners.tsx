import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import type { PageRecord } from '../../../../shared/channels/pages.ts';
import { PAGE_REVISION_CONFLICT_CODE } from '../../../../shared/pages/pageSaveConflict.ts';
import { DocumentBanners } from '../../items/status/DocumentBanners.tsx';
import { resolvePageConflict } from '../pageCommands.ts';
import { pages } from '../state/index.ts';

const ERRORS = { conflict: PAGE_REVISION_CONFLICT_CODE, locked: 'page_edit_locked', forbidden: 'page_edit_forbidden' };

export function PageBanners({ page, canEdit }: { page: PageRecord | null; canEdit: boolean }) {
  const { t } = useTranslation('pages');
  const state = useStore(pages.store);
  return (
    <DocumentBanners
      state={state}
      canEdit={canEdit}
      errors={ERRORS}
      words={{
        lockedByYou: t('lease.lockedByYou'),
        newer: t('conflict.newer'),
        locked: t('conflict.locked'),
        gone: t('conflict.gone'),
        keepBoth: t('conflict.keepBoth'),
      }}
      resolveConflict={(choice) => resolvePageConflict(choice, page)}
    />
  );
}
