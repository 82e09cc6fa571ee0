/**
 * Manages people from outside a team who edit one of its projects. Only the owner and admins of the team can do this.
 */

import type { TeamExternalAccess } from '../../../shared/channels/teamExternalEditors.ts';
import { codedError, codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { emailAddress } from '../../../shared/teams/teamValues.ts';
import type { InvokeMain } from '../../bridge/index.ts';
import type { ShareCandidate, SharePerson, ShareTarget } from '../access/people.ts';
import { confirmed } from '../actions/actionParts.ts';
import { accountOfCommand, createRequestIds } from './teamCommands.ts';

export function guestsOf(boardId: ProjectId, invoke: InvokeMain): ShareTarget {
  let send = createRequestIds();
  return {
    kind: 'project',
    id: boardId,
    async readPeople() {
      const wish = { ...accountOfCommand(), boardId };
      return confirmed(await invoke('board-share:team-external-list-access', wish)).access.map(personOf);
    },
    async search(query) {
      return addressCandidates(query);
    },
    async invite({ email }) {
      try {
        const answer = await send(['invite', email], (requestId) =>
          invoke('board-share:team-external-invite', { ...accountOfCommand(), boardId, email, requestId }),
        );
        confirmed(answer);
      } catch (error) {
        throw (codeOf(error) ?? messageOf(error)) === 'team_member_exists' ? codedError('already_member') : error;
      }
    },
    async remove({ inviteId }) {
      await endGuestAccess(inviteId ?? '', invoke);
      // The server would take a new invitation for the repetition of an earlier one whose answer was lost.
      send = createRequestIds();
    },
  };
}

/** Can be called by the team or by the guest. */
export async function endGuestAccess(accessId: string, invoke: InvokeMain): Promise<void> {
  const wish = { ...accountOfCommand(), accessId, requestId: crypto.randomUUID() };
  const answer = await invoke('board-share:team-external-revoke', wish);
  // The access has already ended.
  if (!answer.success && answer.error === 'team_external_access_not_found') return;
  confirmed(answer);
}

/** Returns a candidate if the query is a valid address, because people without an account can be invited, too. */
export function addressCandidates(query: string): ShareCandidate[] {
  const { data: email } = emailAddress.regex(/\.[^\s@.]{2,}$/).safeParse(query);
  return email ? [{ userId: null, name: email, email, picture: null, availability: 'available' }] : [];
}

function personOf({ accessId, status, userId, displayName, email, expiresAt }: TeamExternalAccess): SharePerson {
  return {
    userId: userId ?? accessId,
    name: displayName ?? email ?? '',
    email: email ?? '',
    picture: null,
    standing: status === 'active' ? 'member' : 'invited',
    inviteId: accessId,
    stateVersion: null,
    expiresAt,
  };
}
