import { Folder, FolderPlus } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import { isProjectReadOnly } from '../../shared/board/access/boardAccessMode.ts';
import { MAX_FOLDER_NAME_LENGTH } from '../../shared/limits.ts';
import { moveProject, moveProjectToNewFolder } from '../project/commands/projectCommands.ts';
import { folderNameOf } from '../project/folderNames.ts';
import { projects } from '../project/index.ts';
import type { ProjectItem } from '../project/projectItems.ts';
import styles from '../ui/folderPicker.module.css';
import { Button, Dialog, moveFocusWithArrows, TextField } from '../ui/index.ts';

export function MoveDialog({ item, onClose }: { item: ProjectItem; onClose: () => void }) {
  const { t } = useTranslation(['common', 'tools']);
  const [isNaming, setNaming] = useState(false);
  const { organizationId } = item.folder;
  // Projects can only be moved within their team.
  const folders = useStore(projects.store, (state) => state.projects).filter((folder) =>
    organizationId ? folder.organizationId === organizationId : !isProjectReadOnly(folder),
  );
  const firstOther = folders.find(({ id }) => id !== item.folder.id)?.id;
  return (
    <Dialog open onClose={onClose} title={t('boardList.moveMenuLabel', { name: item.board.name })} width={360}>
      <div
        className={styles.folders}
        role="menu"
        aria-label={t('boardList.moveMenuLabel', { name: item.board.name })}
        onKeyDown={(event) => moveFocusWithArrows(event, 'menuitem')}
      >
        {folders.map((folder) => {
          const name = folderNameOf(folder);
          return (
            <button
              key={folder.id}
              type="button"
              role="menuitem"
              data-autofocus={folder.id === firstOther || undefined}
              disabled={folder.id === item.folder.id}
              onClick={() => {
                void moveProject(item.board.id, { id: folder.id, name });
                onClose();
              }}
            >
              <Folder size={16} strokeWidth={1.6} aria-hidden />
              <span title={name}>{name}</span>
            </button>
          );
        })}
        {!isNaming && (
          <button
            type="button"
            role="menuitem"
            data-autofocus={firstOther === undefined || undefined}
            onClick={() => setNaming(true)}
          >
            <FolderPlus size={16} strokeWidth={1.6} aria-hidden />
            <span>{t('tools:project.newFolder')}</span>
          </button>
        )}
      </div>
      {isNaming && (
        <NewFolder
          onName={(name) => {
            void moveProjectToNewFolder(item.board.id, name);
            onClose();
          }}
        />
      )}
    </Dialog>
  );
}

function NewFolder({ onName }: { onName: (name: string) => void }) {
  const { t } = useTranslation(['common', 'tools']);
  const [name, setName] = useState('');
  return (
    <form
      className={styles.newFolder}
      onSubmit={(event) => {
        event.preventDefault();
        if (name.trim()) onName(name);
      }}
    >
      <TextField
        aria-label={t('tools:project.folderName')}
        placeholder={t('tools:project.folderName')}
        maxLength={MAX_FOLDER_NAME_LENGTH}
        value={name}
        onChange={setName}
        autoFocus
      />
      <Button type="submit" variant="primary" disabled={!name.trim()}>
        {t('boardList.move')}
      </Button>
    </form>
  );
}
