/*
 * Draws the avatars of a project's visitors as a single labelled image, with a number for those
 * who have no avatar in the row. It renders nothing if the hook returns no visitors.
 */
import type { CSSProperties } from 'react';
import { useTranslation } from 'react-i18next';
import type { BoardRecord } from '../../shared/board/records.ts';
import { userColorOf } from '../board/people/people.ts';
import { isShared } from '../project/access/boardSharing.ts';
import { useVisitors } from '../project/access/visitors.ts';
import type { BoardKind } from '../project/projectItems.ts';
import { Avatar } from '../ui/index.ts';
import styles from './VisitorMarks.module.css';

/** Shows on a project card who else is currently in the project. */
export function VisitorMarks({ board, kind }: { board: BoardRecord; kind: BoardKind }) {
  const { t } = useTranslation();
  // An own project counts only while it is shared, a local one never, and other kinds always.
  // Hooks can't be called conditionally, so null is passed instead of the id.
  const canHaveOthers = kind === 'own' ? isShared(board) : kind !== 'local';
  const visitors = useVisitors(canHaveOthers ? board.id : null);
  if (!visitors) return null;
  const { count, people } = visitors;
  const names = people.map(({ name }) => name).join(', ');
  // The names are used only if they cover everybody. With a count of 5 and 3 people, the label
  // gives the number 5 and the row ends with +2.
  const label = names && people.length === count ? t('boardList.hereNamed', { names }) : t('boardList.here', { count });
  return (
    <span className={styles.visitors} role="img" aria-label={label} title={label}>
      {people.map(({ userId, name, picture }) => (
        <span key={userId} className={styles.visitor} style={{ '--person': userColorOf(userId) } as CSSProperties}>
          <Avatar name={name} picture={picture} size={20} />
        </span>
      ))}
      {count > people.length && <span className={styles.more}>+{count - people.length}</span>}
    </span>
  );
}
