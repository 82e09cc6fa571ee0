/**
 * The calls of one upload: begin a session, send the bytes, finalize. After an uncertain error, the server may have
 * carried out the call, and it may only be repeated unchanged. This client does not retry.
 */
import { isDeepStrictEqual } from 'node:util';
import { z } from 'zod';
import { r2KeyForAsset } from '../../../../../shared/assets/assetReadPhysicalKey.ts';
import { withDeadline } from '../../../../../shared/async/deadline.ts';
import { codedError, codeOf } from '../../../../../shared/errors/codedError.ts';
import { type UncertainFailure, uncertainFailure } from '../../../../../shared/errors/uncertainFailure.ts';
import { MAX_ASSET_BYTES } from '../../../../../shared/limits.ts';
import { readExact, readReceipt } from '../../../../../shared/records/exactRecord.ts';
import { sha256Hex, uuid, wholeNumber } from '../../../../../shared/records/shapes.ts';
import { streamOf } from '../../../../utils/byteSlices.ts';
import { httpFetch } from '../../../../utils/http.ts';
import { objectStoreDomain } from '../../../../utils/objectStoreDomain.ts';
import { sendUnlessStalled } from '../../../../utils/signedUploads.ts';
import { requestJson as defaultTransport, type RequestJson } from '../../../ai/server/paidAiServerClient.ts';
import { measureAssetUploadPhase } from './assetUploadPhaseTiming.ts';
import { accountScope, fileExt, mimeType, uploadCapability } from './assetUploadShapes.ts';

export const ASSET_UPLOAD_BEGIN_ROUTE = '/api/assets/upload-session/begin';
export const ASSET_UPLOAD_FINALIZE_ROUTE = '/api/assets/upload-session/finalize';

/**
 * Only the status is required of a response, so a replacement transport needn't supply a body.
 */
type FetchBytes = (url: string, init: RequestInit) => Promise<Pick<Response, 'status'> & { body?: Response['body'] }>;

export type AssetUploadServerClient = ReturnType<typeof createAssetUploadServerClient>;
export type AssetUploadDescriptor = z.input<typeof beginInput>;
export type AssetUploadSession = z.output<typeof session>;
export type NewAssetUploadSession = z.output<typeof newSession>;
export type AssetUploadFinalizeReceipt = z.output<typeof finalizeReceipt>;

/**
 * Longer than the lifetime of a write lease. Without this timeout, a transfer that hangs would permanently reduce the
 * number of possible uploads.
 */
const PUT_TIMEOUT_MS = 600_000;
/**
 * Checked as an exact value: a session that states 301 seconds is refused.
 */
const SESSION_SECONDS = 300;
const PRECONDITION_FAILED = 412;

/** With these codes, either nothing reached the server, or the sign-in was finally refused. */
const PRE_SEND_ERROR_CODES = [
  'paid_ai_server_not_configured',
  'fetch_unavailable',
  'not_authenticated',
  'missing_auth_account_scope',
];

const clientOptions = z.strictObject({
  requestJson: z.custom<RequestJson>((transport) => typeof transport === 'function').optional(),
  fetchImpl: z.custom<FetchBytes>((transport) => typeof transport === 'function').optional(),
});

const beginInput = z.strictObject({
  requestId: uuid,
  checksumSha256: sha256Hex,
  sizeBytes: wholeNumber(1, MAX_ASSET_BYTES),
  mimeType,
  fileExt,
  releaseCapability: uploadCapability,
  expectedAccountScope: accountScope,
});
const answered = { success: z.literal(true), uploadId: uuid, assetId: sha256Hex };
/**
 * Strict like the form for existing assets, so an answer that mixes fields of both matches
 * neither.
 */
const newSession = z.strictObject({
  ...answered,
  existingAsset: z.literal(false),
  expiresInSeconds: z.literal(SESSION_SECONDS),
  url: z.string(),
  headers: z.strictObject({
    'content-type': z.string(),
    'cache-control': z.string(),
    'if-none-match': z.string(),
    'x-amz-checksum-sha256': z.string(),
  }),
});
const session = z.discriminatedUnion('existingAsset', [
  z.strictObject({ ...answered, existingAsset: z.literal(true), assetObjectId: uuid }),
  newSession,
]);

