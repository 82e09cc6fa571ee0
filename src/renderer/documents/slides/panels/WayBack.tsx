/*
 * Renders a back link whose label and target both depend on whether a canvas is given, and renders
 * nothing in a document window.
 */
import { ChevronLeft } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { isDocumentWindow, pageLink } from '../../../platform/pages/navigation.ts';
import { Tip } from '../../../ui/index.ts';
import styles from './Workspace.module.css';

/** To the board that somebody came from, else to the project. */
export function WayBack({ boardId, canvas }: { boardId: string; canvas: string | null }) {
  const { t } = useTranslation('markup');
  // This return has to stay below the hook, because React needs the same hooks in each render.
  if (isDocumentWindow()) return null;
  const label = t(canvas ? 'backToBoard' : 'backToProject');
  // Both pages get the same id. The canvas only decides which page opens and, for a board, which
  // canvas.
  const link = canvas ? pageLink('board', { id: boardId, canvas }) : pageLink('project', { id: boardId });
  return (
    <Tip label={label}>
      <a className={styles.back} href={link} aria-label={label}>
        <ChevronLeft size={18} strokeWidth={1.6} aria-hidden />
      </a>
    </Tip>
  );
}
