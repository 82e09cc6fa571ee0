/** The phone layout groups projects by space: the account's own, one for each team, and shared ones. */

export interface SpaceMembership {
  organizationId: string;
  organizationName?: string | null;
}

export interface SpaceEntry {
  /** "personal", or "team:" with the id of the team. */
  key: string;
  personal: boolean;
  organizationId: string | null;
  name: string;
}

const PERSONAL: SpaceEntry = { key: 'personal', personal: true, organizationId: null, name: '' };

export function spaceEntries<Membership extends SpaceMembership>(
  memberships: readonly Membership[],
  shown: { personal: boolean; teams: boolean },
  isMember: (membership: Membership, showsTeams: boolean) => boolean = (_, showsTeams) => showsTeams,
): SpaceEntry[] {
  const teams = new Map<string, SpaceEntry>();
  for (const membership of memberships) {
    const { organizationId, organizationName } = membership;
    if (teams.has(organizationId) || !isMember(membership, shown.teams)) continue;
    const key = `team:${organizationId}`;
    teams.set(organizationId, { key, personal: false, organizationId, name: organizationName ?? '' });
  }
  return [...(shown.personal ? [PERSONAL] : []), ...teams.values()];
}

export interface SpaceRow {
  kind: string;
  organizationId?: string | null;
  organizationName?: string | null;
}

export interface ListSection<Row> {
  key: string;
  kind: 'personal' | 'team' | 'shared';
  name: string;
  rows: Row[];
}

/** Returns the own projects first, then those of each team, then shared ones. Empty sections are left out. */
export function listSections<Row extends SpaceRow>(rows: readonly Row[]): ListSection<Row>[] {
  const personal: ListSection<Row> = { key: 'personal', kind: 'personal', name: '', rows: [] };
  const shared: ListSection<Row> = { key: 'shared', kind: 'shared', name: '', rows: [] };
  const teams = new Map<string, ListSection<Row>>();
  const sectionOf = ({ kind, organizationId, organizationName }: Row) => {
    if (kind !== 'team') return kind === 'shared' ? shared : personal;
    const key = `team:${organizationId}`;
    const team = teams.get(key) ?? { key, kind: 'team', name: organizationName ?? '', rows: [] };
    teams.set(key, team);
    return team;
  };
  for (const row of rows) sectionOf(row).rows.push(row);
  return [personal, ...teams.values(), shared].filter((section) => section.rows.length > 0);
}
