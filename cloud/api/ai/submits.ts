/** Accepts AI jobs. All inputs of a job must exist, and a repeated request returns the existing job. */
import { randomUUID } from 'node:crypto';
import type { ServerJobStatus } from '../../../src/shared/ai/serverJobStatus.ts';
import { isRecord, type LooseRecord, textOf } from '../../../src/shared/records/looseValues.ts';
import { memberOf } from '../../../src/shared/records/memberOf.ts';
import type { ApiRequest, Cloud, CloudUser, RouteFamily } from '../../contract.ts';
import { findOnBoard } from '../assets/boards.ts';
import { findAsset } from '../assets/objects.ts';
import { Refusal } from '../refusal.ts';
import { errorWordOf, FEATURES, type RequiredInput } from './features.ts';
import { insertJob, type JobRow, readJob } from './jobs.ts';
import { jobRunnerOf } from './runner.ts';
import { statusOf } from './status.ts';
import { readTeamJob, requireTeam, teamStatusOf } from './teamJobs.ts';
import { teamTypeOf } from './teamRecipes.ts';

/**
 * Each key of `FEATURES` becomes one route. The closure passes that key to `submit`, so a new
 * feature needs no change here.
 */
export const submitRoutes: RouteFamily['routes'] = Object.fromEntries(
  Object.keys(FEATURES).map((name) => [
    `POST /api/ai/${name}/jobs`,
    async (request: ApiRequest & { user: CloudUser }, cloud: Cloud) => ({ body: await submit(name, request, cloud) }),
  ]),
);

/**
 * The order matters: the team's access is checked first, then an existing job is answered, and
 * only a new job goes through the quota, `check` and input steps. A repeated request therefore
 * still succeeds after one of its pictures was deleted.
 */
async function submit(name: string, { user, headers, body }: ApiRequest & { user: CloudUser }, cloud: Cloud) {
  const feature = memberOf(FEATURES, name);
  if (!feature || !isRecord(body)) throw new Refusal(400, 'ai_request_invalid');
  // The header wins over `jobId` in the body. Without either, every attempt gets a new id, so a
  // repeat can't be recognized. Team requests need an id from the client, because `requireTeam`
  // compares it with `operationId`.
  const id = textOf(headers['idempotency-key']) || textOf(body.jobId) || randomUUID();
  const team = await requireTeam(cloud, user, { id, feature: name, body });
  const readStatus = async () =>
    team
      ? teamStatusOf(cloud, await readTeamJob(cloud, user, id))
      : statusOf(cloud, await readJob(cloud.database, user, id));
  // The status is read back from the database, so a new and a repeated request get the same form
  // of answer. The option and the prepared source come from the current body.
  const answer = async (): Promise<ServerJobStatus> => ({
    ...(await readStatus()),
    ...(feature.option && { option: feature.option(body) }),
    ...(body.preparedSourceAssetId ? { preparedSourceAssetId: textOf(body.preparedSourceAssetId) } : {}),
    ...(body.preparedSourceMime ? { preparedSourceMime: textOf(body.preparedSourceMime) } : {}),
  });
  // The lookup is by id alone, without the user, so that an id taken by another account is noticed
  // and answered with 409.
  const [known] = await cloud.database.sql<Pick<JobRow, 'user_id' | 'organization_id' | 'board_id'>>(
    'select user_id, organization_id, board_id from public.jobs where id = $1',
    [id],
  );
  // A team job's id can't be used again for another board or organization, even by the same user.
  const isSamePlace = !team || (known?.organization_id === team.organizationId && known.board_id === body.boardId);
  const isOwn = known?.user_id === user.id && isSamePlace;
  if (known && !isOwn) throw new Refusal(409, 'job_id_taken');
  if (known) return answer();

  if (cloud.settings.TARVEXBRD_AI_OUTCOME === 'quota') throw new Refusal(402, 'generation_quota_exceeded');
  feature.check?.(body);
  const inputs: Record<string, string> = {};
  // The first input that can't be found ends the request here, before `insertJob`, so no job is
  // left behind.
  for (const input of feature.inputs(body)) inputs[input.name] = await findInput(cloud, user, body, input);
  const boardId = textOf(body.boardId) || null;
  const [sourceAssetId, sourceNodeId] = [textOf(body.sourceAssetId) || null, textOf(body.sourceNodeId) || null];
  // Two equal requests can both get past the lookup above, since nothing holds the id in between.
  // `made` then decides whether this request starts the job.
  const made = await insertJob(
    cloud.database,
    user,
    {
      id,
      type: team ? teamTypeOf(name) : errorWordOf(feature.type, body),
      feature: name,
      boardId,
      team,
      provider: feature.provider,
      model: textOf(body.model) || textOf(body.modelId) || null,
      summary: {
        client: { tempTaskId: textOf(body.tempTaskId) || null },
        board: { boardId },
        source: { assetId: sourceAssetId, sourceNodeId, dimensions: body.dimensions ?? null },
        ...feature.summary(body),
      },
      sourceAssetId,
      sourceNodeId,
      body,
      inputs,
    },
    new Date(cloud.now()),
  );
  try {
    // The `await` is needed: without it, `finally` would start the job before the status was read.
    return await answer();
  } finally {
    // Start the job even if creating the response failed: a repeated request would find the job but not start it.
    if (made) jobRunnerOf(cloud).run(id);
  }
}

/** Returns the object key of the picture, which must belong to the account or to a board that it can see. */
async function findInput(
  cloud: Cloud,
  user: CloudUser,
  body: LooseRecord,
  { word, assetId }: RequiredInput,
): Promise<string> {
  if (!assetId) throw new Refusal(400, `missing_${word}_asset`);
  const boardId = textOf(body.boardId);
  // Read the team's copy for team boards: the user could delete a personal one before the job runs.
  const isOfTeam = body.ownerScope === 'organization';
  const asset =
    (isOfTeam ? undefined : await findAsset(cloud.database, user.id, assetId)) ??
    (boardId ? await findOnBoard(cloud, user, boardId, assetId) : undefined);
  // The database may know an asset whose bytes are missing from storage. Both cases end in the
  // same refusal.
  const isStored = asset && (await cloud.objects.head(cloud.buckets.assets, asset.object_key));
  if (!asset || !isStored) {
    throw new Refusal(400, `${word}_asset_not_readable`, { message: 'The server does not hold this picture.' });
  }
  return asset.object_key;
}
