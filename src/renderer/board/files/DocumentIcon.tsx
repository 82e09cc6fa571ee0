import { DraftingCompass, FileText, type LucideIcon, Presentation } from 'lucide-react';
import type { BoardDocumentKind } from '../../../shared/board/assets/boardDocuments.ts';
import styles from './DocumentCard.module.css';

const ICONS: Readonly<Record<BoardDocumentKind, LucideIcon>> = {
  pdf: FileText,
  ppt: Presentation,
  pptx: Presentation,
  dwg: DraftingCompass,
};

export function DocumentIcon({ kind }: { kind: BoardDocumentKind }) {
  const Icon = ICONS[kind];
  return (
    <span className={styles.icon}>
      <Icon size={40} strokeWidth={1.2} aria-hidden />
      <span className={styles.kind}>{kind.toUpperCase()}</span>
    </span>
  );
}
