/**
 * Uploads a dropped document before the board shows it, and removes it again if it was not placed. After a crash, the
 * same import with the same operation key continues with what the server already has.
 */
import { randomUUID as platformRandomUUID } from 'node:crypto';
import { z } from 'zod';
import { createPermits } from '../../../../shared/async/permits.ts';
import {
  type BoardDocumentCompletion,
  type BoardDocumentCompletionAnswer,
  type BoardDocumentImportRequest,
  type BoardDocumentUpload,
  documentKindOf,
  hasDocumentSignature,
  MAX_BOARD_DOCUMENT_REVISION,
} from '../../../../shared/board/assets/boardDocuments.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { uncertainFailure } from '../../../../shared/errors/uncertainFailure.ts';
import { readExact } from '../../../../shared/records/exactRecord.ts';
import { isUuid, sha256Hex, uuid, wholeNumber } from '../../../../shared/records/shapes.ts';
import { namesTeamBoard } from '../../../../shared/teams/teamValues.ts';
import {
  type AccountScope,
  type AuthSessionProvider,
  authSessionProvider,
} from '../../../supabase/auth/authSessionProvider.ts';
import { putToSignedUrl } from '../../../utils/signedUploads.ts';
import { type AccountWriteLeaseClient, createAccountWriteLeaseClient } from '../../account/accountWriteLeaseClient.ts';
import { teamAssetDesktopClient } from '../../teamAssets/teamAssetDesktopClient.ts';
import {
  type BoardDocumentUploadDescriptor,
  type BoardDocumentUploadServerClient,
  createBoardDocumentUploadServerClient,
  operationKey,
  plainName,
} from './boardDocumentUploadServerClient.ts';
import { createChosenDocuments } from './chosenDocuments.ts';
import { createDocumentCopies } from './documentCopies.ts';
import { withRecognizableDeck } from './recognizableDeck.ts';
import { type SourceFile, type SourceStorage, withSourceFile } from './sourceFile.ts';
import { storeTeamDocument, type TeamDocumentClient } from './teamDocument.ts';

/**
 * Takes a document from a chosen file to a stored asset, and then settles whether it was placed.
 * An import leaves an entry in a map in memory, and the completion must name exactly the same
 * upload before that entry expires. Documents of team boards go through the team client; all
 * others are begun, sent and finalized under a write lease. The account captured at the start of
 * an import accompanies the work, and a change of account makes the later checks fail.
 */
export interface BoardDocumentUploadCoordinatorOptions {
  storage?: SourceStorage;
  accountProvider?: Pick<AuthSessionProvider, 'captureAccountScope' | 'isAccountScopeCurrent'>;
  leaseClient?: AccountWriteLeaseClient;
  serverClient?: BoardDocumentUploadServerClient;
  teamClient?: TeamDocumentClient;
  randomUUID?: () => string;
  now?: () => number;
}

/**
 * Only a `pending` entry accepts a completion. It becomes `aborting` while a lease is requested,
 * and `uncertain` just before the cancel request. It returns to `pending` only if the lease was
 * not obtained; an `uncertain` entry otherwise stays until it expires or the same upload is
 * imported again.
 */
interface PendingSource {
  scope: Scope;
  expiresAt: number;
  status: 'pending' | 'aborting' | 'uncertain';
}

interface Scope extends AccountScope {
  userId: string;
}

const PENDING_SOURCE_TTL_MS = 15 * 60_000;
/**
 * Counts finished imports that await their completion together with those still running.
 */
const MAX_PENDING_SOURCES = 128;
/** If many large files shared a slow connection, all of them would time out, again and again. */
const UPLOADS_AT_ONCE = 2;
const OPERATION = 'asset_upload';

const revision = wholeNumber(0, MAX_BOARD_DOCUMENT_REVISION);
const instance = { boardId: plainName, sourceFileNodeId: plainName, operationKey, revision };
/**
 * The path must contain something other than white space, but it is not trimmed, since spaces can
 * be part of a real path.
 */
const importInput = z.strictObject({ ...instance, filePath: z.string().regex(/\S/) });
const forgetInput = z.strictObject({ operationKey });
const completionInput = z.strictObject({
  ...instance,
  assetId: sha256Hex,
  assetObjectId: uuid,
  outcome: z.enum(['committed', 'aborted']),
});

