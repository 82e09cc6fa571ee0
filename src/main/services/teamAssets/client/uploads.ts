/** The upload for the first protocol: starts a session, sends the bytes, and lets the server verify them. */
import { isDeepStrictEqual } from 'node:util';
import { z } from 'zod';
import type { TeamAssetUploadReceipt } from '../../../../shared/channels/teamAssets.ts';
import { MAX_ASSET_BYTES, MAX_BOARD_DOCUMENT_BYTES } from '../../../../shared/limits.ts';
import { readExact, readReceipt } from '../../../../shared/records/exactRecord.ts';
import { plainText, sha256Hex, uuid } from '../../../../shared/records/shapes.ts';
import { checksumHexToBase64 } from '../../../../shared/teamAssets/uploadV2Targets.ts';
import { boardNodeRefId } from '../../../../shared/teamAssets/uploadV2Terminals.ts';
import { sha256Of } from '../../../utils/contentHash.ts';
import { putToSignedUrl } from '../../../utils/signedUploads.ts';
import { measureAssetUploadPhase } from '../../file/assets/upload/assetUploadPhaseTiming.ts';
import type { PreparedTeamAssetReceipt, TeamAssetDesktopClient } from '../clientContract.ts';
import {
  type ClientParts,
  clientError,
  guardAccount,
  hasVideoMagic,
  putObject,
  resolveSignedHost,
  signedPath,
  teamText,
  validateImageMagic,
} from './rules.ts';

export const TEAM_BEGIN_ROUTE = '/api/team/assets/upload-session/begin';
export const TEAM_VERIFY_ROUTE = '/api/team/assets/upload-session/verify';
export const TEAM_STATUS_ROUTE = '/api/team/assets/upload-session/status';

/** Without a timeout, a transfer that hangs would leave its card in the loading state for ever. */
const PUT_TIMEOUT_MS = 600_000;
/** The parts of a presentation are listed near the start of the file. */
const PACKAGE_HEAD_BYTES = 64 * 1024;
const PPTX = 'application/vnd.openxmlformats-officedocument.presentationml.presentation';

/**
 * What the upload accepts for one file extension: exactly one media type, the kinds of upload it
 * may be used for, and a test of the content.
 */
interface MediaKind {
  mimeType: string;
  uses: readonly ('node' | 'prepared')[];
  /**
   * If this is absent, MAX_ASSET_BYTES applies.
   */
  maxBytes?: number;
  /**
   * May return false or throw. The upload turns false into the same error code that the image
   * check throws, so callers see no difference.
   */
  hasSignature(bytes: Uint8Array): boolean;
}

const image = (mimeType: string): MediaKind => ({
  mimeType,
  uses: ['node', 'prepared'],
  // The image check reports a mismatch by throwing, so reaching the return means that the bytes
  // match.
  hasSignature(buffer) {
    validateImageMagic({ buffer, mimeType, failureCode: 'team_asset_desktop_media_invalid' });
    return true;
  },
});
/**
 * Documents can be placed on a board node but not uploaded as prepared files, and they have their
 * own size limit.
 */
const document = (mimeType: string, hasSignature: MediaKind['hasSignature']): MediaKind => ({
  mimeType,
  uses: ['node'],
  maxBytes: MAX_BOARD_DOCUMENT_BYTES,
  hasSignature,
});
/**
 * Two hex digits stand for one byte, so a text of 10 digits compares the first 5 bytes. The text
 * must be in lower case, as toString writes it. A file shorter than the signature simply doesn't
 * match.
 */
const startsWith = (bytes: Uint8Array, hex: string) =>
  Buffer.from(bytes.subarray(0, hex.length / 2)).toString('hex') === hex;

/**
 * The lookup is exact: extensions have no dot and are in lower case, so "jpeg" or "PNG" is refused
 * as invalid input. To accept a new kind of file, add it here with its type, uses and content
 * test.
 */
const MEDIA_BY_EXT = new Map<string, MediaKind>([
  ['png', image('image/png')],
  ['jpg', image('image/jpeg')],
  ['webp', image('image/webp')],
  ['mp4', { mimeType: 'video/mp4', uses: ['prepared'], hasSignature: hasVideoMagic }],
  ['pdf', document('application/pdf', (bytes) => startsWith(bytes, '255044462d'))],
  ['ppt', document('application/vnd.ms-powerpoint', (bytes) => startsWith(bytes, 'd0cf11e0a1b11ae1'))],
  ['pptx', document(PPTX, isPresentationPackage)],
]);

const draftText = plainText.max(256);
/**
 * The fields that both kinds of upload share. The strict objects below refuse unknown fields, so a
 * new input field must be added here or there before callers can send it.
 */
const uploadInput = {
  boardId: teamText,
  operationId: uuid,
  finalizeRequestId: uuid,
  mimeType: z.string(),
  fileExt: z.string(),
  bytes: z.instanceof(Uint8Array),
  expectedAccountScope: z.custom<Parameters<typeof guardAccount>[0]>(),
};
const nodeInput = z.strictObject({ ...uploadInput, nodeId: teamText });
const preparedInput = z.strictObject({ ...uploadInput, feature: draftText, marker: draftText });
const statusInput = z.strictObject({
  boardId: teamText,
  uploadId: uuid,
  operationId: uuid,
  finalizeRequestId: uuid,
  assetId: sha256Hex,
  expectedAccountScope: uploadInput.expectedAccountScope,
});

