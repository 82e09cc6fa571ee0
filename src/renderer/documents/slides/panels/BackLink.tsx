import { ChevronLeft } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import type { ProjectId } from '../../../../shared/ids.ts';
import { isDocumentWindow } from '../../../platform/pages/navigation.ts';
import { Tip } from '../../../ui/index.ts';
import { linkBack } from '../../items/linkBack.ts';
import styles from './Workspace.module.css';

/** The link to the board that the user came from, or else to the project. */
export function BackLink({ boardId, canvas }: { boardId: ProjectId; canvas: string | null }) {
  const { t } = useTranslation('markup');
  if (isDocumentWindow()) return null;
  const label = t(canvas ? 'backToBoard' : 'backToProject');
  return (
    <Tip label={label}>
      <a className={styles.back} href={linkBack(boardId, canvas)} aria-label={label}>
        <ChevronLeft size={18} strokeWidth={1.6} aria-hidden />
      </a>
    </Tip>
  );
}
