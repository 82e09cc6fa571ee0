import { FolderOpen } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { getHistoryDisplayEntryById } from '../../ai/history/historyReads.ts';
import { assetsOfBoard } from '../../ai/kit/source/sourceAssets.ts';
import { LargePicture } from '../../ai/pages/LargePicture.tsx';
import { useLoaded } from '../../platform/useLoaded.ts';
import { openProject } from '../../project/commands/projectCommands.ts';
import { Button, Dialog } from '../../ui/index.ts';
import { timeAgo } from '../../ui/timeAgo.ts';
import styles from './HomePanel.module.css';
import type { HomeGeneration } from './homeGenerations.ts';

export interface GenerationDialogProps {
  item: HomeGeneration;
  title: string;
  /** Missing if the project was deleted. */
  projectName: string | undefined;
  onClose: () => void;
}

/** Shows one generation in full size with its prompt. */
export function GenerationDialog({
  item: { entry, assetId, boardId },
  title,
  projectName,
  onClose,
}: GenerationDialogProps) {
  const { t, i18n } = useTranslation();
  const [loaded] = useLoaded(() => getHistoryDisplayEntryById(entry.id));
  const prompt = loaded.status === 'ready' && loaded.value?.userPrompt;
  const openItsProject = boardId && projectName && (
    <Button variant="primary" icon={FolderOpen} onClick={() => openProject(boardId)}>
      {t('home.openProject')}
    </Button>
  );
  return (
    <Dialog open onClose={onClose} title={title} width={720} actions={openItsProject}>
      <figure className={styles.large}>
        <div>
          <LargePicture assets={assetsOfBoard(boardId)} assetId={assetId ?? ''} />
        </div>
        <figcaption>
          <p title={prompt || undefined}>{prompt}</p>
          <small>
            {[timeAgo(Date.parse(entry.createdAt), i18n.language), projectName].filter(Boolean).join(' · ')}
          </small>
        </figcaption>
      </figure>
    </Dialog>
  );
}