/**
 * Success must be literally true, so an answer that reports a failure doesn't fit the schemas and
 * ends in the error for an invalid response.
 */
const answered = { success: z.literal(true), uploadId: uuid, assetId: sha256Hex };
/**
 * The address and headers are null exactly when no upload is required. Checking uploadRequired is
 * therefore enough to know that both are present.
 */
const beginAnswer = z.discriminatedUnion('uploadRequired', [
  z.strictObject({
    ...answered,
    expiresInSeconds: z.literal(300),
    uploadRequired: z.literal(false),
    url: z.null(),
    headers: z.null(),
  }),
  z.strictObject({
    ...answered,
    expiresInSeconds: z.literal(300),
    uploadRequired: z.literal(true),
    url: z.string(),
    headers: z.record(z.string(), z.string()),
  }),
]);
/**
 * Until the upload is finalized, there is neither an asset object nor a reference, and an answer
 * that names one is refused.
 */
const pending = { state: z.literal('verified_pending_snapshot'), assetObjectId: z.null(), referenceId: z.null() };
const finalized = { state: z.literal('finalized'), assetObjectId: uuid };
const verifyAnswer = z.discriminatedUnion('state', [
  z.strictObject({ ...answered, ...pending, idempotent: z.boolean() }),
  z.strictObject({ ...answered, ...finalized, referenceId: uuid, idempotent: z.boolean() }),
]);
/**
 * Unlike the verify answer, a finalized status may have no reference. It also repeats the
 * finalizeRequestId, which status compares with the one it asked about.
 */
const statusAnswer = z.discriminatedUnion('state', [
  z.strictObject({ ...answered, ...pending, finalizeRequestId: uuid }),
  z.strictObject({ ...answered, ...finalized, referenceId: uuid.nullable(), finalizeRequestId: uuid }),
]);

type UploadInput = Omit<z.output<typeof nodeInput>, 'nodeId'>;
type BeginAnswer = z.output<typeof beginAnswer>;
type SignedSession = Extract<BeginAnswer, { uploadRequired: true }>;

export function createTeamAssetUploads({ requestJson, fetch, env }: ClientParts) {
  // Checks the file locally, hashes it, begins a session, sends the bytes if the server wants
  // them, and has them verified. The local checks come first, so an unsuitable file never reaches
  // the server.
  async function upload(
    input: UploadInput,
    use: 'node' | 'prepared',
    reference: object,
  ): Promise<TeamAssetUploadReceipt> {
    const { boardId, operationId, finalizeRequestId, bytes, mimeType, fileExt } = input;
    const media = MEDIA_BY_EXT.get(fileExt);
    // An unknown extension gives no media kind and so fails here, as do a type that doesn't belong
    // to the extension, a use that isn't allowed, and an empty file.
    const isTaken = media?.mimeType === mimeType && media.uses.includes(use) && bytes.length >= 1;
    if (!isTaken || bytes.length > (media.maxBytes ?? MAX_ASSET_BYTES)) throw inputInvalid();
    if (!media.hasSignature(bytes)) throw clientError('team_asset_desktop_media_invalid');
    // One guard covers all later steps. It is checked after begin, put and verify, because the
    // user can sign out during any of these waits.
    const account = guardAccount(input.expectedAccountScope);
    const assetId = await sha256Of(bytes);
    const ask = (route: string, body: object) =>
      requestJson(route, { method: 'POST', body, expectedAccountScope: account.scope });

    // The same description goes into the begin request and into the check of the signed address,
    // so both refer to the same bytes.
    const file = { checksumSha256: assetId, sizeBytes: bytes.length, mimeType, fileExt };
    // Can run a second time for a renewed session. It sends the same operationId then, so the
    // server continues this upload instead of starting another.
    async function begin(): Promise<BeginAnswer> {
      const opened = await ask(TEAM_BEGIN_ROUTE, { boardId, operationId, ...file, reference });
      const refuse = () => clientError('team_asset_desktop_begin_response_invalid');
      const host = resolveSignedHost(env);
      const session = readReceipt(beginAnswer, opened, { assetId }, refuse);
      // A signed address is checked before it is handed on, so no bytes go to one that doesn't fit
      // this file. A session without an upload has no address to check.
      if (session.uploadRequired && !isUploadOf(file, session, host)) throw refuse();
      account.assertCurrent();
      return session;
    }
    async function put({ url, headers }: SignedSession): Promise<void> {
      const stored = await measureAssetUploadPhase('bytes-put', () =>
        putObject(fetch, { url, headers, bytes, timeoutMs: PUT_TIMEOUT_MS }),
      );
      stored.assertStored();
      account.assertCurrent();
    }
    const session = await begin();

    // Both values come from the first answer, and a later renewal doesn't change them. "uploaded"
    // is false when the server asked for no bytes.
    const { uploadId, uploadRequired: uploaded } = session;
    if (session.uploadRequired) {
      // The last function supplies a fresh session when putToSignedUrl asks for one. Null means
      // that the server no longer requires the bytes.
      await putToSignedUrl(session, put, async () => {
        const renewed = await begin();
        return renewed.uploadRequired ? renewed : null;
      });
    }

    // Verification also runs when no bytes were sent, because the receipt is made from its answer.
    const answer = await ask(TEAM_VERIFY_ROUTE, { boardId, uploadId, operationId, finalizeRequestId });
    const verified = readReceipt(verifyAnswer, answer, { uploadId, assetId }, verifyInvalid);
    account.assertCurrent();
    // Removes the two fields that describe the answer rather than the upload, and completes the
    // receipt with values from the input.
    const { success: _success, idempotent: _idempotent, ...outcome } = verified;
    return Object.freeze({ ...outcome, operationId, finalizeRequestId, mimeType, uploaded });
  }

  return {
    async start(input) {
      const { nodeId, ...file } = readExact(nodeInput, input, inputInvalid);
      const refId = boardNodeRefId(file.boardId, nodeId);
      // The limit applies to the combined reference id, not to the node id alone, so it can only
      // be checked once both parts are joined.
      if (refId.length > 200) throw inputInvalid();
      return upload(file, 'node', { refType: 'board_node', refId, nodeId });
    },

    async startPrepared(input): Promise<PreparedTeamAssetReceipt> {
      const { feature, marker, ...file } = readExact(preparedInput, input, inputInvalid);
      const receipt = await upload(file, 'prepared', { refType: 'pre_submit_prepared_reference', feature, marker });
      // Prepared files have no board that would complete them later, so the upload must be final here.
      if (receipt.state !== 'finalized') throw verifyInvalid();
      return receipt;
    },

    async status(input) {
      // The asset id is taken out of the body: it isn't sent, but the answer must name the same
      // one.
      const { expectedAccountScope, assetId, ...body } = readExact(statusInput, input, inputInvalid);
      const account = guardAccount(expectedAccountScope);
      const answer = await requestJson(TEAM_STATUS_ROUTE, {
        method: 'POST',
        body,
        expectedAccountScope: account.scope,
      });
      const { uploadId, finalizeRequestId } = body;
      const status = readReceipt(statusAnswer, answer, { uploadId, assetId, finalizeRequestId }, () =>
        clientError('team_asset_desktop_status_response_invalid'),
      );
      account.assertCurrent();
      return status;
    },
  } satisfies Pick<TeamAssetDesktopClient, 'start' | 'startPrepared' | 'status'>;
}

