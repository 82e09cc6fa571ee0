import { FolderPlus } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import type { ProjectId } from '../../../../shared/ids.ts';
import { createProjectForResults } from '../../../project/commands/projectCommands.ts';
import { projects } from '../../../project/index.ts';
import { Button } from '../../../ui/index.ts';

/** Returns true for a new account. `boards` are those that results can be added to; their list may still be loading. */
export function useHasNoProject(boards: readonly unknown[]): boolean {
  const isListed = useStore(projects.store, ({ isComplete, isOffline }) => isComplete || isOffline);
  return isListed && boards.length === 0;
}

/** Creates a project without leaving the page, so that its work can be saved. */
export function NewProjectButton({ onCreated }: { onCreated?: (boardId: ProjectId) => void }) {
  const { t } = useTranslation('common');
  const [isBusy, setBusy] = useState(false);
  return (
    <Button
      icon={FolderPlus}
      busy={isBusy}
      onClick={() => {
        setBusy(true);
        void createProjectForResults((boardId) => onCreated?.(boardId)).finally(() => setBusy(false));
      }}
    >
      {t('boardList.create')}
    </Button>
  );
}
