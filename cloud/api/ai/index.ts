/**
 * Replaces a real AI provider: all features have jobs, progress and history entries, but the cloud draws a simple
 * picture from the request.
 */
import { z } from 'zod';
import type { RouteFamily } from '../../contract.ts';
import { Refusal, requireBody } from '../refusal.ts';
import { conversionRoutes } from './conversions.ts';
import { helperRoutes } from './helpers.ts';
import { advanceJob, readJob } from './jobs.ts';
import { preparedReferenceRoutes } from './preparedReferences.ts';
import { jobRunnerOf } from './runner.ts';
import { statusOf } from './status.ts';
import { submitRoutes } from './submits.ts';
import { readTeamJob, teamStatusOf } from './teamJobs.ts';

/** The database may have been unreachable when a job ended. The user would see that job run forever. */
const RESUME_MS = 15_000;

const ackBody = z.strictObject({ jobId: z.string().min(1) });
const mimesBody = z.strictObject({ assetIds: z.array(z.string().min(1).max(256)).max(200) });

export const family: RouteFamily = {
  name: 'AI generation',
  routes: {
    ...submitRoutes,
    ...helperRoutes,
    ...preparedReferenceRoutes,
    ...conversionRoutes,

    'GET /api/ai/jobs/:id': async ({ user, params }, cloud) => ({
      body: await statusOf(cloud, await readJob(cloud.database, user, params.id ?? '')),
    }),

    /** Doesn't change a finished job; the response contains its status. */
    async 'POST /api/ai/jobs/:id/cancel'({ user, params }, cloud) {
      const { id } = await readJob(cloud.database, user, params.id ?? '');
      const now = new Date(cloud.now());
      await advanceJob(cloud.database, id, now, { status: 'cancelled', cancelled_at: now, terminal_at: now });
      return { body: await statusOf(cloud, await readJob(cloud.database, user, id)) };
    },

    /** Returns the status of all kinds of jobs on team boards, despite the name of the route. */
    'GET /api/team/ai/text-to-image': async ({ user, query }, cloud) => ({
      body: await teamStatusOf(cloud, await readTeamJob(cloud, user, query.get('jobId') ?? '')),
    }),

    async 'POST /api/jobs/ack'({ user, body }, cloud) {
      const { jobId } = requireBody(ackBody, body, 'job_ack_request_invalid');
      const [row] = await cloud.database.sql<{ status: string; acked_at: Date }>(
        `update public.jobs set ack = true, acked_at = coalesce(acked_at, $3)
           where id = $1 and user_id = $2 and organization_id is null and terminal_at is not null returning status, acked_at`,
        [jobId, user.id, new Date(cloud.now())],
      );
      if (row) return { body: { success: true, jobId, status: row.status, ackedAt: row.acked_at.toISOString() } };
      await readJob(cloud.database, user, jobId);
      throw new Refusal(409, 'job_not_finished');
    },

    async 'POST /api/jobs/result-mimes'({ user, body }, cloud) {
      const { assetIds } = requireBody(mimesBody, body, 'job_result_mimes_request_invalid');
      const items = await cloud.database.sql(
        `select asset_id as "assetId", mime_type as "mimeType" from api.asset_objects
           where owner_user_id = $1 and asset_id = any ($2)`,
        [user.id, assetIds],
      );
      return { body: { items } };
    },
  },
  start(cloud) {
    const jobs = jobRunnerOf(cloud);
    const resume = () => jobs.resume().catch((error) => console.error('[cloud] AI jobs could not be resumed:', error));
    void resume();
    const rounds = setInterval(resume, RESUME_MS);
    return () => {
      clearInterval(rounds);
      return jobs.stop();
    };
  },
};
