/** Common parts of all requests for cloud copies of tours: access checks and the response format. */
import { z } from 'zod';
import { SOURCE_PROJECT_ID, type VrSourceFamily } from '../../../src/shared/vr/cloudSources.ts';
import type { ApiAnswer, ApiRequest, Cloud, CloudUser, Database } from '../../contract.ts';
import { Refusal, requireBody } from '../refusal.ts';

/**
 * Exactly one of the two ids is set and the other is null: organizationId for team routes, userId
 * for personal ones. Queries and object paths rely on this.
 */
export interface SourceOwner {
  organizationId: string | null;
  userId: string | null;
}

/**
 * What answer works out once for each request and passes to the handler. By then the body has been
 * validated and, for teams, the membership checked.
 */
export interface SourceCall {
  cloud: Cloud;
  family: VrSourceFamily;
  user: CloudUser;
  owner: SourceOwner;
  projectId: string;
  refuse: (status: number, code: string) => Refusal;
}

/**
 * The project is stored as JSON text. The session, the editor and the end of the lease are set
 * together by extendLease and cleared together by release.
 */
export interface SourceRow {
  id: string;
  project_id: string;
  project: string;
  revision: number;
  session_id: string | null;
  editor_id: string | null;
  lease_expires_at: Date | null;
}

/** Identifies a cloud copy in every request. */
export const target = { organizationId: z.string().optional(), projectId: z.string().regex(SOURCE_PROJECT_ID) };

type Request = { action: string; organizationId?: string; projectId?: string };
/**
 * Demands a handler for each action of the request type and gives it the body of just that action,
 * so a new action without a handler doesn't compile.
 */
type Actions<Body extends Request> = {
  [Action in Body['action']]: (call: SourceCall, body: Extract<Body, { action: Action }>) => Promise<object>;
};

export async function answer<Body extends Request>(
  { family, request, cloud }: { family: VrSourceFamily; request: ApiRequest & { user: CloudUser }; cloud: Cloud },
  shape: z.ZodType<Body>,
  actions: Actions<Body>,
): Promise<ApiAnswer> {
  const { user } = request;
  // Puts the family into each code: 'not_found' becomes vr_team_source_not_found or
  // vr_personal_source_not_found.
  const refuse = (status: number, code: string) => new Refusal(status, `vr_${family}_source_${code}`);
  const body = requireBody(shape, request.body, `vr_${family}_source_request_invalid`);
  // For personal routes the owner comes from the signed-in user alone; an organizationId in the
  // body has no effect.
  const owner = family === 'team' ? await teamOf(cloud, user, body, refuse) : { organizationId: null, userId: user.id };
  // Only list comes without a project id, and its handler doesn't read this field.
  const call = { cloud, family, user, owner, projectId: body.projectId ?? '', refuse };
  // The cast is needed because TypeScript can't see that the chosen handler and the body belong to
  // the same action.
  const run = actions[body.action as Body['action']] as (call: SourceCall, body: Body) => Promise<object>;
  return { body: { success: true, receipt: await run(call, body) } };
}

/**
 * Looks up the membership on each request, so a user who leaves the team is refused from the next
 * request on. Any role is enough.
 */
async function teamOf(
  cloud: Cloud,
  user: CloudUser,
  { organizationId }: Request,
  refuse: SourceCall['refuse'],
): Promise<SourceOwner> {
  const [member] = await cloud.database.sql(
    'select 1 from organization_members where organization_id = $1 and user_id = $2',
    [organizationId ?? '', user.id],
  );
  if (!member) throw refuse(403, 'forbidden');
  return { organizationId: organizationId ?? '', userId: null };
}

/**
 * Finds the copy by owner and project and locks its row. The lock lasts until the transaction
 * ends, so callers that check and then write must pass the database of their transaction. One
 * owner column is always null, which "=" would never match; hence "is not distinct from".
 */
export async function findSource(
  { owner, projectId, refuse }: SourceCall,
  { sql }: Pick<Database, 'sql'>,
): Promise<SourceRow> {
  const [source] = await sql<SourceRow>(
    `select * from api.vr_sources where organization_id is not distinct from $1 and user_id is not distinct from $2
       and project_id = $3 for update`,
    [owner.organizationId, owner.userId, projectId],
  );
  if (!source) throw refuse(404, 'not_found');
  return source;
}

/**
 * A lease that ends exactly now has expired.
 */
export function isLeased({ lease_expires_at: end }: SourceRow, cloud: Cloud): boolean {
  return end !== null && end.getTime() > cloud.now();
}

/** Throws a refusal if the session doesn't hold the lease, for example because another session has taken it over. */
export function requireLease(source: SourceRow, sessionId: string, { cloud, refuse }: SourceCall): void {
  // The holder is refused too once its time is up, even if nobody else has taken the lease. It has
  // to acquire it again.
  if (source.session_id !== sessionId || !isLeased(source, cloud)) throw refuse(409, 'lease_required');
}
