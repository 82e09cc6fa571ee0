/** Converts generated models to other file formats. */
import { createHash } from 'node:crypto';
import { z } from 'zod';
import type { Cloud, RouteHandler } from '../../contract.ts';
import { findAsset, personalKey, upsertAsset } from '../assets/objects.ts';
import { Refusal, requireBody } from '../refusal.ts';
import { registerTeamAsset, teamKey } from '../team/assets/objects.ts';
import type { ConvertedFormat } from './drawing/convertModel.ts';
import { createDrawingThread } from './drawing/drawingThread.ts';
import { type JobRow, readJob } from './jobs.ts';
import { readTeamJob } from './teamJobs.ts';

/**
 * Unknown keys are refused. "glb" is missing here, unlike in the body for teams.
 */
const personalBody = z.strictObject({ format: z.enum(['fbx', 'obj']) });
const teamBody = z.strictObject({
  ownerScope: z.literal('organization'),
  organizationId: z.string(),
  projectId: z.string(),
  boardId: z.string(),
  conversionId: z.string().min(1).max(200),
  format: z.enum(['glb', 'fbx', 'obj']),
});

/**
 * An OBJ conversion is an archive with three files, hence the ZIP type.
 */
const MIMES: Readonly<Record<ConvertedFormat, string>> = {
  glb: 'model/gltf-binary',
  fbx: 'application/octet-stream',
  obj: 'application/zip',
};
/**
 * 86400 seconds, after which the signed address in the reply expires.
 */
const ADDRESS_SECONDS = 24 * 60 * 60;

/** Separate from the thread of the jobs, so that conversions don't have to wait for videos. */
const drawingThread = createDrawingThread();

export const conversionRoutes: Readonly<Record<string, RouteHandler>> = {
  async 'POST /api/ai/3d/jobs/:id/convert'({ user, params, body }, cloud) {
    const id = params.id ?? '';
    // The presence of the key decides, not its value. A body with a wrong `ownerScope` is
    // therefore refused by `teamBody` and not treated as a personal request.
    const isTeam = typeof body === 'object' && body !== null && 'ownerScope' in body;
    if (!isTeam) {
      const { format } = requireBody(personalBody, body, 'threed_convert_request_invalid');
      return { body: await convertOwn(cloud, await readJob(cloud.database, user, id), format) };
    }
    const { conversionId, ...options } = requireBody(teamBody, body, 'threed_convert_request_invalid');
    const job = await readTeamJob(cloud, user, id, options.boardId);
    return { body: await convertForTeam(cloud, job, { conversionId, ...options }) };
  },
};

/**
 * Stores the converted file as an asset of the account that owns the job and returns a signed
 * address for it. A job without a result finds no model, which `convertedFile` refuses.
 */
async function convertOwn(cloud: Cloud, job: JobRow, format: ConvertedFormat) {
  const model = await findAsset(cloud.database, job.user_id, job.result_asset_id ?? '');
  const file = await convertedFile(cloud, job, model?.object_key, format);
  // Only reported to the caller: the id is the hash of the converted bytes, so the conversion has
  // to run in any case. The lookup must come before `upsertAsset`, which would make it true for
  // every request.
  const cached = (await findAsset(cloud.database, job.user_id, file.id)) !== undefined;
  const stored = await cloud.objects.write(
    cloud.buckets.assets,
    personalKey(job.user_id, file.id, format),
    file.bytes,
    MIMES[format],
  );
  await upsertAsset(cloud.database, job.user_id, file.id, format, stored);
  return {
    success: true,
    cached,
    url: cloud.objects.presignGet(cloud.buckets.assets, stored.key, { expiresSeconds: ADDRESS_SECONDS }),
    assetId: file.id,
    historyId: job.history_id,
    r2Key: stored.key,
    mimeType: MIMES[format],
    sizeBytes: stored.size,
    conversionJobId: null,
  };
}

/**
 * Does the same for a team, but first checks that the model is on the given board, and that board,
 * project and organization belong together.
 */
async function convertForTeam(cloud: Cloud, job: JobRow, options: z.output<typeof teamBody>) {
  const { organizationId, projectId, boardId, conversionId, format, ownerScope } = options;
  // The model may have been copied to other boards of the team.
  const [shown] = await cloud.database.sql(
    `select from api.team_board_assets a join public.boards b on b.id = a.board_id
     where b.id = $1 and b.real_project_id = $2 and internal.owning_organization(b.id) = $3 and a.asset_id = $4`,
    [boardId, projectId, organizationId, job.result_asset_id],
  );
  // The query selects no columns, so a match is an empty object, which is still truthy, and no
  // match is undefined. The job itself must belong to the organization too.
  if (!shown || job.organization_id !== organizationId) throw new Refusal(403, 'team_ai_scope_invalid');
  const [model] = await cloud.database.sql<{ object_key: string }>(
    'select object_key from api.asset_objects where owner_organization_id = $1 and asset_id = $2',
    [organizationId, job.result_asset_id],
  );
  const file = await convertedFile(cloud, job, model?.object_key, format);
  // The key keeps "obj" as its extension, although the reply calls the same file "zip".
  const key = teamKey(organizationId, { asset_id: file.id, file_ext: format });
  // Has to be asked before the write, since afterwards the object exists in any case.
  const cached = (await cloud.objects.head(cloud.buckets.assets, key)) !== null;
  const stored = await cloud.objects.write(cloud.buckets.assets, key, file.bytes, MIMES[format]);
  await registerTeamAsset(cloud, { organization: organizationId, boardId, assetId: file.id, fileExt: format, stored });
  return {
    success: true,
    ownerScope,
    organizationId,
    projectId,
    boardId,
    jobId: job.id,
    historyId: job.history_id,
    cached,
    conversionId,
    format,
    status: 'completed',
    assetId: file.id,
    mimeType: MIMES[format],
    fileExt: format === 'obj' ? 'zip' : format,
    sizeBytes: stored.size,
    failureCode: null,
  };
}

/**
 * Refuses jobs that didn't make a 3D model with 404, and models whose row or object is gone with
 * 410. Equal bytes get the same id, so repeating a conversion with the same output leads to the
 * same key.
 */
async function convertedFile(cloud: Cloud, job: JobRow, modelKey: string | undefined, format: ConvertedFormat) {
  if (!['threed', 'team_threed'].includes(job.type)) throw new Refusal(404, 'threed_job_not_found');
  const glb = modelKey && (await cloud.objects.read(cloud.buckets.assets, modelKey));
  if (!glb) throw new Refusal(410, 'threed_convert_source_expired');
  const bytes = await drawingThread.ask('convertModel', glb, format);
  return { bytes, id: createHash('sha256').update(bytes).digest('hex') };
}
