/*
 * Shows a save conflict of the open board as an alert with two or three ways out. The saving store
 * of the session drives it: the alert appears when the state becomes a conflict and goes away when
 * a choice has changed that state. The choices share one busy flag, so a second one can't start
 * while the first is running.
 */
import { type ReactNode, useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import { keepAsNewProject, removeFromComputer } from '../../home/project/boardCommands.ts';
import { confirmDiscard } from '../../platform/drafts/confirmDiscard.ts';
import { type Conflict, isConflict } from '../../project/saving/privateBody.ts';
import { replaceBoardNotices } from '../../project/savingNotices.ts';
import type { BoardSession } from '../../project/session/boardSession.ts';
import { Button } from '../../ui/index.ts';
import styles from './SaveConflict.module.css';

/** Asks the user to resolve a conflict. Until then, this window's version stays on this computer. */
export function SaveConflict({ session }: { session: BoardSession }) {
  const { t } = useTranslation('project');
  const saving = useStore(session.saving);
  const [isBusy, setBusy] = useState(false);
  // This runs before the early return, so it is in effect for the whole time the component is
  // mounted, not just during a conflict. React uses the returned value as the cleanup when the
  // session changes.
  useEffect(() => replaceBoardNotices(session.canvasId), [session]);
  if (!isConflict(saving)) return null;

  const choice = (label: string, run: () => Promise<unknown>, isMain = false): ReactNode => (
    <Button
      size="sm"
      variant={isMain ? 'primary' : 'secondary'}
      disabled={isBusy}
      onClick={() => {
        setBusy(true);
        // The buttons are released when the work settles, also after a failure, so the user can
        // choose again.
        void run().finally(() => setBusy(false));
      }}
    >
      {label}
    </Button>
  );
  // If the user declines the confirmation, nothing is resolved and the conflict stays on screen.
  const takeTheirs = async () => {
    if (await confirmDiscard()) await session.resolveConflict('theirs');
  };
  const isNewer = saving.status === 'newer-elsewhere';
  // A version in a newer format can't be overwritten from here. Keeping both and taking the other
  // version remain.
  const mayOverwrite = isNewer && !saving.isNewerFormat;
  return (
    <section className={styles.conflict} role="alert">
      <h2>{t(isNewer ? 'conflict.newer' : 'conflict.deleted')}</h2>
      <p>{t(detailOf(saving))}</p>
      <div className={styles.choices}>
        {choice(t('conflict.keepBoth'), () => keepAsNewProject(session), true)}
        {mayOverwrite && choice(t('conflict.keepMine'), () => session.resolveConflict('mine'))}
        {isNewer
          ? choice(t('conflict.takeTheirs'), takeTheirs)
          : choice(t('conflict.discard'), () => removeFromComputer(session.boardId, session.canvasId))}
      </div>
    </section>
  );
}

/**
 * The order matters: missing room decides first, whatever the status is. For 'newer-elsewhere'
 * with room and isNewerFormat set, the result is 'conflict.newerFormatDetail'.
 */
function detailOf(conflict: Conflict) {
  if (conflict.hasNoRoom) return 'conflict.noRoomDetail';
  if (conflict.status === 'deleted-elsewhere') return 'conflict.deletedDetail';
  return conflict.isNewerFormat ? 'conflict.newerFormatDetail' : 'conflict.newerDetail';
}