const putInput = z.strictObject({
  session: newSession,
  buffer: z.instanceof(Uint8Array<ArrayBuffer>).refine(({ length }) => length >= 1 && length <= MAX_ASSET_BYTES),
});

const finalizeInput = z.strictObject({
  uploadId: uuid,
  requestId: uuid,
  checksumSha256: sha256Hex,
  releaseCapability: uploadCapability,
  expectedAccountScope: accountScope,
});
const finalizeReceipt = z.strictObject({
  success: z.literal(true),
  idempotent: z.boolean(),
  assetId: sha256Hex,
  assetObjectId: uuid,
});

/**
 * Both transports can be replaced. Options that are unknown or aren't functions throw here, before
 * any upload starts.
 */
export function createAssetUploadServerClient(options: z.input<typeof clientOptions> = {}) {
  const { requestJson = defaultTransport, fetchImpl = httpFetch } = readExact(clientOptions, options, () =>
    codedError('asset_upload_server_client_transport_invalid'),
  );

  // Sends a call to the application server and sorts its failures. If the server may have acted,
  // the error becomes, for example, `asset_upload_begin_uncertain` with the original as its cause.
  // Other errors pass through unchanged, so callers can still recognize their codes.
  async function ask(call: 'begin' | 'finalize', request: { route: string; body: object; scope: Scope }) {
    const { route, body, scope } = request;
    try {
      return await requestJson(route, { method: 'POST', body, expectedAccountScope: scope });
    } catch (error) {
      throw isRetryableTransport(error) ? uncertain(`asset_upload_${call}_uncertain`, error) : error;
    }
  }

  return Object.freeze({
    /** A repeated call with the same request id returns the same session. */
    async begin(input: AssetUploadDescriptor): Promise<AssetUploadSession> {
      // Runs before anything is sent, so an invalid input is a definite error and never an
      // uncertain one.
      const descriptor = readExact(beginInput, input, invalidInput);
      // The scope goes to the transport separately and isn't part of the request body.
      const { expectedAccountScope: scope, ...body } = descriptor;
      const answer = await ask('begin', { route: ASSET_UPLOAD_BEGIN_ROUTE, body, scope });
      // Used for every unacceptable answer. The server has already processed the call by then, so
      // the error has to allow a repetition with the same id.
      const refuse = () => uncertain('asset_upload_begin_response_uncertain');
      const opened = readReceipt(session, answer, { assetId: descriptor.checksumSha256 }, refuse);
      // An existing asset brings no address or headers, so only a new session needs this check
      // before bytes are sent to it.
      if (!opened.existingAsset && !isSessionFor(descriptor, opened)) throw refuse();
      return opened;
    },

    /** An existing object counts as sent, because its name is derived from its content. */
    async put(input: { session: NewAssetUploadSession; buffer: Uint8Array }) {
      const { session, buffer } = readExact(putInput, input, invalidInput);
      // One attempt, which ends early through either of two signals: the total deadline or a
      // transfer that has stalled. The length is stated explicitly because the body is a stream.
      // Redirects are errors, since only the original address has been checked.
      const send = async (signal: AbortSignal) => {
        const { status, body } = await sendUnlessStalled(streamOf(buffer), (sent, stalled) =>
          fetchImpl(session.url, {
            method: 'PUT',
            headers: { ...session.headers, 'content-length': String(buffer.length) },
            body: sent,
            redirect: 'error',
            signal: AbortSignal.any([signal, stalled]),
          }),
        );
        // Only the status is used, and an unread body could keep the connection occupied.
        await body?.cancel();
        return status;
      };
      const deadline = { ms: PUT_TIMEOUT_MS, code: 'asset_upload_put_timeout' };
      // Any exception here, including the deadline, leaves open whether the store has received the
      // object, so all become uncertain. Statuses are judged afterwards, outside this handler.
      const status = await measureAssetUploadPhase('bytes-put', () => withDeadline(send, deadline)).catch(
        (error: unknown) => {
          throw uncertain('asset_upload_put_uncertain', error);
        },
      );
      // With `if-none-match: *`, this status means that the object was already there, for example
      // from an earlier attempt whose answer was lost.
      const replayed = status === PRECONDITION_FAILED;
      if (replayed || (status >= 200 && status < 300)) return Object.freeze({ ok: true as const, replayed, status });
      // 503 says nothing certain about the object and is uncertain, while 403 is a definite
      // refusal and reaches the next line with its status.
      if (!Number.isInteger(status) || status >= 500) throw uncertain('asset_upload_put_uncertain');
      throw codedError('asset_upload_put_failed', { status });
    },

    async finalize(input: z.input<typeof finalizeInput>): Promise<AssetUploadFinalizeReceipt> {
      // The checksum isn't sent. It only serves to check that the receipt names the expected
      // asset.
      const { expectedAccountScope: scope, checksumSha256, ...body } = readExact(finalizeInput, input, invalidInput);
      const answer = await ask('finalize', { route: ASSET_UPLOAD_FINALIZE_ROUTE, body, scope });
      return readReceipt(finalizeReceipt, answer, { assetId: checksumSha256 }, () =>
        uncertain('asset_upload_finalize_response_uncertain'),
      );
    },
  });
}

