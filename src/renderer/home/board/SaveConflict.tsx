import { type ReactNode, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import type { BoardSession } from '../../project/session/boardSession.ts';
import { Button } from '../../ui/index.ts';
import { keepAsNewProject, removeFromComputer } from '../project/boardCommands.ts';
import styles from './SaveConflict.module.css';

/** Ways in which saving stops until its person has chosen. */
export const CONFLICTS: readonly string[] = ['newer-elsewhere', 'deleted-elsewhere'];

/** The own version stays on this computer until its person has said what becomes of it. */
export function SaveConflict({ session }: { session: BoardSession }) {
  const { t } = useTranslation('project');
  const { status } = useStore(session.saving);
  const [isBusy, setBusy] = useState(false);
  if (!CONFLICTS.includes(status)) return null;

  const choice = (label: string, run: () => Promise<unknown>, isMain = false): ReactNode => (
    <Button
      size="sm"
      variant={isMain ? 'primary' : 'secondary'}
      disabled={isBusy}
      onClick={async () => {
        setBusy(true);
        await run();
        setBusy(false);
      }}
    >
      {label}
    </Button>
  );
  const isNewer = status === 'newer-elsewhere';
  return (
    <section className={styles.conflict} role="alert">
      <h2>{t(isNewer ? 'conflict.newer' : 'conflict.deleted')}</h2>
      <p>{t(isNewer ? 'conflict.newerDetail' : 'conflict.deletedDetail')}</p>
      <div className={styles.choices}>
        {choice(t('conflict.keepBoth'), () => keepAsNewProject(session), true)}
        {isNewer && choice(t('conflict.keepMine'), () => session.resolveConflict('mine'))}
        {isNewer
          ? choice(t('conflict.takeTheirs'), () => session.resolveConflict('theirs'))
          : choice(t('conflict.discard'), () => removeFromComputer(session.boardId, session.canvasId))}
      </div>
    </section>
  );
}
