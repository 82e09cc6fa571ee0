/*
 * Renders a titled list of people with their standing, fed by a PeopleState that the caller owns.
 * The status, failure text and retry go to ListState, and the rows consist of the optional self
 * entry followed by people.people. The list holds no state of its own: a click on a remove button
 * only calls onRemove, and the caller does the work, sets busy and reloads. PersonRow draws a
 * single row from plain strings and knows nothing of SharePerson.
 */
import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import type { SharePerson } from '../project/access/people.ts';
import { Avatar, Button, ListState, SkeletonRows } from '../ui/index.ts';
import { deadlineOf } from '../ui/timeAgo.ts';
import styles from './PeopleList.module.css';
import type { PeopleState } from './usePeople.ts';

export interface PeopleListProps {
  title?: string;
  /** Shown if the list is empty. */
  empty?: ReactNode;
  people: PeopleState;
  /** The account's own entry. Pass it if the list does not contain the account; it is shown first. */
  self?: { name: string; email: string; picture: string | null } | undefined;
  /**
   * Marks the matching entry as the account itself, for lists that do contain it. It is the
   * counterpart of self.
   */
  selfId?: string | undefined;
  /** Omit it if the account may not remove anybody. */
  onRemove?: (person: SharePerson) => void;
  /**
   * The userId of the person whose removal is running. Only the button in that row shows as busy,
   * and null matches no row.
   */
  busy?: string | null;
}

/**
 * With the default null for empty, a list without people still counts as filled, so that a lone
 * self row stays visible.
 */
export function PeopleList({ title, empty = null, people, self, selfId, onRemove, busy = null }: PeopleListProps) {
  const { t, i18n } = useTranslation('share');
  // Any standing other than owner or member is shown as waiting, with a deadline only if expiresAt
  // is set.
  const standingOf = ({ standing, expiresAt }: SharePerson) => {
    if (standing === 'owner') return t('owner');
    if (standing === 'member') return t('canEdit');
    return expiresAt ? t('waitingUntil', { date: deadlineOf(expiresAt, i18n.language) }) : t('waiting');
  };
  return (
    <section aria-label={title ?? t('people')}>
      <h3 className={styles.heading}>{title ?? t('people')}</h3>
      <ListState
        status={people.status}
        failure={t('peopleFailed')}
        onRetry={people.retry}
        skeleton={<SkeletonRows count={2} />}
        isEmpty={empty !== null && people.people.length === 0}
        empty={empty}
      >
        <ul className={styles.people}>
          {self && <PersonRow {...self} name={t('you', { name: self.name })} standing={t('owner')} />}
          {people.people.map((person) => (
            <PersonRow
              key={person.userId}
              name={person.userId === selfId ? t('you', { name: person.name }) : person.name}
              email={person.email}
              picture={person.picture}
              standing={standingOf(person)}
              isWaiting={person.standing === 'invited'}
            >
              {onRemove && (
                <Button
                  variant="quiet"
                  size="sm"
                  busy={busy === person.userId}
                  aria-label={t(person.standing === 'invited' ? 'takeBackOf' : 'removeOf', { name: person.name })}
                  onClick={() => onRemove(person)}
                >
                  {t(person.standing === 'invited' ? 'takeBack' : 'remove')}
                </Button>
              )}
            </PersonRow>
          ))}
        </ul>
      </ListState>
    </section>
  );
}

export interface PersonRowProps {
  name: string;
  email: string;
  picture: string | null;
  standing: string;
  isWaiting?: boolean;
  children?: ReactNode;
}

/**
 * The email is left out if the name already begins with it. The prefix test also covers a name
 * that has more text after the email, such as an added mark for the account itself.
 */
export function PersonRow({ name, email, picture, standing, isWaiting = false, children }: PersonRowProps) {
  return (
    <li className={styles.person} data-waiting={isWaiting || undefined}>
      <Avatar name={name} picture={picture} size={32} />
      <span className={styles.who}>
        <span className={styles.name} title={name}>
          {name}
        </span>
        <span className={styles.detail}>
          {email && !name.startsWith(email) && (
            <span className={styles.email} title={email}>
              {email}
            </span>
          )}
          <span className={styles.standing}>{standing}</span>
        </span>
      </span>
      {children}
    </li>
  );
}
