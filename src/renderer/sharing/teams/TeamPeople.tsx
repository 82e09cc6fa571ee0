import { Crown, UserMinus } from 'lucide-react';
import { useMemo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import type { SessionUser } from '../../../shared/channels/auth.ts';
import type { AssignableTeamRole, TeamMember, TeamOrganization } from '../../../shared/channels/teamOrganization.ts';
import { EntryBoundary } from '../../platform/errors/ErrorBoundary.tsx';
import { useOwnPicture } from '../../project/access/ownPicture.ts';
import type { ShareCandidate, ShareTarget } from '../../project/access/people.ts';
import { teams } from '../../project/index.ts';
import { addressCandidates } from '../../project/teams/guests.ts';
import { canManageTeam } from '../../project/teams/teamMembership.ts';
import { addToast, Button, type MenuAnchor, PointMenu, Select } from '../../ui/index.ts';
import { MoreButton } from '../../ui/rowControls.tsx';
import { dayOf, deadlineOf } from '../../ui/timeAgo.ts';
import { InviteField } from '../InviteField.tsx';
import { InviteLinkSection } from '../links/InviteLinkSection.tsx';
import { PersonRow } from '../PeopleList.tsx';
import { OwnerTransfer } from './OwnerTransfer.tsx';
import styles from './TeamPeople.module.css';
import { changeTeam, leaveTeam, nameOfMember, offerOwnership, removeMember } from './teamChanges.ts';

const ROLES: readonly AssignableTeamRole[] = ['editor', 'admin'];

/** Lists the members and invitations of a team. The owner and admins can change them. */
export function TeamPeople({ team, user }: { team: TeamOrganization; user: SessionUser }) {
  const { t, i18n } = useTranslation(['team', 'share']);
  const busyKey = useStore(teams.store, (state) => state.busyKey);
  const canManage = canManageTeam(team);
  const invitedAs = (role: AssignableTeamRole, expiresAt: string) =>
    t('invitedAs', { role: t(`roles.${role}`), date: deadlineOf(expiresAt, i18n.language) });
  return (
    <div className={styles.people}>
      <OwnerTransfer team={team} userId={user.id} />
      {canManage && <Invite organizationId={team.organizationId} />}
      <ul className={styles.list} aria-label={t('tabs.people')}>
        {team.members.map((member) => (
          <EntryBoundary key={member.userId} name={nameOfMember(member)}>
            <Member team={team} member={member} self={user} />
          </EntryBoundary>
        ))}
        {team.sentInvitations.map(({ inviteId, email, role, expiresAt }) => (
          <PersonRow
            key={inviteId}
            name={email}
            email=""
            picture={null}
            standing={invitedAs(role, expiresAt)}
            isWaiting
          >
            <Button
              variant="quiet"
              size="sm"
              busy={busyKey === `remove:${inviteId}`}
              aria-label={t('share:takeBackOf', { name: email })}
              onClick={() => void changeTeam(() => teams.remove(team.organizationId, inviteId))}
            >
              {t('share:takeBack')}
            </Button>
          </PersonRow>
        ))}
      </ul>
      {team.role === 'owner' ? (
        team.members.length > 1 && <p className={styles.hint}>{t('leave.owner')}</p>
      ) : (
        <Button
          className={styles.leave}
          busy={busyKey === `remove:${user.id}`}
          onClick={() => void leaveTeam(team, user.id)}
        >
          {t('leave.action')}
        </Button>
      )}
    </div>
  );
}

function Invite({ organizationId }: { organizationId: string }) {
  const { t } = useTranslation(['team', 'share']);
  const [role, setRole] = useState<AssignableTeamRole>('editor');
  const target = useMemo(() => teamPeople(organizationId), [organizationId]);

  async function invite({ userId, email, name }: ShareCandidate): Promise<boolean> {
    const invitee = userId ? { targetUserId: userId } : { email };
    const isInvited = await changeTeam(() => teams.invite(organizationId, invitee, role));
    if (isInvited) addToast({ type: 'success', message: t('share:invited', { name }), replaceKey: 'share-invited' });
    return isInvited;
  }

  return (
    <>
      <div className={styles.invite}>
        <div className={styles.search}>
          <InviteField target={target} hint={t(`roleDetails.${role}`)} invite={invite} />
        </div>
        <RoleSelect label={t('inviteRole')} role={role} onChange={setRole} />
      </div>
      <InviteLinkSection target={{ targetKind: 'team', organizationId }} role={role} />
    </>
  );
}

function Member({ team, member, self }: { team: TeamOrganization; member: TeamMember; self: SessionUser }) {
  const { t, i18n } = useTranslation(['team', 'share']);
  const [menu, setMenu] = useState<MenuAnchor | null>(null);
  const [isBusy, setBusy] = useState(false);
  const { userId, email, role, joinedAt } = member;
  const name = nameOfMember(member);
  const isSelf = userId === self.id;
  // The server returns no pictures for the members, so only the own one is shown.
  const ownPicture = useOwnPicture(self);
  const canChange = canManageTeam(team) && !isSelf && role !== 'owner';

  async function run(change: Promise<unknown>): Promise<void> {
    setBusy(true);
    await change.finally(() => setBusy(false));
  }

  return (
    <PersonRow
      name={isSelf ? t('share:you', { name }) : name}
      email={email ?? ''}
      picture={isSelf ? ownPicture : null}
      standing={t('joined', { date: dayOf(joinedAt, i18n.language) })}
    >
      {canChange ? (
        <>
          <RoleSelect
            label={t('roleOf', { name })}
            role={role}
            onChange={(next) => void run(changeTeam(() => teams.changeRole(team.organizationId, userId, next)))}
          />
          <MoreButton
            label={t('memberMenu', { name })}
            isOpen={menu !== null}
            isBusy={isBusy}
            onOpen={setMenu}
            onClose={() => setMenu(null)}
          />
          <PointMenu
            anchor={menu}
            groups={() => [
              {
                entries: [
                  team.role === 'owner' && {
                    label: t('transfer.action'),
                    icon: Crown,
                    run: () => void run(offerOwnership(team, member)),
                  },
                  {
                    label: t('remove.action'),
                    icon: UserMinus,
                    danger: true,
                    run: () => void run(removeMember(team, member)),
                  },
                ],
              },
            ]}
            onClose={() => setMenu(null)}
          />
        </>
      ) : (
        <span className={styles.role}>{t(`roles.${role}`)}</span>
      )}
    </PersonRow>
  );
}

interface RoleSelectProps {
  label: string;
  role: AssignableTeamRole;
  onChange: (role: AssignableTeamRole) => void;
}

function RoleSelect({ label, role, onChange }: RoleSelectProps) {
  const { t } = useTranslation('team');
  return (
    <Select
      className={styles.roleSelect}
      aria-label={label}
      allowDeselect={false}
      data={ROLES.map((value) => ({ value, label: t(`roles.${value}`) }))}
      value={role}
      onChange={(value) => {
        const next = ROLES.find((one) => one === value);
        if (next && next !== role) onChange(next);
      }}
    />
  );
}

/** People without an account are invited by their address. They can accept it after signing up. */
function teamPeople(organizationId: string): Pick<ShareTarget, 'kind' | 'search'> {
  return {
    kind: 'team',
    async search(query) {
      const found = await teams.search(organizationId, query);
      const candidates: ShareCandidate[] = found.map(({ userId, displayName, email, availability }) => ({
        userId,
        name: displayName ?? email,
        email,
        picture: null,
        availability,
      }));
      return candidates.length > 0 ? candidates : addressCandidates(query);
    },
  };
}
