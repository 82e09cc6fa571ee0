import { useEffect } from 'react';
import { useTranslation } from 'react-i18next';
import { codedError } from '../../../shared/errors/codedError.ts';
import { invokeMain } from '../../bridge/index.ts';
import { useLoaded } from '../../platform/useLoaded.ts';
import { accountOfCommand } from '../../project/teams/teamCommands.ts';
import { openShareDialog, useShareDialog } from '../../sharing/shareDialogState.ts';
import { Button } from '../../ui/index.ts';
import { SettingsRow } from './SettingsRow.tsx';

/** Lists the boards that have active guest links, so that users don't forget them. */
export function GuestLinksRow() {
  const { t } = useTranslation('share');
  const [boards, reload] = useLoaded(async () => {
    const answer = await invokeMain('public-board-link:list', accountOfCommand());
    if (!answer.success) throw codedError(answer.error);
    return answer.boards;
  });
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
