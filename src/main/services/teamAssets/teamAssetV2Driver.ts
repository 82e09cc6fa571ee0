/**
 * Continues a stored upload of the second protocol as far as the server allows. Each answer is stored before the next
 * step, so that a crash or a lost answer repeats at most one step.
 */
import { codedError } from '../../../shared/errors/codedError.ts';
import { isTerminalAnswer } from '../../../shared/teamAssets/uploadV2HttpContract.ts';
import type {
  TeamAssetErrorAnswer,
  TeamAssetTerminalAnswer,
  TeamAssetUploadV2TransferAction,
  TeamAssetVerifiedAnswer,
} from '../../../shared/teamAssets/uploadV2Messages.ts';
import type { AccountGuard } from '../../supabase/auth/accountGuard.ts';
import { putToSignedUrl } from '../../utils/signedUploads.ts';
import type { TeamAssetTransportV2 } from './client/transportV2.ts';
import type { TeamAssetPutV2Input, TeamAssetUploadV2Input } from './clientContract.ts';
import { retryEligibleForTerminal } from './uploadStore/operationRecord.ts';
import type {
  TeamAssetUploadV2OperationRecord as OperationRecord,
  TeamAssetUploadV2OperationStore,
} from './uploadStore/teamAssetUploadV2OperationStore.ts';

/**
 * Takes a stored upload through its remaining steps: begin, send the bytes, verify. The stored
 * state chooses the entry point: a `prepared` record begins, a later one first asks the server for
 * its status, and a finished one returns at once. Both paths meet in `finish`, and a terminal
 * answer at any step ends the run through `persistTerminal`. The account is checked after each
 * await on the server or the source, before the result is used. Calls for the same record must not
 * overlap, since each transition starts from the record that was passed in.
 */
export interface DriverParts {
  store: Pick<TeamAssetUploadV2OperationStore, 'transition' | 'readSource'>;
  client: Omit<TeamAssetTransportV2, 'readV2'>;
}

/** Returns the record in its new state. */
export async function driveTeamAssetV2Operation(
  { store, client }: DriverParts,
  record: OperationRecord,
  account: AccountGuard,
): Promise<OperationRecord> {
  if (record.state === 'terminal_pending_renderer_ack' || record.state === 'renderer_acked') return record;
  const upload: TeamAssetUploadV2Input = { ...transportInput(record), expectedAccountScope: account.scope };

  // If the answer to an earlier begin was lost, the record is still `prepared`, and the same
  // operation id is sent again.
  if (record.state === 'prepared') {
    const answer = accepted(await client.beginV2(upload));
    account.assertCurrent();
    if (isTerminalAnswer(answer)) return persistTerminal(record, answer);
    // Only an upload that this computer has sent can be verified.
    if (answer.state !== 'prepared') throw codedError('team_asset_upload_v2_operation_failed');
    const { uploadId, organizationId, authorityKind: actualAuthorityKind, action } = answer;
    const granted = { uploadId, organizationId, actualAuthorityKind, actionKind: action.kind };
    // The granted ids and the kind of action are stored before any bytes are sent. A later run
    // needs them to ask for the status and to notice if the server's grant has changed.
    const remote = await store.transition(record, { state: 'remote_prepared', ...granted });
    account.assertCurrent();
    return finish(remote, action);
  }

  const answer = accepted(await client.statusV2({ ...upload, uploadId: record.uploadId ?? '' }));
  account.assertCurrent();
  if (isTerminalAnswer(answer)) return persistTerminal(record, answer);
  if (answer.state === 'verified_pending_snapshot') return persistVerified(record, answer);
  // The server offers a transfer here, which fits only an upload that hasn't been verified yet. A
  // record already stored as `verified_pending_snapshot` would have to go backwards, so the call
  // fails.
  if (record.state !== 'remote_prepared') throw codedError('team_asset_upload_v2_remote_state_invalid');
  requireSameUpload(record, answer);
  const { kind } = answer.action;
  // The bytes may have arrived although the answer was lost.
  if (kind !== record.actionKind && kind !== 'skip_put') throw codedError('team_asset_upload_v2_action_drift');
  return finish(record, answer.action);

  async function finish(remote: OperationRecord, action: TeamAssetUploadV2TransferAction): Promise<OperationRecord> {
    const uploadId = remote.uploadId ?? '';
    // The image is read from the store only if it has to be sent, so `skip_put` needs no stored
    // source.
    if (action.kind !== 'skip_put') {
      const bytes = await store.readSource(remote);
      account.assertCurrent();
      await putTeamBytes(client, { ...upload, uploadId, organizationId: remote.organizationId ?? '', action, bytes });
      account.assertCurrent();
    }
    const verified = accepted(await client.verifyV2({ ...upload, uploadId }));
    account.assertCurrent();
    return isTerminalAnswer(verified) ? persistTerminal(remote, verified) : persistVerified(remote, verified);
  }

  function persistTerminal(
    from: OperationRecord,
    { uploadId, terminal }: TeamAssetTerminalAnswer,
  ): Promise<OperationRecord> {
    // A record that is still `prepared` has no upload id of its own, so the id from the answer is
    // stored with the result. In later states the stored id is left alone.
    return store.transition(from, {
      state: 'terminal_pending_renderer_ack',
      terminal,
      retryableAsNewOperation: retryEligibleForTerminal(terminal),
      ...(from.state === 'prepared' && { uploadId }),
    });
  }

  async function persistVerified(from: OperationRecord, verified: TeamAssetVerifiedAnswer): Promise<OperationRecord> {
    requireSameUpload(from, verified);
    // Asking again about a verified upload changes nothing, so there is no transition from a state
    // to itself.
    if (from.state === 'verified_pending_snapshot') return from;
    return store.transition(from, { state: 'verified_pending_snapshot' });
  }
}

