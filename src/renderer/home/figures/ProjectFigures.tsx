import {
  CalendarDays,
  ChartGantt,
  FileText,
  Frame,
  type LucideIcon,
  MessageCircleQuestionMark,
  Presentation,
  Table2,
} from 'lucide-react';
import { useTranslation } from 'react-i18next';
import type { BoardRecord } from '../../../shared/board/records.ts';
import { editedAt } from '../../project/projectItems.ts';
import { dayLabel, type ProjectCardCounts, projectCardCounts } from './cardFigures.ts';
import styles from './ProjectFigures.module.css';
import { useProjectFigures } from './projectFigures.ts';

type Figure = keyof ProjectCardCounts | 'reviews';

const FIGURES = {
  reviews: MessageCircleQuestionMark,
  boards: Frame,
  docs: FileText,
  sheets: Table2,
  slides: Presentation,
  calendar: CalendarDays,
  gantt: ChartGantt,
} as const satisfies Record<Figure, LucideIcon>;

/** Shows the number of documents in a project, and its next event. */
export function ProjectFigures({ board }: { board: BoardRecord }) {
  const { t, i18n } = useTranslation();
  const summary = useProjectFigures(board.id, editedAt(board));
  if (!summary) return null;
  const counts = { ...projectCardCounts(summary, null), reviews: summary.openReviews ?? null };
  // Every project has a board, so show the number only if there are more.
  const shown = (Object.keys(FIGURES) as Figure[]).filter((kind) => (counts[kind] ?? 0) > Number(kind === 'boards'));
  return (
    <span className={styles.figures}>
      {summary.next && (
        <span className={styles.next} title={summary.next.title}>
          {dayLabel(summary.next.start.slice(0, 10), i18n.language)}
        </span>
      )}
      {shown.map((kind) => {
        const Icon = FIGURES[kind];
        const label = t(`boardList.figures.${kind}`, { count: counts[kind] ?? 0 });
        return (
          <span key={kind} className={styles.figure} title={label} role="img" aria-label={label}>
            <Icon size={12} strokeWidth={1.6} aria-hidden />
            {counts[kind]}
          </span>
        );
      })}
    </span>
  );
}
