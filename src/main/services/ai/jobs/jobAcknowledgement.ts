/**
 * Acknowledges finished jobs. An image must first be found on a stored board; then the server is informed, and finally
 * the local row is updated. If any step fails, the acknowledgement can be repeated.
 */

import { aiJobOfType } from '../../../../shared/ai/aiJobTable.ts';
import { validateJobMaterializationReceipt } from '../../../../shared/ai/jobMaterializationReceipt.ts';
import { createSingleFlight } from '../../../../shared/async/singleFlight.ts';
import type { JobCalls, LifecycleAnswer, LifecycleStep, ProofAnswer } from '../../../../shared/channels/job.ts';
import { codedError, codeOf, messageOf } from '../../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { type LooseRecord, recordOf, textOf } from '../../../../shared/records/looseValues.ts';
import type { AccountScope } from '../../../supabase/auth/authSessionProvider.ts';
import { API_SERVER, accountChanged, ownerConflict, refusal } from './jobAnswers.ts';
import { isSameTeamJob, type JobHost, jobHost, readOwnJob } from './jobHost.ts';
import type { JobPatch, LocalJobRow } from './jobLifecycle.ts';
import type { ProofToken, ResultIdentity } from './materializationProofs.ts';
import { capturePaidAiRequestAccountScope, type PaidAiRequestScope } from './paidAiRequestAccountScope.ts';
import { normalizeRendererJobStatus } from './rendererJob.ts';

type LifecycleRequest = JobCalls['job:update-lifecycle']['argument'];

const DONE: LifecycleStep = { success: true, skipped: false, reason: null, error: null };
const IN_CACHE = { success: true, source: 'sqlite-cache' } as const;
/** With these codes, only the account has changed; the job itself has not failed. */
const SKIPPING_CODES = ['not_authenticated', 'auth_account_changed'];

/**
 * The two returned handlers form a pair: the first issues a proof token for a finished image, and
 * the second needs that token to acknowledge it. They must share one host, because the tokens live
 * in its `proofs`.
 */
