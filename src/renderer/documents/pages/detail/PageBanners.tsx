import { type ReactNode, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import type { PageRecord } from '../../../../shared/channels/pages.ts';
import { isPageRevisionConflict } from '../../../../shared/pages/pageSaveConflict.ts';
import { Avatar, Button } from '../../../ui/index.ts';
import { resolvePageConflict } from '../pageCommands.ts';
import { pages } from '../state/index.ts';
import styles from './PageDetail.module.css';

/** Who else writes, and what becomes of words that could not be saved. */
export function PageBanners({ page }: { page: PageRecord | null }) {
  const { t } = useTranslation('pages');
  const { contentSaveStatus, editLeaseStatus, editLeaseError, editLeaseHolder, isUnkept } = useStore(pages.store);
  if (contentSaveStatus === 'conflict') return <SaveConflict page={page} />;
  if (isUnkept) return <Banner role="alert" title={t('saving.conflict')} detail={t('unkept')} />;
  if (editLeaseStatus === 'locked' && editLeaseHolder?.heldByCurrentUser)
    return <Banner title={t('lease.lockedByYou')} detail={t('lease.lockedByYouDetail')} />;
  if (editLeaseStatus === 'locked') {
    const name = editLeaseHolder?.displayName ?? editLeaseHolder?.email ?? '';
    return (
      <Banner
        picture={<Avatar name={name || '?'} picture={editLeaseHolder?.avatarDataUrl ?? null} />}
        title={name ? t('lease.lockedBy', { name }) : t('lease.lockedBySomebody')}
        detail={t('lease.lockedDetail')}
      />
    );
  }
  if (editLeaseError && editLeaseStatus === 'view-only')
    return <Banner detail={t(editLeaseError === 'page_edit_forbidden' ? 'forbidden' : 'lease.refused')} />;
  return null;
}

function Banner({
  title,
  detail,
  picture,
  role = 'status',
  children,
}: {
  title?: string;
  detail: string;
  picture?: ReactNode;
  role?: 'status' | 'alert';
  children?: ReactNode;
}) {
  return (
    <section className={styles.banner} role={role}>
      {picture}
      <div>
        {title && <strong>{title}</strong>}
        <p>{detail}</p>
      </div>
      {children}
    </section>
  );
}

function SaveConflict({ page }: { page: PageRecord | null }) {
  const { t } = useTranslation('pages');
  const { contentSaveError: error, isUnkept } = useStore(pages.store);
  const [isBusy, setBusy] = useState(false);
  const isNewer = isPageRevisionConflict(error);
  const title = isNewer ? 'newer' : error === 'page_edit_locked' ? 'locked' : 'gone';
  const choose = (choice: 'mine' | 'theirs' | 'copy') => async () => {
    setBusy(true);
    await resolvePageConflict(choice, page);
    setBusy(false);
  };
  return (
    <Banner role="alert" title={t(`conflict.${title}`)} detail={t(isUnkept ? 'unkept' : 'conflict.detail')}>
      <Button size="sm" variant="primary" disabled={isBusy} onClick={choose('copy')}>
        {t('conflict.keepBoth')}
      </Button>
      {isNewer && (
        <Button size="sm" disabled={isBusy} onClick={choose('mine')}>
          {t('conflict.keepMine')}
        </Button>
      )}
      {title !== 'gone' && (
        <Button size="sm" disabled={isBusy} onClick={choose('theirs')}>
          {t('conflict.takeTheirs')}
        </Button>
      )}
    </Banner>
  );
}
