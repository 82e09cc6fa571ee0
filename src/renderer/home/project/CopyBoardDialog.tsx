/*
 * Offers the projects that may receive a copy of a board and starts the copy as soon as one is
 * chosen. The list is derived on each render from the projects store, narrowed by canCopyTo and
 * given the owner's name as detail, so it follows changes to the store while the dialog is open.
 */
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import { canRenameTeamBoard } from '../../../shared/board/access/boardAccessMode.ts';
import type { BoardCanvasEntry } from '../../../shared/board/records.ts';
import { ownerNameOf } from '../../project/access/ownerLabel.ts';
import { projects } from '../../project/index.ts';
import { kindOf, listProjects, type ProjectItem } from '../../project/projectItems.ts';
import { resolveBoardThumbnailAssetId } from '../../project/records/boardRecord.ts';
import { Dialog, SearchableMenu } from '../../ui/index.ts';
import { ProjectPicture } from '../ProjectPicture.tsx';
import { copyBoard } from './boardCommands.ts';
import picture from './CopyBoardDialog.module.css';

interface CopyBoardDialogProps {
  /**
   * The project that holds the board now. It serves as the source of the copy and as the measure
   * for which targets are allowed.
   */
  item: ProjectItem;
  board: BoardCanvasEntry;
  onClose: () => void;
}

/** Asks to which project the board should be copied. */
export function CopyBoardDialog({ item, board, onClose }: CopyBoardDialogProps) {
  const { t, i18n } = useTranslation(['project', 'common', 'tools']);
  const folders = useStore(projects.store, (state) => state.projects);
  const all = listProjects(folders, { place: { kind: 'all' }, order: 'opened', language: i18n.language });
  // Each entry is the target's board record with detail added, so onChoose can pass the chosen
  // entry straight to copyBoard.
  const targets = all
    .filter((target) => canCopyTo(target, item))
    .map((target) => ({ ...target.board, detail: ownerNameOf(target) }));
  return (
    <Dialog open onClose={onClose} title={t('boards.copyToTitle', { name: board.name })} width={360}>
      {targets.length === 0 && <p>{t('boards.noProject')}</p>}
      <SearchableMenu
        label={t('boards.copyToTitle', { name: board.name })}
        entries={targets}
        iconOf={(target) => (
          <i className={picture.picture}>
            <ProjectPicture seed={target.id} assetId={resolveBoardThumbnailAssetId(target)} boardId={target.id} />
          </i>
        )}
        onChoose={(target) => {
          // The dialog closes without waiting for the copy to finish, so the outcome cannot be
          // shown in here.
          void copyBoard(item.board.id, board, target);
          onClose();
        }}
      />
    </Dialog>
  );
}

/** The server only copies between projects of the same owner or team. */
function canCopyTo(target: ProjectItem, source: ProjectItem): boolean {
  // Leaves out the source project itself, then any project of another kind. After this line both
  // have the same kind, so testing the source alone is enough below.
  if (target.board.id === source.board.id || kindOf(target) !== kindOf(source)) return false;
  if (kindOf(source) === 'own') return true;
  // Two team projects need the same organizationId, and the user must also have the right that
  // canRenameTeamBoard checks on the target. A project of the same team without that right is not
  // offered.
  return target.board.organizationId === source.board.organizationId && canRenameTeamBoard(target.board);
}
