/** Writes the job, the history entry and the event of a request that ended on this computer. */

import { messageOf } from '../../../../shared/errors/codedError.ts';
import type { HistoryEntryDraft } from '../../../../shared/history/historyEntry.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { isRecord, type LooseRecord, recordOf } from '../../../../shared/records/looseValues.ts';
import type { LocalDatabase, SqlValue } from '../../../db/index.ts';
import {
  buildCompletedImg2ImgEdit,
  buildCompletedRequestPolicy,
  buildConceptToImageRecipe,
  buildImg2StyleRecipe,
  type ProviderState,
} from './resultRecipes.ts';

export interface RenderContext {
  /**
   * Three methods are enough here, so a plain object can stand in for the whole database.
   */
  db: Pick<LocalDatabase, 'run' | 'transaction' | 'save'>;
  /** The current time in ISO format. */
  now: string;
  jobId: string;
  userId: string;
  tempTaskId?: string | null;
  engineId?: string | null;
  provider?: string | null;
  publicEngineName: string;
  sourceAssetId?: string | null;
  sourceNodeId?: string | null;
  boardId?: ProjectId | null;
  historyType?: string | null;
  usageFeature?: string | null;
  imageEditFeature?: string | null;
  img2imgEdit?: LooseRecord | null;
  requestPolicy?: LooseRecord | null;
  state: ProviderState;
  policyProvider?: string | null;
  debugProviderOverride?: string | null;
  /**
   * Receives the facts of one outcome and returns the `options` of its history entry. A success
   * passes `resultAssetId`, a failure passes `errorMessage`; both pass the history id, the edit,
   * the policy and the provider output.
   */
  buildUsageOptions: (facts: LooseRecord) => LooseRecord;
  buildProviderOutputMetadata: (extra?: LooseRecord) => LooseRecord | null;
}

export interface RenderOutput {
  assetId: string;
  resultMime: string;
  renderAspectMetadata?: LooseRecord | null;
  paddingRestore?: { metadata: LooseRecord } | null;
}

/**
 * An SQL statement with the values of its placeholders. It is built apart from being run, so that
 * `persistRenderSuccess` can run it after the history has been written.
 */
interface JobUpdate {
  sql: string;
  values: SqlValue[];
}

export interface RenderPersistence {
  insertHistoryEntry: (entry: HistoryEntryDraft) => Promise<unknown>;
  /** Returns errors instead of throwing them. */
  syncLocalJobToSupabase: (jobId: string, label: string, userId: string) => Promise<unknown>;
}

type LogWarning = (message: string, error: unknown, details: LooseRecord) => void;

/**
 * Shared by the history entry and the event, so that both name the same type when the context has
 * none.
 */
const DEFAULT_HISTORY_TYPE = 'IMG2IMG';

/**
 * Only builds values and writes nothing. The edit and the policy are completed once, and the same
 * two objects go into the history entry and the event, so the two can't disagree. The caller
 * passes `dbUpdate` and `historyEntry` on to `persistRenderSuccess`; the event payload is returned
 * for the caller to use.
 */
export function buildRenderSuccessArtifacts({
  context,
  historyId,
  output,
  finalPath,
}: {
  context: RenderContext;
  historyId: string;
  output: RenderOutput;
  finalPath: string | null;
}) {
  const { assetId: resultAssetId } = output;
  const completedImg2ImgEdit = buildCompletedImg2ImgEdit(context.img2imgEdit, resultAssetId);
  const completedRequestPolicy = buildCompletedRequestPolicy({
    requestPolicy: context.requestPolicy,
    state: context.state,
    policyProvider: context.policyProvider,
    debugProviderOverride: context.debugProviderOverride,
  });
  // Both recipe builders get this same input, whatever the feature of the request is.
  const recipe = {
    imageEditFeature: context.imageEditFeature,
    img2imgEdit: completedImg2ImgEdit,
    requestPolicy: completedRequestPolicy,
    historyId,
    resultAssetId,
    sourceAssetId: context.sourceAssetId,
    sourceNodeId: context.sourceNodeId,
    boardId: context.boardId,
  };
  const completed = { completedImg2ImgEdit, completedRequestPolicy };
  return {
    ...buildSuccessHistoryEntry({ context, historyId, output, finalPath, ...completed }),
    completedEventPayload: buildRenderCompletedEventPayload({
      context,
      historyId,
      output,
      finalPath,
      ...completed,
      img2styleRecipe: buildImg2StyleRecipe(recipe),
      conceptToImageRecipe: buildConceptToImageRecipe(recipe),
    }),
  };
}

