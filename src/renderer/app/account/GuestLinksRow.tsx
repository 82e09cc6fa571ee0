import { useEffect } from 'react';
import { useTranslation } from 'react-i18next';
import { useLoaded } from '../../platform/useLoaded.ts';
import { listBoardsWithGuestLinks } from '../../sharing/links/guestLinks.ts';
import { openShareDialog, useShareDialog } from '../../sharing/shareDialogState.ts';
import { Button } from '../../ui/index.ts';
import { SettingsRow } from './SettingsRow.tsx';

/** Lists the boards that have active guest links, so that users don't forget them. */
export function GuestLinksRow() {
  const { t } = useTranslation('share');
  const [boards, reload] = useLoaded(listBoardsWithGuestLinks);
  // Links can be created and revoked in the dialog.
  useEffect(
    () =>
      useShareDialog.subscribe(({ shown }) => {
        if (!shown) void reload();
      }),
    [reload],
  );
  if (boards.status !== 'ready') return null;
  return boards.value.map(({ boardId, canvasId, name, viewLinks: view, editLinks: edit }, index) => (
    <SettingsRow
      key={canvasId}
      label={index === 0 ? t('guestLink.boards') : ''}
      hint={t('guestLink.boardLinks', { view, edit })}
      action={
        <Button
          aria-label={t('guestLink.manageOf', { name })}
          onClick={() => openShareDialog({ kind: 'project', boardId })}
        >
          {t('guestLink.manage')}
        </Button>
      }
    >
      {name}
    </SettingsRow>
  ));
}
