import { useCallback, useEffect } from 'react';
import { useStore } from 'zustand';
import { createTeamMembership } from '../../project/teams/teamMembership.ts';

export const teams = createTeamMembership({ onChanged: () => {} });

/** Returns the user's teams. If they can't be read now, for example offline, these are the ones that were read last. */
export function useTeams() {
  const { status, membership } = useStore(teams.store);
  // The last known teams stay.
  const refresh = useCallback(() => teams.read().then(noResult, noResult), []);
  useEffect(() => void refresh(), [refresh]);
  const { organizations } = membership;
  return {
    organizations,
    isFormerTeam: (id: string) => status === 'ready' && !organizations.some((team) => team.organizationId === id),
    refresh,
  };
}

function noResult(): void {}
