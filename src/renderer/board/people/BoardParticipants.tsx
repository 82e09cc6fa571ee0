/** Shows the other users who have the board open. */
import type { CSSProperties } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import { Avatar, Tip } from '../../ui/index.ts';
import styles from './BoardParticipants.module.css';
import { type BoardPeople, participantName, userColorOf } from './people.ts';

/**
 * With seven different users, five avatars are followed by "+2".
 */
const MAX_SHOWN = 5;

/**
 * Participants are sessions, so they are first reduced to one entry per user id. The map keeps the
 * place of a user's first session but the data of the last one, so a second window doesn't reorder
 * the row.
 */
export function BoardParticipants({ people }: { people: BoardPeople }) {
  const { t } = useTranslation(['project', 'canvas']);
  const { participants } = useStore(people.here);
  // Subscribed separately, because a profile can arrive after its user. The name and picture then
  // replace their fallbacks.
  const profiles = useStore(people.profiles);
  // A user with two open windows is shown once.
  const persons = [...new Map(participants.map((participant) => [participant.actorUserId, participant])).values()];
  if (!persons.length) return null;
  return (
    <ul className={styles.people} aria-label={t('board.peopleHere', { count: persons.length })}>
      {persons.slice(0, MAX_SHOWN).map((person) => {
        const { actorUserId } = person;
        // The name is undefined while a member's profile is loading, but the tip and the avatar
        // need some text.
        const name = participantName(person, profiles) ?? t('board.somebody');
        return (
          <Tip key={actorUserId} label={name}>
            <li className={styles.person} style={{ '--person': userColorOf(actorUserId) } as CSSProperties}>
              <Avatar name={name} picture={profiles.get(actorUserId)?.picture ?? null} size={24} />
            </li>
          </Tip>
        );
      })}
      {persons.length > MAX_SHOWN && <li className={styles.more}>+{persons.length - MAX_SHOWN}</li>}
    </ul>
  );
}