type Scope = z.output<typeof accountScope>;

/** Checks that the signed request stores exactly these bytes in exactly this account's storage. */
function isSessionFor(asset: z.output<typeof beginInput>, { url, headers }: NewAssetUploadSession): boolean {
  const { checksumSha256, mimeType, fileExt, expectedAccountScope } = asset;
  // Rebuilt from the request and not taken from the answer, so a session can't change the type,
  // the caching or the expected content. The hex checksum is converted because the header carries
  // the same 32 bytes in base64.
  const signed = {
    'content-type': mimeType,
    'cache-control': 'public, max-age=31536000, immutable',
    'if-none-match': '*',
    'x-amz-checksum-sha256': Buffer.from(checksumSha256, 'hex').toString('base64'),
  };
  // `URL.parse` returns null for an invalid address instead of throwing, and the optional access
  // below then fails the protocol comparison.
  const address = URL.parse(url);
  // The order of the headers doesn't matter, but an additional, missing or different one refuses
  // the session.
  if (!isDeepStrictEqual(headers, signed) || address?.protocol !== 'https:') return false;
  const path = decodedPath(address);
  const key = r2KeyForAsset(expectedAccountScope.userId, checksumSha256, fileExt);
  // The leading dot demands a real subdomain, so a host that only ends in similar letters fails.
  // The slash before the key likewise prevents a match in the middle of a path segment. A path
  // with a backslash after decoding is refused.
  return address.hostname.endsWith(`.${objectStoreDomain()}`) && !path.includes('\\') && path.endsWith(`/${key}`);
}

/** Returns an empty text if the path can't be decoded. */
function decodedPath({ pathname }: URL): string {
  // A malformed escape such as `%ff` makes the decoding throw. Caught here, it leads to a refused
  // session and not to an unrelated exception.
  try {
    return decodeURIComponent(pathname);
  } catch {
    return '';
  }
}

/** Returns whether there was no answer, or one after which the server may still have acted. */
function isRetryableTransport(error: unknown): boolean {
  // Has to come first: some of these errors carry no status and would otherwise count as uncertain
  // below.
  if (PRE_SEND_ERROR_CODES.includes(codeOf(error) ?? '')) return false;
  const { status } = (error ?? {}) as { status?: unknown };
  // A missing status or a text such as `timeout` means that no answer arrived. With an answer, 502
  // is uncertain and 409 is final.
  return !Number.isInteger(status) || Number(status) >= 500;
}

/**
 * Marks each uncertain error of this client as repeatable with the same request id, which callers
 * must keep for that purpose.
 */
function uncertain(code: string, cause: unknown = null): UncertainFailure {
  return uncertainFailure(code, { cause, retryWithSameRequestId: true });
}

function invalidInput(): Error {
  return codedError('asset_upload_server_client_input_invalid');
}
