/*
 * Shows an alert once the live connection of the board is closed for good, and offers to keep
 * edits that the server refused. Two stores feed it: the people store tells whether and why the
 * connection ended, and the saving store tells whether there may be lost edits. These edits decide
 * the text and which button is the main one.
 */
import { useMemo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import type { BoardPeople } from '../../board/people/people.ts';
import { saveLostEdits } from '../../home/project/boardCommands.ts';
import { openPage } from '../../platform/pages/navigation.ts';
import { lostEditsOf } from '../../project/live/lostEdits.ts';
import type { BoardSession } from '../../project/session/boardSession.ts';
import { Button } from '../../ui/index.ts';
import styles from './SaveConflict.module.css';

/** Explains that the account has lost access to the open board, or that the program has to be updated. */
export function SharingEnded({ people, session }: { people: BoardPeople; session: BoardSession }) {
  const { t } = useTranslation(['project', 'common']);
  const isOver = useStore(people.here, ({ status }) => status === 'closed');
  const needsUpdate = useStore(people.here, ({ reason }) => reason === 'collaboration-update-required');
  // The server no longer accepts edits, and the board can't be opened again.
  const isRefused = useStore(session.saving, ({ status }) => status === 'refused');
  // Lost edits are collected only after a refusal, and again only if the refusal or the session
  // changes. Other renders reuse the same result. With null, the button for keeping them is left
  // out and the way home becomes the primary button.
  const unsent = useMemo(() => (isRefused ? lostEditsOf(session) : null), [isRefused, session]);
  const [isSaving, setSaving] = useState(false);
  // The hooks above have to run in every render, so this return must stay below them.
  if (!isOver) return null;
  // An outdated program gets just the heading, without buttons. This check comes first, so it also
  // wins when there are unsent edits.
  if (needsUpdate) {
    return (
      <section className={styles.conflict} role="alert">
        <h2>{t('common:changeFailures.updateNeeded')}</h2>
      </section>
    );
  }
  return (
    <section className={styles.conflict} role="alert">
      <h2>{t('board.over')}</h2>
      <p>{t(unsent ? 'board.overUnsaved' : 'board.overDetail')}</p>
      <div className={styles.choices}>
        {unsent && (
          <Button
            size="sm"
            variant="primary"
            busy={isSaving}
            onClick={() => {
              setSaving(true);
              // The button is released after a failure too, so the user can try to save again.
              void saveLostEdits(unsent).finally(() => setSaving(false));
            }}
          >
            {t('conflict.keepBoth')}
          </Button>
        )}
        <Button size="sm" variant={unsent ? 'secondary' : 'primary'} onClick={() => openPage('home')}>
          {t('common:pages.backHome')}
        </Button>
      </div>
    </section>
  );
}
