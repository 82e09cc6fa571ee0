/** Runs AI jobs in the background, and resumes unfinished ones after a restart or an outage of the database. */
import { createHash, randomUUID } from 'node:crypto';
import { setTimeout as wait } from 'node:timers/promises';
import { createPermits } from '../../../src/shared/async/permits.ts';
import { memberOf } from '../../../src/shared/records/memberOf.ts';
import type { Cloud, Database } from '../../contract.ts';
import { personalKey, upsertAsset } from '../assets/objects.ts';
import { registerTeamAsset, teamKey } from '../team/assets/objects.ts';
import { createDrawingThread } from './drawing/drawingThread.ts';
import type { DrawnFile } from './drawing/pictures.ts';
import { FEATURES } from './features.ts';
import { type StoredResult, writeGeneration } from './generations.ts';
import {
  advanceJob,
  countDrawingAttempt,
  type JobRequest,
  listActiveJobs,
  readJobRequest,
  resetDrawingAttempts,
} from './jobs.ts';
import { writeTeamHistory } from './teamJobs.ts';

/** Minimum duration of a job, so that programs show its progress. Drawing alone is often faster. */
const USUAL_SECONDS = 3.4;
/** A job that crashes the server would otherwise crash it again after every restart. */
const MAX_DRAWING_ATTEMPTS = 2;
/**
 * Saved with the job for its user. The actual error goes only to the server's log.
 */
const FAILURE_MESSAGE = '결과를 만들지 못했습니다. 다시 시도해 주세요.';

/** One runner per cloud, because tests start several clouds in one process. */
const runners = new WeakMap<Cloud, JobRunner>();

/**
 * Callers with the same cloud must share a runner, because the list of running jobs and the single
 * drawing permit exist once per runner.
 */
export function jobRunnerOf(cloud: Cloud): JobRunner {
  const runner = runners.get(cloud) ?? createJobRunner(cloud);
  runners.set(cloud, runner);
  return runner;
}

export type JobRunner = ReturnType<typeof createJobRunner>;

/**
 * `run` starts `processJob` without waiting for it. That moves the job's row from step to step,
 * draws the picture and hands it to `complete`; errors go to `fail`, unless the runner is
 * stopping.
 */
