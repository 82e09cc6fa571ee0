import { useMemo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { LinkInvite, LinkInviteTarget } from '../../../shared/channels/linkInvite.ts';
import { memberOf } from '../../../shared/records/memberOf.ts';
import { Button, RetryButton, TextButton, TextField } from '../../ui/index.ts';
import { deadlineOf } from '../../ui/timeAgo.ts';
import { PersonRow } from '../PeopleList.tsx';
import styles from './InviteLinkSection.module.css';
import { copyInviteLink, createInviteLink, revokeInviteLink, useInviteLinks } from './inviteLinks.ts';

interface InviteLinkSectionProps {
  target: LinkInviteTarget;
  role?: 'admin' | 'editor';
  /** Runs before a link is created. Return false to cancel. */
  prepare?: () => Promise<boolean>;
}

/** Creates invite links for people without an account. Each link is sent by email and can be copied. */
export function InviteLinkSection({ target: given, role, prepare }: InviteLinkSectionProps) {
  const { t } = useTranslation('share');
  const key = JSON.stringify(given);
  const target = useMemo<LinkInviteTarget>(() => JSON.parse(key), [key]);
  const { status, invites, reload } = useInviteLinks(target);
  const [isWriting, setWriting] = useState(false);
  const [email, setEmail] = useState('');
  const [isBusy, setBusy] = useState(false);
  /** Links can be copied only while this section is open: the server stores no token. */
  const [links, setLinks] = useState<Readonly<Record<string, string>>>({});

  async function create(): Promise<void> {
    setBusy(true);
    const isReady = !prepare || (await prepare());
    const link = isReady && (await createInviteLink(target, { email, ...(role && { role }) }));
    if (link) {
      setLinks({ ...links, [email.trim().toLowerCase()]: link });
      setEmail((held) => (held === email ? '' : held));
      await reload();
    }
    setBusy(false);
  }

  return (
    <section aria-label={t('link.title')}>
      {isWriting ? (
        <form
          className={styles.form}
          onSubmit={(event) => {
            event.preventDefault();
            // The next address replaces this one, also if the user types it before the link was sent.
            event.currentTarget.querySelector('input')?.select();
            void create();
          }}
        >
          <TextField label={t('link.email')} type="email" required autoFocus value={email} onChange={setEmail} />
          <Button type="submit" variant="primary" busy={isBusy}>
            {t('link.create')}
          </Button>
        </form>
      ) : (
        <TextButton onClick={() => setWriting(true)}>{t('link.open')}</TextButton>
      )}
      <p className={styles.hint}>{t(isWriting ? 'link.hint' : 'link.purpose')}</p>
      {status === 'failed' && (
        <p className={styles.hint} role="alert">
          {t('link.listFailed')} <RetryButton size="sm" onRetry={() => void reload()} />
        </p>
      )}
      <ul className={styles.links}>
        {invites
          .filter((invite) => invite.status !== 'accepted')
          .map((invite) => (
            <InviteRow key={invite.inviteId} invite={invite} link={memberOf(links, invite.email)} onRevoked={reload} />
          ))}
      </ul>
    </section>
  );
}

interface InviteRowProps {
  invite: LinkInvite;
  link: string | undefined;
  onRevoked: () => Promise<void>;
}

function InviteRow({ invite: { inviteId, email, role, status, expiresAt }, link, onRevoked }: InviteRowProps) {
  const { t, i18n } = useTranslation(['share', 'team']);
  const [isBusy, setBusy] = useState(false);
  const date = deadlineOf(expiresAt, i18n.language);
  const validity = role ? t('team:invitedAs', { role: t(`team:roles.${role}`), date }) : t('link.validUntil', { date });
  const standing = status === 'expired' ? t('link.expired') : validity;
  return (
    <PersonRow name={email} email="" picture={null} standing={standing} isWaiting>
      {link && (
        <Button size="sm" onClick={() => void copyInviteLink(link)}>
          {t('link.copy')}
        </Button>
      )}
      <Button
        variant="quiet"
        size="sm"
        busy={isBusy}
        aria-label={t('link.revokeOf', { email })}
        onClick={async () => {
          setBusy(true);
          await revokeInviteLink(inviteId);
          await onRevoked();
          setBusy(false);
        }}
      >
        {t('link.revoke')}
      </Button>
    </PersonRow>
  );
}
