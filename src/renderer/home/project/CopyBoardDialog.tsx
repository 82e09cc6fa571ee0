import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import { canRenameTeamBoard } from '../../../shared/board/access/boardAccessMode.ts';
import type { BoardCanvasEntry } from '../../../shared/board/records.ts';
import { matchesQuery } from '../../../shared/records/matchesQuery.ts';
import { projects } from '../../project/index.ts';
import { kindOf, listProjects, type ProjectItem } from '../../project/projectItems.ts';
import { resolveBoardThumbnailAssetId } from '../../project/records/boardRecord.ts';
import styles from '../../ui/folderPicker.module.css';
import { Dialog, moveFocusWithArrows, SearchField } from '../../ui/index.ts';
import { ProjectPicture } from '../ProjectPicture.tsx';
import { copyBoard } from './boardCommands.ts';
import picture from './CopyBoardDialog.module.css';

interface CopyBoardDialogProps {
  item: ProjectItem;
  board: BoardCanvasEntry;
  onClose: () => void;
}

const SEARCHED_FROM = 9;

/** Asks to which project the board should be copied. */
export function CopyBoardDialog({ item, board, onClose }: CopyBoardDialogProps) {
  const { t, i18n } = useTranslation(['project', 'common']);
  const [query, setQuery] = useState('');
  const folders = useStore(projects.store, (state) => state.projects);
  const all = listProjects(folders, { place: { kind: 'all' }, order: 'opened', language: i18n.language });
  const targets = all.filter((target) => canCopyTo(target, item));
  const found = targets.filter(({ board: { name } }) => matchesQuery(name, query.trim()));
  return (
    <Dialog open onClose={onClose} title={t('boards.copyToTitle', { name: board.name })} width={360}>
      {targets.length >= SEARCHED_FROM && (
        <SearchField label={t('boards.findProject')} value={query} onChange={setQuery} />
      )}
      <div
        className={styles.folders}
        role="menu"
        aria-label={t('boards.copyToTitle', { name: board.name })}
        onKeyDown={(event) => moveFocusWithArrows(event, 'menuitem')}
      >
        {found.map(({ board: target }, index) => (
          <button
            key={target.id}
            type="button"
            role="menuitem"
            data-autofocus={index === 0 || undefined}
            onClick={() => {
              void copyBoard(item.board.id, board, target);
              onClose();
            }}
          >
            <i className={picture.picture}>
              <ProjectPicture seed={target.id} assetId={resolveBoardThumbnailAssetId(target)} boardId={target.id} />
            </i>
            <span title={target.name}>{target.name}</span>
          </button>
        ))}
        {!found.length && <p>{t('boards.noProject')}</p>}
      </div>
    </Dialog>
  );
}

/** The server only copies between projects of the same owner or team. */
function canCopyTo(target: ProjectItem, source: ProjectItem): boolean {
  if (target.board.id === source.board.id || kindOf(target) !== kindOf(source)) return false;
  if (kindOf(source) === 'own') return true;
  return target.board.organizationId === source.board.organizationId && canRenameTeamBoard(target.board);
}
