/**
 * The calls of one document upload: begin, send the bytes, finalize, or cancel. The server determines the storage for
 * the document, which is that of the board's owner. This client does not retry.
 */
import type { ReadStream } from 'node:fs';
import { Readable } from 'node:stream';
import { isDeepStrictEqual } from 'node:util';
import { z } from 'zod';
import { extToMime } from '../../../../shared/assets/assetMimeUtils.ts';
import {
  DOCUMENT_OPERATION_KEY_PATTERN,
  USER_DOCUMENT_EXTENSIONS,
} from '../../../../shared/assets/assetReadPhysicalKey.ts';
import { withDeadline } from '../../../../shared/async/deadline.ts';
import type { BoardDocumentKind } from '../../../../shared/board/assets/boardDocuments.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { uncertainFailure } from '../../../../shared/errors/uncertainFailure.ts';
import { MAX_BOARD_DOCUMENT_BYTES } from '../../../../shared/limits.ts';
import { readExact } from '../../../../shared/records/exactRecord.ts';
import { releaseCapability, sha256Hex, uuid, wholeNumber } from '../../../../shared/records/shapes.ts';
import { httpFetch } from '../../../utils/http.ts';
import { objectStoreDomain } from '../../../utils/objectStoreDomain.ts';
import { sendUnlessStalled } from '../../../utils/signedUploads.ts';
import { requestJson as defaultTransport, type RequestJson } from '../../ai/server/paidAiServerClient.ts';

/**
 * Validates what goes to the upload routes and what comes back, and sends the file to a signed
 * address. `begin` yields either a stored document or a target, `put` transfers the bytes to that
 * target, and `finalize` confirms them with the same descriptor; `cancel` needs only the key, the
 * account and the lease capability. Invalid input is refused before a request is made. An answer
 * of an unexpected form counts as uncertain, because the server may already have acted.
 */
export const ROUTES = Object.freeze({
  begin: '/api/board-documents/upload/begin',
  finalize: '/api/board-documents/upload/finalize',
  cancel: '/api/board-documents/upload/cancel',
});

type SendBytes = (url: string, init: RequestInit) => Promise<Pick<Response, 'status'> & { body?: Response['body'] }>;

export type BoardDocumentUploadDescriptor = z.input<typeof descriptorInput>;
export type BoardDocumentUploadTerminalDescriptor = z.input<typeof terminalInput>;
export type BoardDocumentUploadServerClient = ReturnType<typeof createBoardDocumentUploadServerClient>;

export interface BoardDocumentUploadTarget {
  url: string;
  headers: Record<string, string>;
  storageOwnerUserId: string;
}

/**
 * An exact value, not an upper limit: a `begin` answer with any other lifetime is refused.
 */
const TARGET_SECONDS = 300;
/**
 * Longer than the lifetime of a write lease. Without this timeout, a transfer that hangs would hold its lease for ever.
 */
const PUT_TIMEOUT_MS = 600_000;
/**
 * The answer to `if-none-match: *` if an object already exists at the address.
 */
const PRECONDITION_FAILED = 412;

export const operationKey = z.string().regex(DOCUMENT_OPERATION_KEY_PATTERN);
/**
 * Refuses surrounding white space instead of removing it: `a.pdf` passes, ` a.pdf` does not.
 * Callers have to trim first.
 */
export const plainName = z.string().refine((text) => text !== '' && text === text.trim());
const expectedAccountScope = z.strictObject({ userId: uuid, generation: wholeNumber() });
const terminalInput = z.strictObject({ expectedAccountScope, operationKey, releaseCapability });
const descriptorInput = terminalInput.extend({
  assetId: sha256Hex,
  boardId: plainName,
  fileName: plainName,
  kind: z.enum(USER_DOCUMENT_EXTENSIONS as readonly BoardDocumentKind[]),
  signatureBase64: z.string().min(8),
  sizeBytes: wholeNumber(1, MAX_BOARD_DOCUMENT_BYTES),
});