interface CompletedRender {
  context: RenderContext;
  historyId: string;
  output: RenderOutput;
  finalPath: string | null;
  completedImg2ImgEdit: LooseRecord | null;
  completedRequestPolicy: LooseRecord | null;
}

export function buildSuccessHistoryEntry({
  context,
  historyId,
  output,
  finalPath,
  completedImg2ImgEdit,
  completedRequestPolicy,
}: CompletedRender): { dbUpdate: JobUpdate; historyEntry: HistoryEntryDraft } {
  // `renderAspectMetadata` and `paddingRestore` may be missing: spreading null or undefined adds
  // no keys. The metadata is spread first, so `mime` and `resultAssetId` win over keys of the same
  // name in it.
  const { assetId, resultMime, renderAspectMetadata, paddingRestore } = output;
  const result = {
    assetId,
    role: 'result',
    type: 'mediaNode',
    nodeId: null,
    label: labelOf(context, completedRequestPolicy),
  };
  // The values must stay in the order of the placeholders: path, asset, time, and the job id last
  // for the WHERE clause.
  return {
    dbUpdate: {
      sql: "UPDATE jobs SET status = 'success', final_path = ?, asset_id = ?, updated_at = ? WHERE id = ?",
      values: [finalPath, assetId, context.now, context.jobId],
    },
    historyEntry: {
      ...entryFieldsOf(context),
      id: historyId,
      status: 'success',
      resultAssetId: assetId,
      prompt: null,
      options: context.buildUsageOptions({
        historyId,
        resultAssetId: assetId,
        img2imgEdit: completedImg2ImgEdit,
        requestPolicy: completedRequestPolicy,
        providerOutput: context.buildProviderOutputMetadata({
          ...renderAspectMetadata,
          mime: resultMime,
          resultAssetId: assetId,
          ...(paddingRestore && { providerInputPaddingRestored: paddingRestore.metadata }),
        }),
      }),
      connectedNodes: [sourceNodeOf(context), result],
      hasLocalHistory: true,
    },
  };
}

/**
 * Takes the edit and the policy from the context as they were requested, because the completed
 * versions are built only for a success. The message is stored both as `error` and within the
 * options. Without a source asset, `connectedNodes` is null, not an empty list.
 */
export function buildFailureHistoryEntry({
  context,
  failureHistoryId,
  failureMessage,
}: {
  context: RenderContext;
  failureHistoryId: string;
  failureMessage: string;
}): HistoryEntryDraft {
  const { img2imgEdit, requestPolicy, sourceAssetId } = context;
  return {
    ...entryFieldsOf(context),
    id: failureHistoryId,
    status: 'failed',
    resultAssetId: null,
    prompt: null,
    error: failureMessage,
    options: context.buildUsageOptions({
      historyId: failureHistoryId,
      errorMessage: failureMessage,
      img2imgEdit,
      requestPolicy,
      providerOutput: context.buildProviderOutputMetadata(),
    }),
    connectedNodes: sourceAssetId ? [sourceNodeOf(context)] : null,
    hasLocalHistory: false,
  };
}

/**
 * Fields that successful and failed entries have in common. Callers spread them first, then add
 * their own id and status. The fallbacks use `||`, so an empty string counts as missing too: a
 * `historyType` of '' becomes 'IMG2IMG'. A request without a source node uses its job id instead.
 */
function entryFieldsOf(context: RenderContext): HistoryEntryDraft {
  return {
    type: context.historyType || DEFAULT_HISTORY_TYPE,
    engineId: context.engineId || context.provider,
    engineName: context.publicEngineName,
    sourceAssetId: context.sourceAssetId || null,
    sourceNodeId: context.sourceNodeId || context.jobId,
    boardId: context.boardId || null,
    apiGenerationId: context.jobId,
    createdAt: context.now,
    updatedAt: context.now,
  };
}

/**
 * Uses the same fallback to the job id as `entryFieldsOf`, so the node listed here matches the
 * `sourceNodeId` of the entry.
 */
