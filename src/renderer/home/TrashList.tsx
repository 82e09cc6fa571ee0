import { RotateCcw, Trash2 } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import type { TrashedBoard } from '../../shared/channels/personalBoardTrash.ts';
import { useLoaded } from '../platform/useLoaded.ts';
import { describeAccessChange } from '../project/access/folderAccess.ts';
import { change } from '../project/commands/projectCommands.ts';
import { projectActions, teams } from '../project/index.ts';
import { canManageTeam } from '../project/teams/teamMembership.ts';
import { addToast, Button, confirm, IconButton, ListState, Message, Select } from '../ui/index.ts';
import { timeText } from '../ui/timeAgo.ts';
import home from './HomePage.module.css';
import { ProjectPicture } from './ProjectPicture.tsx';
import styles from './TrashList.module.css';
import { useReloadWithProjects } from './useReloadWithProjects.ts';

const DAY_MS = 24 * 60 * 60 * 1_000;

const OWN = 'own';

/** Lists the trash of the account, and those of the teams whose projects it may delete. */
export function TrashList() {
  const { t } = useTranslation(['common', 'team']);
  const [space, setSpace] = useState(OWN);
  const organizations = useStore(teams.store, ({ membership }) => membership.organizations);
  const managed = organizations.filter(canManageTeam);
  const organizationId = managed.find((team) => team.organizationId === space)?.organizationId ?? null;
  const choice = managed.length > 0 && (
    <Select
      className={styles.space}
      aria-label={t('team:trashOf')}
      allowDeselect={false}
      data={[
        { value: OWN, label: t('boardList.where.own') },
        ...managed.map((team) => ({ value: team.organizationId, label: team.name })),
      ]}
      value={organizationId ?? OWN}
      onChange={(value) => setSpace(value ?? OWN)}
    />
  );
  // Somebody who deletes a project in a team may look for it here.
  const teamHint = managed.length > 0 ? t('team:trashHint') : organizations.length > 0 && t('team:trashOfManagers');
  return (
    <TrashOf
      key={organizationId}
      organizationId={organizationId}
      choice={choice}
      emptyDetail={(!organizationId && teamHint) || t('trashList.emptyDetail')}
    />
  );
}

function TrashOf({
  organizationId,
  choice,
  emptyDetail,
}: {
  organizationId: string | null;
  choice: ReactNode;
  emptyDetail: string;
}) {
  const { t, i18n } = useTranslation(['common', 'team']);
  const [loaded, reload] = useLoaded(() => projectActions.listTrash(organizationId));
  // The user may restore a project with the "Undo" button of its notice, and colleagues use the same trash.
  useReloadWithProjects(reload);
  const [isBusy, setBusy] = useState(false);
  const boards = loaded.status === 'ready' ? loaded.value : [];

  function nameOf({ boardId, name, deletedAt }: TrashedBoard): string {
    const isAmbiguous = boards.some((other) => other.boardId !== boardId && other.name === name);
    // Several copies are often deleted within a minute.
    return isAmbiguous ? `${name} · ${timeText(deletedAt, i18n.language, 'medium')}` : name;
  }

  async function run(task: () => Promise<unknown>): Promise<void> {
    setBusy(true);
    // Reload within the change: after a failure, the user may try it again from the notice.
    const isDone = await change(async () => {
      await task();
      await reload();
    });
    if (!isDone) await reload();
    setBusy(false);
  }

  async function restore(board: TrashedBoard): Promise<void> {
    const message = describeAccessChange({ gain: [...(board.newPeople ?? [])], lose: [] });
    const question = {
      title: t('trashList.restoreShared', { name: board.name }),
      confirmLabel: t('trashList.restore'),
    };
    if (message && !(await confirm({ ...question, message }))) return;
    await run(async () => {
      await projectActions.restoreProject(board);
      addToast({ type: 'success', message: t('trashList.restored') });
    });
  }

  async function purge(items: readonly TrashedBoard[], title: string, confirmLabel: string): Promise<void> {
    if (!(await confirm({ title, message: t('trashList.confirmDetail'), confirmLabel, danger: true }))) return;
    await run(async () => {
      const left = await projectActions.emptyTrash(
        items.map(({ boardId, lifecycleVersion }) => ({ boardId, expectedLifecycleVersion: lifecycleVersion })),
        organizationId,
      );
      if (left > 0) addToast({ type: 'warning', message: t('trashList.someLeft') });
      else if (items.length === boards.length) addToast({ type: 'success', message: t('trashList.emptied') });
    });
  }

  return (
    <div className={home.content}>
      <header className={home.header}>
        <h1>{t('boardList.trash')}</h1>
        <span className={home.tools}>
          {choice}
          {boards.length > 0 && (
            <Button
              icon={Trash2}
              disabled={isBusy}
              onClick={() => void purge(boards, t('trashList.confirmAll'), t('trashList.emptyTrash'))}
            >
              {t('trashList.emptyTrash')}
            </Button>
          )}
        </span>
      </header>
      <ListState
        status={loaded.status}
        failure={t('trashList.failed')}
        onRetry={() => void reload()}
        isEmpty={boards.length === 0}
        empty={<Message icon={Trash2} title={t('trashList.empty')} detail={emptyDetail} />}
      >
        <ul className={styles.list} aria-label={t('boardList.trash')}>
          {boards.map((board) => (
            <li key={board.boardId} className={styles.row}>
              <span className={styles.picture}>
                <ProjectPicture seed={board.boardId} assetId={board.thumbnailAssetId} />
              </span>
              <span className={styles.name} title={nameOf(board)}>
                {nameOf(board)}
              </span>
              <span className={styles.time}>{t('trashList.purgedIn', { count: daysUntil(board.purgeAfter) })}</span>
              <Button size="sm" icon={RotateCcw} disabled={isBusy} onClick={() => void restore(board)}>
                {t('trashList.restore')}
              </Button>
              <IconButton
                icon={Trash2}
                size="sm"
                label={t('trashList.deleteForGood')}
                disabled={isBusy}
                onClick={() =>
                  void purge([board], t('trashList.confirmOne', { name: nameOf(board) }), t('trashList.deleteForGood'))
                }
              />
            </li>
          ))}
        </ul>
      </ListState>
      {loaded.status === 'ready' && <p className={styles.otherItems}>{t('trashList.otherItems')}</p>}
    </div>
  );
}

function daysUntil(time: string): number {
  return Math.max(0, Math.ceil((Date.parse(time) - Date.now()) / DAY_MS));
}
