/** Owners of published tours: an account, or a team that the account belongs to. */
import { createHash } from 'node:crypto';
import { organizationId } from '../../../src/shared/teams/teamValues.ts';
import { publishProjectId, type VrTeamSource } from '../../../src/shared/vr/publishing/publishShapes.ts';
import type { CloudUser, Database } from '../../contract.ts';
import { Refusal } from '../refusal.ts';

export interface PageOwner {
  organizationId: string | null;
  userId: string | null;
}

type Sql = Pick<Database, 'sql'>;

/** Identifies pages in the requests of their owners. */
export const ownerFields = { organizationId: organizationId.nullish() };
export const projectField = { projectId: publishProjectId };

export async function ownerOf(database: Sql, user: CloudUser, organization?: string | null): Promise<PageOwner> {
  if (!organization) return { organizationId: null, userId: user.id };
  const [member] = await database.sql(
    'select 1 from organization_members where organization_id = $1 and user_id = $2',
    [organization, user.id],
  );
  if (!member) throw new Refusal(403, 'vr_publish_organization_forbidden');
  return { organizationId: organization, userId: null };
}

/** Throws a refusal unless the team has the tour in this revision or a newer one. */
export async function requireTeamSource(database: Sql, source: VrTeamSource): Promise<void> {
  const [stored] = await database.sql(
    'select 1 from api.vr_sources where organization_id = $1 and project_id = $2 and revision >= $3',
    [source.organizationId, source.projectId, source.revision],
  );
  if (!stored) throw new Refusal(409, 'vr_publish_team_source_not_found');
}

export function ownerKey({ organizationId, userId }: PageOwner): string {
  return organizationId ?? userId ?? '';
}

/** The folder of the owner's files. Clients accept only names of 8 to 128 characters, and ids of teams can be shorter. */
export function ownerScope(owner: PageOwner): string {
  const key = ownerKey(owner);
  return key.length < 8 ? createHash('sha256').update(key).digest('hex') : key;
}