const session = { assetId: sha256Hex, sessionId: uuid, storageOwnerUserId: uuid };
const stored = { ...session, assetObjectId: uuid, state: z.literal('finalized') };
/**
 * The state and the target belong together: `prepared` comes with a target, `finalized` with null.
 * Any mixture fails, so callers can tell from the target alone whether bytes must be sent.
 */
const beginAnswer = z.union([
  z.strictObject({
    success: z.literal(true),
    durable: z.strictObject({ ...session, state: z.literal('prepared') }),
    target: z.strictObject({
      url: z.string(),
      headers: z.record(z.string(), z.string()),
      expiresInSeconds: z.literal(TARGET_SECONDS),
    }),
  }),
  z.strictObject({
    success: z.literal(true),
    durable: z.union([
      z.strictObject({ ...stored, reused: z.literal(true) }),
      z.strictObject({ ...stored, idempotent: z.literal(true) }),
    ]),
    target: z.null(),
  }),
]);
const finalized = { assetId: sha256Hex, assetObjectId: uuid };
/**
 * `createdRemoteAsset` exists only if this call did the finalizing. A repeated call can't say who
 * created the asset, so readers must check that the field is there.
 */
const finalizeAnswer = z.strictObject({
  success: z.literal(true),
  durable: z.union([
    z.strictObject({ ...finalized, idempotent: z.literal(true) }),
    z.strictObject({ ...finalized, idempotent: z.literal(false), createdRemoteAsset: z.boolean() }),
  ]),
});
/**
 * A session that has already expired is as good as a cancelled one, so both count as success.
 */
const cancelAnswer = z.strictObject({
  success: z.literal(true),
  durable: z.strictObject({ state: z.enum(['cancelled', 'expired']), idempotent: z.boolean() }),
});

export function createBoardDocumentUploadServerClient({
  requestJson = defaultTransport,
  fetchImpl = httpFetch,
}: {
  requestJson?: RequestJson;
  fetchImpl?: SendBytes;
} = {}) {
  // The account scope is passed beside the body, not in it, so the transport can compare it with
  // the current account.
  const ask = (route: string, body: object, scope: z.output<typeof expectedAccountScope>) =>
    requestJson(route, { method: 'POST', body, expectedAccountScope: scope });

  return Object.freeze({
    /** If the answer has no target, the document is already stored. */
    async begin(input: BoardDocumentUploadDescriptor) {
      const descriptor = readExact(descriptorInput, input, invalidInput);
      const answer = await ask(ROUTES.begin, bodyOf(descriptor), descriptor.expectedAccountScope);
      const { durable, target } = readExact(beginAnswer, answer, uncertainAnswer);
      // An answer about another document must not be used, even if its form is right.
      if (durable.assetId !== descriptor.assetId) throw uncertainAnswer();
      if (!target) return { durable, target: null };
      const { url, headers } = target;
      // The owner is kept with the target because the expected path contains it, and `put` checks
      // that path again.
      const verified = { url, headers, storageOwnerUserId: durable.storageOwnerUserId };
      requireTarget(verified, descriptor);
      return { durable, target: verified };
    },

    /**
     * An existing object counts as sent, because its name is derived from its content. The stream can't be used again
     * in any case.
     */
    async put(input: {
      target: BoardDocumentUploadTarget;
      stream: ReadStream;
      descriptor: BoardDocumentUploadDescriptor;
    }) {
      const { target, stream } = input;
      try {
        // Stands inside the `try` so that the stream is destroyed even if the target or descriptor
        // is refused.
        requireTarget(target, readExact(descriptorInput, input.descriptor, invalidInput));
        const status = await send(target, stream);
        const replayed = status === PRECONDITION_FAILED;
        // For example, 200 is a new object and 412 counts as `replayed`, but 403 throws with its
        // status. Here the store has clearly answered, unlike the uncertain failure from `send`.
        if (!replayed && (status < 200 || status >= 300))
          throw codedError('board_document_upload_put_failed', { status });
        return Object.freeze({ ok: true as const, replayed });
      } finally {
        stream.destroy();
      }
    },

    async finalize(input: BoardDocumentUploadDescriptor) {
      const descriptor = readExact(descriptorInput, input, invalidInput);
      const answer = await ask(ROUTES.finalize, bodyOf(descriptor), descriptor.expectedAccountScope);
      const { durable } = readExact(finalizeAnswer, answer, uncertainAnswer);
      if (durable.assetId !== descriptor.assetId) throw uncertainAnswer();
      return durable;
    },

    async cancel(input: BoardDocumentUploadTerminalDescriptor) {
      // The input is strict, so a whole upload descriptor is refused here; callers must pick out
      // the three fields.
      const { expectedAccountScope: scope, ...body } = readExact(terminalInput, input, invalidInput);
      return readExact(cancelAnswer, await ask(ROUTES.cancel, body, scope), uncertainAnswer).durable;
    },
  });

  async function send({ url, headers }: BoardDocumentUploadTarget, stream: ReadStream): Promise<number> {
    const exchange = async (signal: AbortSignal) => {
      const file = Readable.toWeb(stream) as ReadableStream<Uint8Array>;
      // Either signal ends the request: the deadline for the whole transfer, or `stalled` from the
      // helper that watches the stream.
      const answer = await sendUnlessStalled(file, (body, stalled) =>
        fetchImpl(url, { method: 'PUT', headers, body, redirect: 'error', signal: AbortSignal.any([signal, stalled]) }),
      );
      // Only the status matters. An unread body could keep the connection occupied.
      await answer.body?.cancel();
      return answer.status;
    };
    try {
      return await withDeadline(exchange, { ms: PUT_TIMEOUT_MS, code: 'board_document_upload_put_timeout' });
    } catch (cause) {
      // Covers the timeout, a stall, a redirect and network errors alike. The bytes may have
      // arrived in each case, so this is not reported as a definite failure.
      throw uncertainFailure('board_document_upload_put_uncertain', { cause });
    }
  }
}