export function createJobAcknowledgement(host: JobHost = jobHost) {
  const { session, lifecycle, proofs } = host;
  // A successful acknowledgement consumes its token, so a second simultaneous request must share
  // the first run; on its own it could find the token gone and be refused.
  const flights = createSingleFlight<LifecycleAnswer>();

  async function handleJobIssueMaterializationProof(
    request: JobCalls['job:issue-materialization-proof']['argument'],
  ): Promise<ProofAnswer> {
    const account = capturePaidAiRequestAccountScope(request, session);
    const { expectedUserId: userId, expectedAccountScope: accountScope } = account;
    if (!account.ok || !userId) return accountChanged() as ProofAnswer;
    const row = readOwnJob(host, textOf(request.jobId), userId);
    // The row in the local database decides which board and asset count, not the request. Only a
    // successful, unacknowledged job with both ids can get a proof.
    if (row?.status !== 'success' || row.ack || !row.board_id || !row.asset_id) {
      return refusal('materialization_canonical_job_invalid');
    }
    const named = { accountUserId: userId, jobId: row.id, boardId: row.board_id, assetId: row.asset_id };
    const checked = validateJobMaterializationReceipt(request.materializationReceipt, named);
    if (!checked.ok) return refusal(checked.reason);

    // The node id is the only part taken from the receipt; the other ids come from the row and the
    // captured account.
    const identity = { ...named, accountScope, nodeId: checked.receipt.nodeId };
    // The first attempt uses what the proofs already know. Only if that yields nothing is the
    // server asked, and the second attempt then builds on the snapshot just observed.
    const token =
      proofs.issueMaterializationProofForDurableIdentity(identity) ??
      ((await isOnStoredBoard(identity)) ? proofs.issueMaterializationProofForDurableIdentity(identity) : null);
    // The board may have been read over the network, so the account is checked again before a
    // token leaves this process.
    if (!account.isCurrent()) return accountChanged() as ProofAnswer;
    if (!token) return refusal('materialization_main_durable_authority_missing');
    return { success: true, materializationProofToken: token };
  }

  /**
   * Asks the server for the stored board: windows save personal boards themselves, so this process has no proof of its
   * own.
   */
  async function isOnStoredBoard({ accountUserId, accountScope, ...candidate }: ResultIdentity): Promise<boolean> {
    const { boardId } = candidate;
    // Taken before the wait, so that the snapshot is tied to the session in which the reading
    // began.
    const expectedSessionIncarnation = session.getSessionIncarnation();
    const nodes = await readStoredNodes(accountScope, boardId, candidate.assetId);
    // Null means that the board could not be read, so nothing is observed. An empty list does go
    // on to the proofs.
    if (!nodes) return false;
    const seen = { accountUserId, boardId, nodes, candidate, expectedSessionIncarnation };
    return proofs.observeDurableBoardSnapshot({ ...seen, expectedAccountScope: accountScope });
  }

  /**
   * Checks that the stored board no longer mentions the job. A placeholder that the user restores with undo requests
   * the job again.
   */
  async function isOffStoredBoard(
    { id, board_id: boardId }: LocalJobRow,
    { expectedAccountScope }: PaidAiRequestScope,
  ): Promise<boolean> {
    // The job was started on a tool page and only belongs to the history.
    if (!boardId) return true;
    const nodes = await readStoredNodes(expectedAccountScope, boardId, id);
    // `every` is true for an empty list, so a board without any mention counts as clear. A failed
    // read gives null and thus false: for job `done`, `[]` passes, while null or a node with
    // `data.jobId` of `done` does not.
    return nodes?.every((node) => recordOf(recordOf(node).data).jobId !== id) ?? false;
  }

  async function readStoredNodes(
    accountScope: AccountScope,
    boardId: ProjectId,
    namedId: string,
  ): Promise<unknown[] | null> {
    // A failure becomes null instead of an empty list, because both callers must tell "unreadable"
    // from "not mentioned".
    try {
      return await host.readStoredNodes(accountScope, boardId, namedId);
    } catch (error) {
      console.warn('[jobs] the stored board could not be read:', boardId, codeOf(error) ?? messageOf(error));
      return null;
    }
  }

  async function handleJobUpdateLifecycle(request: LifecycleRequest): Promise<LifecycleAnswer> {
    const account = capturePaidAiRequestAccountScope(request, session);
    const userId = account.expectedUserId;
    if (!account.ok || !userId) return accountChanged();
    const jobId = textOf(request.jobId);
    if (!jobId) return { success: false, error: 'missing jobId' };
    // Only a literal true acknowledges. Every other value just writes details and never reaches
    // the server.
    if (request.ack !== true) return writeDetails(request, { id: jobId, userId });
    // The token is part of the key, so a request with a wrong token cannot receive the answer to a
    // valid one. The session incarnation keeps a new session from joining a run of the previous
    // one.
    const key = [
      account.expectedAccountScope,
      session.getSessionIncarnation(),
      jobId,
      request.materializationProofToken,
    ];
    return flights.run(JSON.stringify(key), () => acknowledge(request, jobId, userId, account));
  }

  // The order makes repeating possible: check the row and proof, inform the server, note its
  // confirmation in the proof, write the row to disk, and only then consume the token.
  async function acknowledge(
    request: LifecycleRequest,
    jobId: string,
    userId: string,
    account: PaidAiRequestScope,
  ): Promise<LifecycleAnswer> {
    const row = readOwnJob(host, jobId, userId);
    if (!row) return refusal('job_local_canonical_row_missing');
    const isDiscarded = row.status === 'success' && request.discarded === true;
    const proof = row.status === 'success' && !isDiscarded ? proofOf(request, row, userId, account) : null;
    if (isDiscarded) {
      // No proof can exist for an image that was discarded, so its absence from the board is
      // checked instead.
      if (!(await isOffStoredBoard(row, account))) return refusal('materialization_still_expected');
      if (!account.isCurrent()) return accountChanged();
    } else if (row.status === 'success') {
      if (!proof) return refusal('materialization_proof_token_invalid');
      // An acknowledged row is accepted only if the proof shows that the server had confirmed it.
      // This happens when saving failed: `persistJob` had already set `ack` in memory, and the
      // repeat must still get through to the disk.
      if (row.ack && !proof.remoteAcked) return refusal('materialization_canonical_job_invalid');
    } else if (row.status !== 'failed' && row.status !== 'cancelled') {
      // Failed and cancelled jobs have no image and need no proof. A job that is still pending or
      // running cannot be acknowledged.
      return refusal('job_canonical_status_not_acknowledgeable');
    }

    let source: string;
    try {
      // A repeat after a failed save skips the server, because the proof remembers its
      // confirmation.
      source = proof?.remoteAcked ? 'materialization-proof-token' : await acknowledgeOnServer(row, userId, account);
    } catch (error) {
      // Checked first, since an account change during the call matters more than the error it may
      // have caused.
      if (!account.isCurrent()) return accountChanged();
      const step = failedStep(error, 'job_ack_failed');
      return { ...step, source: API_SERVER, remote: step, cache: { ack: false } };
    }
    if (!account.isCurrent()) return accountChanged();
    // Must come before the write: if the disk fails, the next attempt then only repeats the local
    // part.
    if (proof) proofs.markMaterializationProofRemoteAcked(proof.token);

    const ackedAt = request.ackedAt ?? new Date().toISOString();
    const { taskId, tempTaskId, finalPath, updatedAt } = request;
    // Status, type, board and asset are left out, so an acknowledgement cannot change what the job
    // produced.
    const patch = { id: jobId, userId, taskId, tempTaskId, finalPath, updatedAt, ack: true, ackedAt };
    // Null clears a stored error, whereas undefined would keep it.
    const written = await writeToDisk({ ...patch, error: request.error ?? null });
    if (written) return written;
    // Consumed last, because a failed write returns above and the window needs the same token to
    // try again.
    if (proof) proofs.consumeMaterializationProofToken(proof.token);
    return { ...DONE, source, remote: DONE, cache: IN_CACHE };
  }

  function proofOf(
    { materializationProofToken: token }: LifecycleRequest,
    { id: jobId, board_id: boardId, asset_id: assetId }: LocalJobRow,
    accountUserId: string,
    { expectedAccountScope: accountScope }: PaidAiRequestScope,
  ): ProofToken | null {
    const expected = { accountScope, accountUserId, jobId, boardId, assetId };
    return proofs.resolveCurrentMaterializationProofToken(token, expected);
  }

  /**
   * Acknowledges the job on the server and returns who confirmed it. Team jobs need no acknowledgement; their final
   * status is only compared with the row.
   */
  async function acknowledgeOnServer(row: LocalJobRow, userId: string, account: PaidAiRequestScope): Promise<string> {
    const isTeam = row.type.startsWith('team_');
    // An unknown type gives undefined here and therefore counts as a job of the server.
    const isOfServer = aiJobOfType(row.type)?.runsOn !== 'computer';
    if (!isOfServer && !isTeam) return IN_CACHE.source;
    if (!isOfServer) {
      const item = await host.readTeamTile(row, account);
      // A successful tile must be in the team history with the same asset. An unsuccessful one
      // must have neither a history entry nor an asset.
      const isSame = row.status === 'success' ? item?.result?.assetId === row.asset_id : !item && !row.asset_id;
      if (!isSame) throw codedError('team_job_terminal_identity_mismatch');
      return 'team-local-history';
    }
    if (!isTeam) {
      await host.remote.ackJob(row.id, userId);
      return API_SERVER;
    }
    const status = await host.server.getTeamTextToImageJobStatus(row.id, account);
    if (!isSameTeamJob(row, status) || !isSameEnd(row, status)) {
      throw codedError('team_job_terminal_identity_mismatch');
    }
    return 'team-local-receipt';
  }

  /** Writes the details that only the window knows. The server manages its own jobs. */
  async function writeDetails(
    request: LifecycleRequest,
    job: { id: string; userId: string },
  ): Promise<LifecycleAnswer> {
    const { status, taskId, tempTaskId, finalPath, boardId, assetId, type, updatedAt } = request;
    const patch = { ...job, status, taskId, tempTaskId, finalPath, boardId, assetId, type, updatedAt };
    // A missing `ack` keeps the stored value, while an explicit one that is not true resets it to
    // 0.
    const ack = request.ack === undefined ? {} : { ack: false };
    const written = await writeToDisk({ ...patch, ...ack, error: request.error ?? null });
    if (written) return written;
    const remote = { success: false, skipped: true, reason: 'server_job_authority_managed', error: null };
    // The later `success: true` overrides the one from `remote`: the local write succeeded, and
    // only the server part was skipped.
    return { ...remote, success: true, source: IN_CACHE.source, remote, cache: IN_CACHE };
  }

  /** Returns null if the row is on disk, otherwise the answer with the error. */
  async function writeToDisk(patch: JobPatch): Promise<LifecycleAnswer | null> {
    const write = await lifecycle.persistJob(patch, 'job:update-lifecycle local cache');
    if (write.ok) return null;
    // Both refusals carry a `reason`, but a missing id cannot occur here because the handler has
    // already rejected an empty one.
    if ('reason' in write) return ownerConflict();
    return { ...failedStep(write.error, 'job_local_cache_update_failed'), source: IN_CACHE.source };
  }

  return Object.freeze({ handleJobIssueMaterializationProof, handleJobUpdateLifecycle });
}

function isSameEnd(row: LocalJobRow, { status, resultAssetId }: LooseRecord): boolean {
  // The result is compared only for successful jobs, as the others need not have one.
  const isSameResult = row.status !== 'success' || resultAssetId === row.asset_id;
  return isSameResult && normalizeRendererJobStatus(status) === row.status;
}

function failedStep(error: unknown, fallback: string): LifecycleStep {
  // An error without a code gets the fallback. `not_authenticated` thus yields `skipped: true`,
  // while `paid_ai_server_timeout` yields false.
  const reason = codeOf(error) ?? fallback;
  return { success: false, skipped: SKIPPING_CODES.includes(reason), reason, error: messageOf(error) };
}
