/** The team that is being created or managed in the dialog, which lists and menus can open. */
import { create } from 'zustand';

export type ShownTeam = { kind: 'new' } | { kind: 'settings'; organizationId: string };

export const useTeamDialog = create<{ shown: ShownTeam | null }>(() => ({ shown: null }));

export function openTeamDialog(shown: ShownTeam): void {
  useTeamDialog.setState({ shown });
}

export function closeTeamDialog(): void {
  useTeamDialog.setState({ shown: null });
}