function sourceNodeOf({ sourceAssetId, sourceNodeId, jobId }: RenderContext): LooseRecord {
  return { assetId: sourceAssetId, role: 'source', type: 'referenceNode', nodeId: sourceNodeId || jobId };
}

/**
 * A label in the policy wins over the engine name: with `resultLabel` 'Oak' and the engine
 * 'Interior Preset', the result is 'Oak'. The type is unknown because the label comes from a loose
 * record and is not checked.
 */
function labelOf({ publicEngineName }: RenderContext, policy: LooseRecord | null): unknown {
  return recordOf(policy).resultLabel || publicEngineName;
}

/**
 * `taskId` and `assetId` both carry the id of the result, while `tempTaskId` carries the temporary
 * id from the context. Unlike in the history entry, a missing source node stays null here and is
 * not replaced by the job id. The key `conceptToImageRecipe` is left out if there is no such
 * recipe, but `img2styleRecipe` is present even when it is null.
 */
export function buildRenderCompletedEventPayload({
  context,
  historyId,
  output,
  finalPath,
  completedImg2ImgEdit,
  completedRequestPolicy,
  img2styleRecipe,
  conceptToImageRecipe,
}: CompletedRender & { img2styleRecipe: LooseRecord | null; conceptToImageRecipe: LooseRecord | null }): LooseRecord {
  return {
    tempTaskId: context.tempTaskId,
    taskId: output.assetId,
    assetId: output.assetId,
    finalPath,
    resultMime: output.resultMime,
    historyId,
    sourceAssetId: context.sourceAssetId || null,
    sourceNodeId: context.sourceNodeId || null,
    label: labelOf(context, completedRequestPolicy),
    engineName: context.publicEngineName,
    feature: context.usageFeature || context.imageEditFeature,
    historyType: context.historyType || DEFAULT_HISTORY_TYPE,
    requestPolicy: completedRequestPolicy,
    img2imgEdit: completedImg2ImgEdit,
    img2styleRecipe,
    ...(isRecord(conceptToImageRecipe) && { conceptToImageRecipe }),
  };
}

/**
 * Writing the history waits for the server, so don't open a transaction here: it would block other jobs on the same
 * database.
 */
export async function persistRenderSuccess(
  { context, dbUpdate, historyEntry }: { context: RenderContext; dbUpdate: JobUpdate; historyEntry: HistoryEntryDraft },
  { insertHistoryEntry, syncLocalJobToSupabase }: RenderPersistence,
): Promise<void> {
  const { db, jobId, userId } = context;
  // Must come first: if it rejects, the error reaches the caller and the job is not marked as
  // successful without a history entry.
  await insertHistoryEntry(historyEntry);
  // The callback has no await, so the transaction does not stay open during a wait.
  db.transaction(() => db.run(dbUpdate.sql, dbUpdate.values));
  await db.save();
  // Runs only after a successful save. Its result is ignored, so a failed sync does not turn a
  // finished request into an error.
  await syncLocalJobToSupabase(jobId, 'render:submit success', userId);
}

/** Throws only if the local database can't be saved. All other errors are logged. */
export async function persistRenderFailureHistory(
  failure: { context: RenderContext; failureHistoryId: string; failureMessage: string; logRenderWarning: LogWarning },
  { insertHistoryEntry, syncLocalJobToSupabase }: RenderPersistence,
): Promise<void> {
  const { context, failureMessage, logRenderWarning } = failure;
  const { db, jobId, userId, now } = context;
  // One try block covers both writes, so if the history entry can't be written, the update is
  // skipped and the job keeps its earlier status and error.
  try {
    await insertHistoryEntry(buildFailureHistoryEntry(failure));
    const sql = "UPDATE jobs SET status = 'failed', error = ?, updated_at = ? WHERE id = ?";
    db.transaction(() => db.run(sql, [failureMessage, now, jobId]));
  } catch (error) {
    logRenderWarning('Failed to persist render failure history', messageOf(error), { jobId });
  }
  // Stands outside the try block, so it also runs after a logged error. If saving fails, the
  // caller gets the error and the sync below is skipped.
  await db.save();
  await syncLocalJobToSupabase(jobId, 'render:submit failed', userId);
}
