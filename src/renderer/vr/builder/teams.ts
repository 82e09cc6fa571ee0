import { useCallback, useEffect, useState } from 'react';
import { useStore } from 'zustand';
import { createTeamMembership } from '../../project/teams/teamMembership.ts';

export const teams = createTeamMembership({ onChanged: () => {} });

/** Returns the user's teams. If they can't be read now, for example offline, these are the ones that were read last. */
export function useTeams() {
  const { membership } = useStore(teams.store);
  // The teams that were read earlier may lack one that the user has joined since.
  const [isFresh, setFresh] = useState(false);
  const refresh = useCallback(async () => {
    await teams.read().then(
      () => setFresh(true),
      () => {}, // The last known teams stay.
    );
  }, []);
  useEffect(() => void refresh(), [refresh]);
  const { organizations } = membership;
  return {
    organizations,
    isFormerTeam: (id: string) => isFresh && !organizations.some((team) => team.organizationId === id),
    refresh,
  };
}