function createJobRunner(cloud: Cloud) {
  const { database, settings } = cloud;
  const drawingThread = createDrawingThread();
  // Holds each job from `run` until it has settled, so that `resume` doesn't start it a second
  // time.
  const running = new Map<string, Promise<void>>();
  /** Jobs are drawn one at a time, so that a crash counts only for the job that may have caused it. */
  const drawings = createPermits(1);
  // An aborted controller can't be reset, so a stopped runner is finished and a new one has to be
  // created.
  const stopping = new AbortController();
  const now = () => new Date(cloud.now());

  // The shares in `processJob` add up to 1. With the usual 3.4 seconds, the first wait takes 0.51
  // seconds. `stop` makes a pending wait reject, which ends the job's processing.
  const simulateWork = (share: number) =>
    wait(Number(settings.TARVEXBRD_AI_JOB_SECONDS ?? USUAL_SECONDS) * share * 1000, undefined, {
      signal: stopping.signal,
    });

  // `advanceJob` returns false once the job has ended, for example by cancellation, so each step
  // checks it and leaves quietly instead of overwriting the final status.
  async function processJob(id: string): Promise<void> {
    const request = await readJobRequest(database, id);
    if (!request) return;
    await simulateWork(0.15);
    if (!(await advanceJob(database, id, now(), { status: 'charged' }))) return;
    await simulateWork(0.15);
    // Derived from the job's id, so a resumed job gets the same value again.
    const providerJobId = `draw_${createHash('sha256').update(id).digest('hex').slice(0, 20)}`;
    const submitted = { status: 'provider_waiting', provider_status: 'IN_PROGRESS', provider_job_id: providerJobId };
    if (!(await advanceJob(database, id, now(), { ...submitted, provider_submitted_at: now() }))) return;
    // Both run at the same time, so this step lasts as long as the slower one: at least 1.87
    // seconds with the usual duration.
    const [drawing] = await Promise.all([draw(request), simulateWork(0.55)]);
    const drawn = { status: 'result_ingesting', provider_status: 'COMPLETED', provider_completed_at: now() };
    if (!(await advanceJob(database, id, now(), { ...drawn, ingestion_started_at: now() }))) return;
    await simulateWork(0.15);
    await complete(request, drawing);
  }

  // Pictures are read before the permit is requested, so that a slow storage doesn't hold up the
  // drawing of other jobs.
  async function draw({ id, feature, body, inputs }: JobRequest) {
    const pictures: Record<string, Uint8Array> = {};
    for (const [name, key] of Object.entries(inputs)) {
      const bytes = await cloud.objects.read(cloud.buckets.assets, key);
      if (!bytes) throw new Error(`The object ${key} is gone.`);
      pictures[name] = bytes;
    }
    const assignment = memberOf(FEATURES, feature)?.assign(body, pictures);
    if (!assignment) throw new Error(`Nothing draws "${feature}".`);
    if (settings.TARVEXBRD_AI_OUTCOME === 'failure') throw new Error('The settings ask for a failure.');
    return drawings.run(async () => {
      // Otherwise, jobs that were still waiting would count an attempt after `stop` has reset their attempts.
      stopping.signal.throwIfAborted();
      // The count is saved before drawing, because a crash would leave no chance to do it
      // afterwards. Attempts 1 and 2 draw, and the third throws, which marks the job as failed.
      const attempts = await countDrawingAttempt(database, id);
      if (attempts > MAX_DRAWING_ATTEMPTS) throw new Error('The server has crashed repeatedly during this job.');
      // Otherwise, this job would open the thread again after `stop` has closed it.
      stopping.signal.throwIfAborted();
      return drawingThread.ask('draw', assignment);
    });
  }

  /** Stores the result, the history entry and the job's status in one transaction. */
  async function complete(request: JobRequest, drawing: Awaited<ReturnType<typeof draw>>): Promise<void> {
    // The files are written before the transaction, so that its rows refer only to objects that
    // exist.
    const [result, preview] = await Promise.all([
      store(request, drawing.result),
      drawing.preview && store(request, drawing.preview),
    ]);
    await database.transaction(async (transaction) => {
      const historyId = `hist_${randomUUID().replaceAll('-', '')}`;
      const change = { result_asset_id: result.id, history_id: historyId, completed_at: now(), terminal_at: now() };
      // Comes first, so that a job that was cancelled meanwhile gets neither asset rows nor a
      // history entry.
      if (!(await advanceJob(transaction, request.id, now(), { status: 'completed', ...change }))) return;
      await keep(transaction, request, result);
      if (preview) await keep(transaction, request, preview);
      if (request.organization_id) {
        await writeTeamHistory(transaction, request, { historyId, resultAssetId: result.id, now: now() });
        return;
      }
      await writeGeneration(transaction, {
        ...request,
        historyId,
        result,
        previewAssetId: preview?.id ?? null,
        now: now(),
      });
    });
  }

  // The id is the hash of the content, so storing the same bytes again for the same owner leads to
  // the same key.
  async function store({ user_id, organization_id }: JobRequest, file: DrawnFile): Promise<StoredResult> {
    const id = createHash('sha256').update(file.bytes).digest('hex');
    const key = organization_id
      ? teamKey(organization_id, { asset_id: id, file_ext: file.extension })
      : personalKey(user_id, id, file.extension);
    return { id, file, stored: await cloud.objects.write(cloud.buckets.assets, key, file.bytes, file.mime) };
  }

  // Changes nothing if the job has already ended, so a cancelled job doesn't turn into a failed
  // one.
  async function fail(id: string, error: unknown): Promise<void> {
    console.error(`[cloud] The AI job ${id} has failed:`, error);
    const failure = {
      failure_code: 'generation_failed',
      failure_message_for_user: FAILURE_MESSAGE,
      error: 'generation_failed',
    };
    await advanceJob(database, id, now(), { status: 'failed', ...failure, terminal_at: now() });
  }

  return {
    run(id: string): void {
      if (running.has(id)) return;
      // The first handler records the failure, but leaves the job active during a stop so that the
      // next start resumes it. The second one catches errors of `fail` itself, so this promise
      // doesn't reject and `stop` can wait for it.
      const work = processJob(id)
        .catch((error) => (stopping.signal.aborted ? undefined : fail(id, error)))
        // The job stays active, so `resume` runs it again when the database is back.
        .catch((error) => console.error(`[cloud] The AI job ${id} could not be ended:`, error))
        .finally(() => running.delete(id));
      running.set(id, work);
    },

    async resume(): Promise<void> {
      // Needs `this`, so call it as a method of the runner. Jobs that are already running are
      // skipped by `run`.
      for (const id of await listActiveJobs(database)) this.run(id);
    },

    // End the calls of `resume` before this, because a job that starts afterwards would not be
    // waited for.
    async stop(): Promise<void> {
      runners.delete(cloud);
      // Copied before the abort, because each job removes itself from the map when it settles.
      const interrupted = [...running.keys()];
      stopping.abort();
      await drawingThread.close();
      await Promise.all(running.values());
      // Runs after all jobs have settled, so that none of them can count another attempt after the
      // reset.
      await resetDrawingAttempts(database, interrupted).catch((error) =>
        console.error('[cloud] AI jobs not updated:', error),
      );
    },
  };
}

/**
 * Registers a stored file for the team or the user. `complete` passes its transaction, so the
 * asset row disappears again if a later step there fails.
 */
function keep(
  database: Pick<Database, 'sql'>,
  { user_id, organization_id: organization, board_id }: JobRequest,
  { id, file, stored }: StoredResult,
) {
  if (organization) {
    const asset = { organization, boardId: board_id ?? '', assetId: id, fileExt: file.extension, stored };
    return registerTeamAsset({ database }, asset);
  }
  return upsertAsset(database, user_id, id, file.extension, stored);
}