export function createBoardDocumentUploadCoordinator({
  storage,
  accountProvider = authSessionProvider,
  leaseClient = createAccountWriteLeaseClient(),
  serverClient = createBoardDocumentUploadServerClient(),
  teamClient = teamAssetDesktopClient,
  randomUUID = platformRandomUUID,
  now = Date.now,
}: BoardDocumentUploadCoordinatorOptions = {}) {
  const pendingSources = new Map<string, PendingSource>();
  const chosenDocuments = createChosenDocuments();
  const copies = createDocumentCopies({ now, isNeeded: chosenDocuments.has });
  const permits = createPermits(UPLOADS_AT_ONCE);
  // Imports that have passed the capacity check but have not ended yet. Without this count, many
  // parallel imports could pass the check before the first of them adds its entry.
  let inFlightImports = 0;

  async function importSource(input: BoardDocumentImportRequest): Promise<BoardDocumentUpload> {
    const request = readExact(importInput, input, () => codedError('board_document_desktop_upload_input_invalid'));
    await chosenDocuments.require(request);
    prunePendingSources();
    // There is no `await` between this check and the increment, so two imports can't both take the
    // last place. With 120 entries and 7 running imports, the sum is 127 and one more is admitted;
    // the next sees 128 and is refused.
    if (pendingSources.size + inFlightImports >= MAX_PENDING_SOURCES) {
      throw codedError('board_document_desktop_completion_capacity_reached');
    }
    inFlightImports += 1;
    try {
      const scope = captureScope();
      assertCurrent(scope);
      // From here on, the upload reads the path that `keep` returns, not the one in the request.
      // This happens before waiting for a permit, so a queued import already has its path.
      const filePath = await copies.keep({ ...request, userId: scope.userId });
      const result = await permits.run(() =>
        withSourceFile(
          filePath,
          (source) => withRecognizableDeck(filePath, source, (sent) => store(request, sent, scope)),
          storage,
        ),
      );
      // The entry is added before `finally` lowers the counter, so the place stays taken
      // throughout. If the same identity is imported again, its entry is replaced and the 15
      // minutes start anew.
      pendingSources.set(completionIdentity(result), {
        scope,
        expiresAt: now() + PENDING_SOURCE_TTL_MS,
        status: 'pending',
      });
      return result;
    } finally {
      inFlightImports -= 1;
    }
  }

  async function store(request: BoardDocumentImportRequest, source: SourceFile, scope: Scope) {
    const { assetId, sizeBytes, signature } = source;
    // The server accepts no spaces around the name, but the file system does.
    const fileName = source.fileName.trim();
    const kind = documentKindOf(fileName);
    // Latin-1 turns each byte into exactly one character, so the signature can be compared as text
    // without losing bytes, as could happen with UTF-8.
    if (!kind || !hasDocumentSignature(kind, signature.toString('latin1'))) {
      throw codedError('board_document_desktop_upload_signature_invalid');
    }
    const { boardId, sourceFileNodeId, operationKey, revision } = request;
    const stored = { boardId, sourceFileNodeId, operationKey, revision, assetId, fileName, kind, sizeBytes };
    if (namesTeamBoard(boardId)) {
      const upload = { request, source, kind, expectedAccountScope: scope };
      // This branch takes no lease here and always reports a created asset.
      return { ...stored, assetObjectId: await storeTeamDocument(teamClient, upload), createdRemoteAsset: true };
    }
    const document = { assetId, boardId, fileName, kind, operationKey, sizeBytes };
    // One lease covers everything from `begin` to `finalize`, and its capability travels in the
    // descriptor.
    const durable = await underLease(scope, (releaseCapability) =>
      upload(
        { ...document, releaseCapability, expectedAccountScope: scope, signatureBase64: signature.toString('base64') },
        source,
      ),
    );
    // Only a finalize answer that is not idempotent has `createdRemoteAsset`. A document that was
    // already stored at `begin` has no such field, which gives false.
    return {
      ...stored,
      assetObjectId: durable.assetObjectId,
      createdRemoteAsset: 'createdRemoteAsset' in durable && durable.createdRemoteAsset,
    };
  }

  async function upload(descriptor: BoardDocumentUploadDescriptor, source: SourceFile) {
    const { operationKey, releaseCapability } = descriptor;
    const scope = descriptor.expectedAccountScope;
    assertCurrent(scope);
    const { durable, target } = await serverClient.begin(descriptor);
    try {
      // The hash and size were sent to the server before this point, so the file must still match
      // them. This also applies if the server already has the document and no bytes are sent.
      await source.requireUnchanged();
      if (durable.state === 'finalized') {
        assertCurrent(scope);
        return durable;
      }
      if (!target) throw codedError('board_document_desktop_upload_target_missing');
      // A function rather than a single transfer, because `put` destroys its stream: each call has
      // to obtain one from the source for the target it is given.
      const put = (signed: typeof target) =>
        source.send((stream) => serverClient.put({ target: signed, stream, descriptor }));
      // A renewed target comes from another `begin` with the same descriptor, so it passes the
      // same checks as the first. It is null if the document has been finalized in the meantime.
      await putToSignedUrl(target, put, async () => (await serverClient.begin(descriptor)).target);
      assertCurrent(scope);
      const finalized = await serverClient.finalize(descriptor);
      // If the account changed during the request, the upload fails even though the server has
      // finalized it, and the `catch` below sends a cancel.
      assertCurrent(scope);
      return finalized;
    } catch (error) {
      // Ignore errors: the next `begin` for this document returns what the server has kept.
      await serverClient.cancel({ expectedAccountScope: scope, operationKey, releaseCapability }).catch(() => {});
      throw error;
    }
  }

  async function completeSource(input: BoardDocumentCompletion): Promise<BoardDocumentCompletionAnswer> {
    const request = readExact(completionInput, input, () =>
      codedError('board_document_desktop_completion_input_invalid'),
    );
    prunePendingSources();
    const identity = completionIdentity(request);
    const pending = pendingSources.get(identity);
    // The map lives only in memory, so this is also the answer after a restart, after expiry, or
    // if the completion was already acknowledged.
    if (!pending) throw uncertainFailure('board_document_desktop_completion_unknown');
    const scope = captureScope();
    // The same user with another generation is refused too, so a completion can't cross from one
    // account session into the next.
    if (scope.userId !== pending.scope.userId || scope.generation !== pending.scope.generation) throw accountChanged();
    assertCurrent(scope);
    // Refuses a second completion while an abort is running, and after a cancel whose effect is
    // unknown.
    if (pending.status !== 'pending') throw uncertainFailure('board_document_desktop_completion_conflict');
    const { outcome, operationKey } = request;
    if (outcome === 'aborted' && !namesTeamBoard(request.boardId)) await abort(pending, operationKey);
    // Reached only if the abort, where one is needed, succeeded. After a failure the entry stays,
    // and its status decides whether another attempt is accepted.
    pendingSources.delete(identity);
    // Keep an aborted one, because it may be tried again, also after a restart.
    if (outcome !== 'committed') return { acknowledged: true, outcome };
    await forgetFile(scope, operationKey);
    return { acknowledged: true, outcome };
  }

  /** For uploads that the user has canceled, and for those whose document is already on the board. */
  async function forgetSource(input: { operationKey: string }): Promise<void> {
    const request = readExact(forgetInput, input, () => codedError('board_document_desktop_upload_input_invalid'));
    await forgetFile(captureScope(), request.operationKey);
  }

  async function forgetFile({ userId }: Scope, operationKey: string): Promise<void> {
    await chosenDocuments.forget(operationKey);
    await copies.remove({ userId, operationKey });
  }

  async function abort(pending: PendingSource, operationKey: string): Promise<void> {
    const { scope } = pending;
    // `completeSource` has no `await` before this line, so a second call for the same upload can't
    // slip in while the status is still `pending`.
    pending.status = 'aborting';
    await underLease(scope, async (releaseCapability) => {
      // From here on, the server may have carried out the request.
      pending.status = 'uncertain';
      assertCurrent(scope);
      await serverClient.cancel({ expectedAccountScope: scope, operationKey, releaseCapability });
    }).catch((error: unknown) => {
      // Without a lease, nothing was sent, so the page may try again.
      if (pending.status === 'aborting') pending.status = 'pending';
      throw error;
    });
  }

  /** Runs the work with a write lease. If releasing the lease fails, that error is thrown instead of any other. */
  async function underLease<Result>(
    scope: Scope,
    work: (releaseCapability: string) => Promise<Result>,
  ): Promise<Result> {
    const account = { operation: OPERATION, expectedAccountScope: scope } as const;
    const { releaseCapability } = await leaseClient.acquireWriteLease({ ...account, writeId: randomUUID() });
    // Stays `failed` unless the work resolves, so every exception is reported as a failure when
    // the lease is released.
    let releaseReason: 'completed' | 'failed' = 'failed';
    try {
      const result = await work(releaseCapability);
      releaseReason = 'completed';
      return result;
    } finally {
      // This also replaces a successful result: an import whose document was finalized then
      // rejects and leaves no pending entry.
      await leaseClient.releaseWriteLease({ ...account, releaseCapability, releaseReason }).catch((cause: unknown) => {
        throw uncertainFailure('board_document_desktop_upload_release_uncertain', { cause });
      });
    }
  }

  function captureScope(): Scope {
    const { userId, generation } = accountProvider.captureAccountScope();
    if (!isUuid(userId)) throw codedError('board_document_desktop_upload_account_invalid');
    return { userId, generation };
  }

  function assertCurrent(scope: AccountScope): void {
    if (!accountProvider.isAccountScopeCurrent(scope)) throw accountChanged();
  }

  function prunePendingSources(): void {
    // No timer removes old entries; this runs at the start of each import and completion. An entry
    // added at 0 ms still counts at 899,999 ms and is gone at 900,000 ms. Deleting from a `Map`
    // during its iteration is allowed.
    for (const [identity, { expiresAt }] of pendingSources) if (expiresAt <= now()) pendingSources.delete(identity);
  }

  return Object.freeze({ importSource, completeSource, forgetSource });
}

/**
 * All six values must match between import and completion, so the same document with another
 * revision is a different entry. The outcome is left out, because it is known only at completion.
 */
function completionIdentity(source: Omit<BoardDocumentCompletion, 'outcome'>): string {
  const { boardId, sourceFileNodeId, operationKey, revision, assetId, assetObjectId } = source;
  return [boardId, sourceFileNodeId, operationKey, revision, assetId, assetObjectId].join('|');
}

function accountChanged(): Error {
  return codedError('board_document_desktop_upload_account_changed');
}
