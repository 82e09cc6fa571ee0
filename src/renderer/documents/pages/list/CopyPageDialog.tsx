import { FolderOpen } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import type { PageRecord } from '../../../../shared/channels/pages.ts';
import { projects } from '../../../project/index.ts';
import { kindOf } from '../../../project/projectItems.ts';
import styles from '../../../ui/folderPicker.module.css';
import { Dialog, stepFocus } from '../../../ui/index.ts';
import { type CopyTarget, copyTargetsFor } from '../../items/itemCopies.ts';
import { copyPage } from '../pageCommands.ts';

/** The account's other projects; none for a page on somebody else's. */
export function copyTargetsOf({ boardId }: PageRecord): CopyTarget[] {
  const boards = projects.store
    .getState()
    .projects.flatMap((folder) => folder.boards.filter((board) => kindOf({ board, folder }) === 'own'));
  return copyTargetsFor(boardId, [{ space: 'personal', boards, writable: true }]);
}

export function CopyPageDialog({ page, onClose }: { page: PageRecord; onClose: () => void }) {
  const { t } = useTranslation('pages');
  const title = t('copy.toProject');
  return (
    <Dialog open onClose={onClose} title={title} width={360}>
      <div
        className={styles.folders}
        role="menu"
        aria-label={title}
        onKeyDown={(event) => stepFocus(event, 'menuitem')}
      >
        {copyTargetsOf(page).map((target, index) => (
          <button
            key={target.id}
            type="button"
            role="menuitem"
            data-autofocus={index === 0 || undefined}
            onClick={() => {
              void copyPage(page, target);
              onClose();
            }}
          >
            <FolderOpen size={16} strokeWidth={1.6} aria-hidden />
            <span>{target.name}</span>
          </button>
        ))}
      </div>
    </Dialog>
  );
}
