import { FolderOpen } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import type { ProjectId } from '../../../shared/ids.ts';
import { canEditProjectItems } from '../../project/access/editRights.ts';
import { isHomeProject } from '../../project/access/homeProject.ts';
import { ownerNameOf } from '../../project/access/ownerLabel.ts';
import { projects } from '../../project/index.ts';
import { kindOf, projectItemsOf } from '../../project/projectItems.ts';
import { findBoard } from '../../project/state/projectsState.ts';
import { Dialog, Message, SearchableMenu } from '../../ui/index.ts';
import { type CopyTarget, copyTargetsFor } from './itemCopies.ts';

const ownBoards = () =>
  projects.store
    .getState()
    .projects.flatMap((folder) => folder.boards.filter((board) => kindOf({ board, folder }) === 'own'));

/**
 * Returns the other projects of the account, or of the team to which the item belongs. Returns an empty list if the item
 * is in another user's project.
 */
export function copyTargetsOf({ boardId }: { boardId: ProjectId }): CopyTarget[] {
  const { projects: folders } = projects.store.getState();
  const team = findBoard(folders, boardId)?.project.organizationId;
  if (!team) {
    // Documents without a project are in a hidden one, which is missing in the lists.
    const hidden = isHomeProject(boardId) ? [{ id: boardId, home: true }] : [];
    return copyTargetsFor(boardId, [{ space: 'personal', boards: [...ownBoards(), ...hidden], writable: true }]);
  }
  const boards = folders
    .filter(({ organizationId }) => organizationId === team)
    .flatMap((folder) => folder.boards.filter((board) => kindOf({ board, folder }) === 'team'));
  return copyTargetsFor(boardId, [{ space: team, boards, writable: true }]);
}

/** Returns all projects in which the account may create documents, including shared ones and those of teams. */
export function editableProjects(): CopyTarget[] {
  return projectItemsOf(projects.store.getState().projects)
    .filter(({ board, folder }) => board.home !== true && canEditProjectItems({ board, project: folder }))
    .map(({ board }) => ({ id: board.id, name: board.name ?? '' }));
}

export interface CopyItemDialogProps {
  /** The project that the item is in. */
  boardId: ProjectId;
  onChoose: (target: CopyTarget) => void;
  onClose: () => void;
}

export function CopyItemDialog({ boardId, ...handlers }: CopyItemDialogProps) {
  const { t } = useTranslation('pages');
  return <ProjectDialog title={t('copy.toProject')} targets={copyTargetsOf({ boardId })} {...handlers} />;
}

export interface ProjectDialogProps extends Omit<CopyItemDialogProps, 'boardId'> {
  title: string;
  targets: readonly CopyTarget[];
}

export function ProjectDialog({ title, targets, onChoose, onClose }: ProjectDialogProps) {
  const { t } = useTranslation(['pages', 'common', 'tools']);
  const items = projectItemsOf(projects.store.getState().projects);
  const itemsById = new Map(items.map((item) => [item.board.id, item]));
  const entries = targets.map((target) => {
    const item = itemsById.get(target.id);
    return { ...target, detail: item ? ownerNameOf(item) : null };
  });
  return (
    <Dialog open onClose={onClose} title={title} width={360}>
      {targets.length === 0 && <Message title={t('copy.noProject')} />}
      <SearchableMenu
        label={title}
        entries={entries}
        iconOf={() => <FolderOpen size={16} strokeWidth={1.6} aria-hidden />}
        onChoose={(target) => {
          onChoose(target);
          onClose();
        }}
      />
    </Dialog>
  );
}
