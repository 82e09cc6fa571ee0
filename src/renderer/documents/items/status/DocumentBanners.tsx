import { type ReactNode, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { confirmDiscard } from '../../../platform/drafts/confirmDiscard.ts';
import { Avatar, Button, confirm } from '../../../ui/index.ts';
import { type DocumentKind, isDocumentEditable, type SessionState } from '../session/documentKind.ts';
import styles from './DocumentStatus.module.css';

export type ConflictChoice = 'mine' | 'theirs' | 'copy';

export interface DocumentBannersProps {
  state: SessionState;
  /** False if the account may only read the document. */
  canEdit: boolean;
  errors: Pick<DocumentKind<unknown>['errors'], 'conflict' | 'locked'> & { forbidden: string };
  /** The texts that name the kind of document. */
  words: { lockedByYou: string; newer: string; locked: string; gone: string; keepBoth: string };
  resolveConflict: (choice: ConflictChoice) => Promise<void>;
}

/** Shows who else is editing the open document, and asks what to do with changes that could not be saved. */
export function DocumentBanners({ state, canEdit, errors, words, resolveConflict }: DocumentBannersProps) {
  const { t } = useTranslation('pages');
  const { contentSaveStatus, editLeaseStatus, editLeaseError, editLeaseHolder, isUnkept } = state;
  if (contentSaveStatus === 'conflict') {
    const { contentSaveError: error } = state;
    const reason = error?.includes(errors.conflict) ? 'newer' : error === errors.locked ? 'locked' : 'gone';
    // Without the right to edit, the user can still read the version of the others.
    const hasOtherVersion = reason !== 'gone' || error === errors.forbidden;
    return (
      <SaveConflict
        reason={reason}
        hasOtherVersion={hasOtherVersion}
        isUnkept={isUnkept}
        words={words}
        resolveConflict={resolveConflict}
      />
    );
  }
  if (isUnkept) return <Banner role="alert" title={t('saving.conflict')} detail={t('unkept')} />;
  if (editLeaseStatus === 'locked' && editLeaseHolder?.heldByCurrentUser)
    return (
      <Banner
        title={words.lockedByYou}
        detail={t(isDocumentEditable(state) ? 'lease.lockedByYouUnsent' : 'lease.lockedByYouDetail')}
      />
    );
  if (editLeaseStatus === 'locked') {
    const name = editLeaseHolder?.displayName ?? editLeaseHolder?.email ?? '';
    return (
      <Banner
        picture={<Avatar name={name || '?'} picture={editLeaseHolder?.avatarDataUrl ?? null} />}
        title={name ? t('lease.lockedBy', { name }) : t('lease.lockedBySomebody')}
        detail={t(canEdit ? 'lease.lockedDetail' : 'lease.lockedReaderDetail')}
      />
    );
  }
  if (editLeaseError && editLeaseStatus === 'view-only')
    return <Banner detail={t(editLeaseError === errors.forbidden ? 'forbidden' : 'lease.refused')} />;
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

function SaveConflict({
  reason,
  hasOtherVersion,
  isUnkept,
  words,
  resolveConflict,
}: Pick<DocumentBannersProps, 'words' | 'resolveConflict'> & {
  reason: 'newer' | 'locked' | 'gone';
  hasOtherVersion: boolean;
  isUnkept: boolean;
}) {
  const { t } = useTranslation('pages');
  const [isBusy, setBusy] = useState(false);
  /** Nobody can go back to the version that is overwritten, and the user hasn't seen it. */
  const confirmOverwrite = () =>
    confirm({
      title: t('conflict.overwriteQuestion'),
      message: t('conflict.overwriteDetail'),
      confirmLabel: t('conflict.keepMine'),
      danger: true,
    });
  const questions = { mine: confirmOverwrite, theirs: confirmDiscard, copy: async () => true };
  const choose = (choice: ConflictChoice) => async () => {
    setBusy(true);
    if (await questions[choice]()) await resolveConflict(choice);
    setBusy(false);
  };
  return (
    <Banner role="alert" title={words[reason]} detail={t(isUnkept ? 'unkept' : 'conflict.detail')}>
      <Button size="sm" variant="primary" disabled={isBusy} onClick={choose('copy')}>
        {words.keepBoth}
      </Button>
      {reason === 'newer' && (
        <Button size="sm" disabled={isBusy} onClick={choose('mine')}>
          {t('conflict.keepMine')}
        </Button>
      )}
      {hasOtherVersion && (
        <Button size="sm" disabled={isBusy} onClick={choose('theirs')}>
          {t('conflict.takeTheirs')}
        </Button>
      )}
    </Banner>
  );
}