type Descriptor = z.output<typeof descriptorInput>;

/**
 * Leaves out the account scope and replaces `kind` with its MIME type. `begin` and `finalize` both
 * use this, so they describe the document identically.
 */
function bodyOf({ expectedAccountScope: _, kind, ...descriptor }: Descriptor) {
  return { ...descriptor, mimeType: extToMime(kind), storageScope: 'board_owner' };
}

/** Checks that the signed request stores exactly these bytes, at the only location that belongs to this upload. */
function requireTarget({ url, headers, storageOwnerUserId }: BoardDocumentUploadTarget, document: Descriptor): void {
  const { assetId, operationKey, kind, sizeBytes } = document;
  // The complete set of headers: a missing, additional or differently written one is refused. The
  // checksum is the asset ID in another notation: 64 hexadecimal digits are 32 bytes, or 44
  // characters of base64.
  const signed = {
    'cache-control': 'private, no-store',
    'content-length': String(sizeBytes),
    'content-type': extToMime(kind),
    'if-none-match': '*',
    'x-amz-checksum-sha256': Buffer.from(assetId, 'hex').toString('base64'),
  };
  // `URL.parse` returns null for an invalid address instead of throwing, and the first comparison
  // below then fails.
  const address = URL.parse(url);
  const path = `/users/${storageOwnerUserId}/documents/${assetId}/${operationKey}.${kind}`;
  // The dot before the domain requires a real subdomain, not just a host name with the same
  // ending. The headers are spread into a plain object because the strict comparison also compares
  // prototypes.
  const isSound =
    address?.protocol === 'https:' &&
    address.hostname.endsWith(`.${objectStoreDomain()}`) &&
    decodedPath(address) === path &&
    Boolean(address.searchParams.get('X-Amz-Signature')) &&
    isDeepStrictEqual({ ...headers }, signed);
  if (!isSound) throw uncertainAnswer();
}

/** Returns null if the path can't be decoded. */
function decodedPath({ pathname }: URL): string | null {
  // A broken escape such as `%zz` makes `decodeURIComponent` throw. Null never equals the expected
  // path, so such an address is refused like any other wrong one.
  try {
    return decodeURIComponent(pathname);
  } catch {
    return null;
  }
}

function invalidInput(): Error {
  return codedError('board_document_upload_client_input_invalid');
}

function uncertainAnswer(): Error {
  return uncertainFailure('board_document_upload_client_response_uncertain');
}
