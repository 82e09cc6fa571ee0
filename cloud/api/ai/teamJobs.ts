/** Access rules for AI jobs on team boards: who may start them, and what members can read of their own jobs. */
import type { ServerJobStatus } from '../../../src/shared/ai/serverJobStatus.ts';
import { buildCanonicalHistoryMetadata } from '../../../src/shared/history/canonicalHistoryMetadata.ts';
import { type LooseRecord, textOf } from '../../../src/shared/records/looseValues.ts';
import { memberOf } from '../../../src/shared/records/memberOf.ts';
import { isUuid } from '../../../src/shared/records/shapes.ts';
import { namesTeamBoard } from '../../../src/shared/teams/teamValues.ts';
import type { Cloud, CloudUser, Database } from '../../contract.ts';
import { Refusal } from '../refusal.ts';
import { readRights } from '../team/assets/objects.ts';
import { errorWordOf, FEATURES } from './features.ts';
import type { JobRequest, JobRow } from './jobs.ts';
import { teamRecipeOf, teamStatusFields } from './teamRecipes.ts';

export interface JobTeam {
  organizationId: string;
  projectId: string;
}

/** Returns null for requests outside of team boards. */
export async function requireTeam(
  cloud: Cloud,
  user: CloudUser,
  { id, feature, body }: { id: string; feature: string; body: LooseRecord },
): Promise<JobTeam | null> {
  if (body.ownerScope !== 'organization') {
    // Without this check, the result would belong to the user's account and be hidden from everybody else on the board.
    if (namesTeamBoard(body.boardId)) throw new Refusal(403, 'team_ai_scope_invalid');
    return null;
  }
  const boardId = textOf(body.boardId);
  if (!isUuid(id.toLowerCase()) || textOf(body.operationId) !== id) throw new Refusal(400, 'team_ai_request_invalid');
  const rights = await readRights(cloud, boardId, user);
  // People outside the team can't generate, because the team pays for the pictures.
  if (!rights?.may_edit || rights.authority_kind !== 'team_member') throw new Refusal(403, 'team_ai_access_denied');
  const [board] = await cloud.database.sql<{ project: string }>(
    'select real_project_id as project from public.boards where id = $1',
    [boardId],
  );
  const team = { organizationId: rights.organization_id, projectId: board?.project ?? '' };
  if (body.organizationId !== team.organizationId || body.projectId !== team.projectId) {
    throw new Refusal(403, 'team_ai_scope_invalid');
  }
  teamRecipeOf(feature, body);
  return team;
}

/**
 * Throws a refusal if the account has left the team. A job can still be read while its board is in the trash: clients end
 * a refused job as failed, and the paid result would be missing after the board was restored. `boardId` is needed if the
 * result was copied to another board.
 */
export async function readTeamJob(cloud: Cloud, user: CloudUser, id: string, boardId?: string): Promise<JobRow> {
  const [row] = await cloud.database.sql<JobRow>(
    'select * from public.jobs where id = $1 and user_id = $2 and organization_id is not null',
    [id, user.id],
  );
  if (!row) throw new Refusal(404, 'job_not_found');
  const [access] = await cloud.database.sql<{ allowed: boolean }>(
    "select internal.board_role($1, $2) in ('owner', 'admin', 'editor') as allowed",
    [boardId ?? row.board_id, user.id],
  );
  if (!access?.allowed) throw new Refusal(403, 'team_ai_job_unavailable');
  return row;
}

export async function teamStatusOf(cloud: Cloud, job: JobRow): Promise<ServerJobStatus> {
  const [request] = await cloud.database.sql<Pick<JobRequest, 'feature' | 'body'>>(
    'select feature, body from api.job_requests where job_id = $1',
    [job.id],
  );
  if (!request) throw new Refusal(404, 'job_not_found');
  const [result] = await cloud.database.sql<{ mime_type: string; file_ext: string }>(
    'select mime_type, file_ext from api.asset_objects where owner_organization_id = $1 and asset_id = $2',
    [job.organization_id, job.result_asset_id],
  );
  const { feature, body } = request;
  return {
    success: true,
    jobId: job.id,
    status: job.status,
    ownerScope: 'organization',
    organizationId: job.organization_id ?? '',
    projectId: job.project_id ?? '',
    boardId: job.board_id ?? '',
    type: job.type,
    ...teamStatusFields(feature, body, job.result_asset_id ?? undefined),
    tempTaskId: textOf(body.tempTaskId) || null,
    sourceAssetId: job.source_asset_id,
    sourceNodeId: job.source_node_id,
    resultAssetId: job.result_asset_id,
    resultMime: result?.mime_type ?? null,
    resultFileExt: result?.file_ext ?? null,
    historyId: job.history_id,
    failureCode: job.failure_code,
    failureMessageForUser: job.failure_message_for_user,
    provider: job.provider,
    providerStatus: job.provider_status,
    providerJobId: job.provider_job_id,
  };
}

export async function writeTeamHistory(
  database: Pick<Database, 'sql'>,
  { id, user_id, organization_id, board_id, feature: name, body }: JobRequest,
  { historyId, resultAssetId, now }: { historyId: string; resultAssetId: string; now: Date },
): Promise<void> {
  const feature = memberOf(FEATURES, name);
  if (!feature) throw new Error(`No feature is called "${name}".`);
  const recipe = teamRecipeOf(name, body, resultAssetId);
  const type = errorWordOf(feature.historyType, body);
  const label = feature.label(body);
  const { historySurface } = buildCanonicalHistoryMetadata({ type, options: feature.historyOptions(body) });
  const written = await database.sql(
    `insert into public.organization_history
       select $1, $2, real_project_id, board_folder_id, id, $4, $5, $6, $7, $8, 'success', $9, $10, $11
       from public.boards where id = $3 returning 1`,
    [
      ...[historyId, organization_id, board_id, user_id, recipe.feature, historySurface ?? 'image-create', label, type],
      ...[recipe, resultAssetId, now],
    ],
  );
  if (!written.length) throw new Error(`The board of the job ${id} is gone.`);
}