/** Sends the bytes with a new URL if the one in `action` has expired. */
export function putTeamBytes(
  client: Pick<TeamAssetTransportV2, 'putV2' | 'statusV2'>,
  { action, ...upload }: TeamAssetUploadV2Input & Omit<TeamAssetPutV2Input, keyof TeamAssetUploadV2Input>,
): Promise<void> {
  return putToSignedUrl(
    action,
    (signed) => client.putV2({ ...upload, action: signed }),
    async () => {
      const answer = await client.statusV2(upload);
      // Null means that there is no new URL to use: the server refused, the upload has moved past
      // the transfer, or the bytes are already there.
      return answer.success && 'action' in answer && answer.action.kind !== 'skip_put' ? answer.action : null;
    },
  );
}

/**
 * Picks the members that describe the upload to the server. The account scope is left out of the
 * result type, so the caller must add the one of its current guard.
 */
export function transportInput(record: OperationRecord): Omit<TeamAssetUploadV2Input, 'expectedAccountScope'> {
  const { boardId, nodeId, operationId, finalizeRequestId, assetId } = record;
  const { sizeBytes, mimeType, fileExt, expectedAuthorityKind } = record;
  return {
    boardId,
    nodeId,
    operationId,
    finalizeRequestId,
    assetId,
    sizeBytes,
    mimeType,
    fileExt,
    expectedAuthorityKind,
  };
}

function accepted<Answer extends { success: boolean }>(answer: Answer): Exclude<Answer, TeamAssetErrorAnswer> {
  // Throwing here leaves the record in its last stored state, so a later call can continue from
  // there. A terminal answer is not an error and passes through.
  if (!answer.success) throw codedError('team_asset_upload_v2_remote_rejected');
  return answer as Exclude<Answer, TeamAssetErrorAnswer>;
}

/** The client has already compared the ids. This checks that the other granted values have not changed either. */
function requireSameUpload(
  record: OperationRecord,
  { uploadId, authorityKind, organizationId }: { uploadId: string; authorityKind: string; organizationId: string },
): void {
  // `authorityKind` is compared with the kind that was granted at the beginning, not with the
  // expected one, which may differ from it.
  const isSame =
    uploadId === record.uploadId &&
    authorityKind === record.actualAuthorityKind &&
    organizationId === record.organizationId;
  if (!isSame) throw codedError('team_asset_upload_v2_remote_identity_drift');
}