/**
 * Checks that the signed request stores exactly these bytes, either in the team's storage or as the proof of this
 * upload.
 */
function isUploadOf(
  {
    checksumSha256,
    sizeBytes,
    mimeType,
    fileExt,
  }: { checksumSha256: string; sizeBytes: number; mimeType: string; fileExt: string },
  { url, headers, uploadId }: SignedSession,
  host: string,
): boolean {
  // The complete set of headers that this file must be stored with. The value of cache-control is
  // left to the server and copied from its answer, while the others are computed from the local
  // file. "if-none-match: *" lets the put store the object only if none exists under that name.
  const signed = {
    'cache-control': headers['cache-control'],
    'content-length': String(sizeBytes),
    'content-type': mimeType,
    'if-none-match': '*',
    'x-amz-checksum-sha256': checksumHexToBase64(checksumSha256),
  };
  // A missing, additional or different header makes the comparison fail. The headers are copied
  // into a plain object because isDeepStrictEqual compares prototypes too.
  if (headers['cache-control'] === undefined || !isDeepStrictEqual({ ...headers }, signed)) return false;
  // For example, "/organizations/org_ab/proofs/<uploadId>/<checksum>.png" gives "org_ab" and the
  // rest from "proofs/" on. If there is no usable path, the empty text doesn't match, the
  // organization stays undefined, and the result is false.
  const [, organization, rest] = /^\/organizations\/(org_[\w-]{1,120})\/(.*)$/s.exec(signedPath(url, host) ?? '') ?? [];
  const name = `${checksumSha256}.${fileExt}`;
  return organization !== undefined && (rest === name || rest === `proofs/${uploadId}/${name}`);
}

/**
 * Other packages of the same container format start with the same bytes, so two part names must
 * also occur. The container stores names uncompressed, which is why a plain search finds them.
 * Both must lie within the first 64 KiB, or the file is refused.
 */
function isPresentationPackage(bytes: Uint8Array): boolean {
  const head = Buffer.from(bytes.subarray(0, PACKAGE_HEAD_BYTES));
  const names = ['[Content_Types].xml', 'ppt/presentation.xml'];
  return startsWith(bytes, '504b0304') && names.every((name) => head.includes(name));
}

function inputInvalid(): Error {
  return clientError('team_asset_desktop_input_invalid');
}

/**
 * Used for a malformed verify answer and also for a prepared upload that was verified but not
 * finalized.
 */
function verifyInvalid(): Error {
  return clientError('team_asset_desktop_verify_response_invalid');
}
