/** The steps of the second upload protocol. The caller decides their order. */
import { createPermits } from '../../../../shared/async/permits.ts';
import { MAX_ASSET_BYTES } from '../../../../shared/limits.ts';
import { parseDesktopProtocolV2Flag } from '../../../../shared/teamAssets/desktopProtocolV2Flag.ts';
import {
  validateHttpExchange,
  validateHttpRequest,
  validateHttpResponse,
} from '../../../../shared/teamAssets/uploadV2HttpContract.ts';
import type {
  TeamAssetAuthorityKind,
  TeamAssetUploadV2Reference,
} from '../../../../shared/teamAssets/uploadV2Messages.ts';
import { validateTargetPolicy } from '../../../../shared/teamAssets/uploadV2Targets.ts';
import { boardNodeRefId, pageImageRefId } from '../../../../shared/teamAssets/uploadV2Terminals.ts';
import { TEAM_ASSET_PROTOCOL_VERSION } from '../../../../shared/teamAssets/uploadV2Values.ts';
import type { AccountGuard } from '../../../supabase/auth/accountGuard.ts';
import type { AccountScope } from '../../../supabase/auth/authSessionProvider.ts';
import { sha256Of } from '../../../utils/contentHash.ts';
import type { TeamAssetDesktopClient, TeamAssetUploadV2Input } from '../clientContract.ts';
import { fetchObject } from './reads.ts';
import {
  type ClientParts,
  clientError,
  guardAccount,
  putObject,
  resolveSignedHost,
  validateImageMagic,
} from './rules.ts';

export const TEAM_BEGIN_V2_ROUTE = '/api/team/assets/upload-session/v2/begin';
export const TEAM_STATUS_V2_ROUTE = '/api/team/assets/upload-session/v2/status';
export const TEAM_VERIFY_V2_ROUTE = '/api/team/assets/upload-session/v2/verify';
export const TEAM_READ_V2_ROUTE = '/api/team/assets/read-presign/v2';
/**
 * This is the base limit for one put. putV2 adds time for the size of the image, so that small
 * images still get the full two minutes.
 */
const V2_PUT_TIMEOUT_MS = 120_000;
/**
 * Large images get a longer time limit, which assumes this speed. Five images share a connection of 2.5 Mbit/s. After a
 * timeout, an image is sent again from its beginning, so on a slower connection it would never arrive.
 */
const SLOWEST_BYTES_PER_MS = 64;
/** If all images of a large drop were sent at once, they would time out on a slow connection, and start again. */
const MAX_PARALLEL_PUTS = 5;

/**
 * Taking the signatures from the client interface keeps both in step: a change to one of these
 * methods in the contract fails to compile here until the code follows.
 */
export type TeamAssetTransportV2 = Pick<
  TeamAssetDesktopClient,
  'beginV2' | 'statusV2' | 'verifyV2' | 'putV2' | 'readV2'
>;

/**
 * The five methods share one order: check the settings and the account, build a validated request
 * or target, send it, then check the account and the result. Nothing about an upload is remembered
 * between calls, so the caller has to pass the ids and the transfer action from one step to the
 * next.
 */
export function createTeamAssetTransportV2({ requestJson, fetch, env }: ClientParts): TeamAssetTransportV2 {
  // The limit is shared by the putV2 calls of this one transport. A second transport would have
  // its own five places, so create it once for each connection that the limit should cover.
  const permits = createPermits(MAX_PARALLEL_PUTS);

  // Runs before anything is sent, so a call with a disabled protocol fails without contacting the
  // server. The guard it returns binds the rest of the call to the account that the caller
  // expected.
  function open({ expectedAuthorityKind, expectedAccountScope }: OfAuthority): AccountGuard {
    assertV2DesktopEnabled(env, expectedAuthorityKind);
    return guardAccount(expectedAccountScope);
  }

  // The account can change while the request is under way, so it is checked again before the
  // answer is used. If the request itself fails, that check is skipped and the error goes straight
  // to the caller. The answer is still unvalidated.
  async function ask(account: AccountGuard, route: string, body: object): Promise<unknown> {
    const answer = await requestJson(route, { method: 'POST', body, expectedAccountScope: account.scope });
    account.assertCurrent();
    return answer;
  }

  return {
    async beginV2(input) {
      const account = open(input);
      const { assetId, sizeBytes, mimeType, fileExt } = input;
      // The asset id is the SHA-256 of the content, so it also serves as the checksum. putV2 later
      // compares the actual bytes with the same id.
      const request = validateHttpRequest.begin({
        ...operationOf(input),
        checksumSha256: assetId,
        sizeBytes,
        mimeType,
        fileExt,
        reference: referenceOf(input),
      });
      const answer = await ask(account, TEAM_BEGIN_V2_ROUTE, request);
      // The answer is checked together with the request that led to it, not only for its shape.
      // The signed host is resolved at each call from the environment.
      return validateHttpExchange.begin(request, answer, { trustedHostnames: [resolveSignedHost(env)] });
    },

    async statusV2(input) {
      const account = open(input);
      const { uploadId, assetId, sizeBytes, mimeType, fileExt } = input;
      const request = validateHttpRequest.status({ ...operationOf(input), uploadId, assetId });
      const answer = await ask(account, TEAM_STATUS_V2_ROUTE, request);
      // The status request carries only ids, so the size, type and extension reach the check from
      // the caller's input instead.
      return validateHttpExchange.status(request, answer, {
        ...expectedOf(input),
        sizeBytes,
        mimeType,
        fileExt,
        trustedHostnames: [resolveSignedHost(env)],
      });
    },

    async verifyV2(input) {
      const account = open(input);
      const request = validateHttpRequest.verify({ ...operationOf(input), uploadId: input.uploadId });
      const answer = await ask(account, TEAM_VERIFY_V2_ROUTE, request);
      // Verification passes an empty host list, so this step doesn't need to resolve the signed
      // host.
      return validateHttpExchange.verify(request, answer, { ...expectedOf(input), trustedHostnames: [] });
    },

    async putV2(input) {
      const account = open(input);
      const { action, bytes, organizationId, assetId, uploadId, fileExt, mimeType, sizeBytes } = input;
      // The length is compared first, so bytes of the wrong size are refused without hashing them.
      // Both this and the following checks come before the wait for a permit, so invalid input
      // doesn't occupy one of the five places.
      const isAsset = bytes.length === sizeBytes && (await sha256Of(bytes)) === assetId;
      const failureCode = 'team_asset_desktop_media_invalid';
      if (!isAsset) throw clientError(failureCode);
      // The hash proves that these are the bytes the id names, but not that they are an image of
      // the stated type.
      validateImageMagic({ buffer: bytes, mimeType, failureCode });
      // The action comes back through the caller, so its target is checked against this upload
      // before use. The put takes the address and headers that the check returns, not those in the
      // action.
      const { url, headers } = validateTargetPolicy(action.kind, action.target, {
        organizationId,
        assetId,
        uploadId,
        fileExt,
        mimeType,
        sizeBytes,
        trustedHostnames: [resolveSignedHost(env)],
      });
      // The wait for a place can be long, so the account is checked again just before the bytes
      // are sent. The time limit is handed to the put itself, so waiting here doesn't use it up.
      const put = await permits.run(async () => {
        account.assertCurrent();
        // For example, an image of 6,400,000 bytes gets 120,000 + 6,400,000 / 64 = 220,000 ms.
        const timeoutMs = V2_PUT_TIMEOUT_MS + bytes.length / SLOWEST_BYTES_PER_MS;
        return putObject(fetch, { url, headers, bytes, timeoutMs });
      });
      // This comes before assertStored, so a changed account is reported as such even if the put
      // failed too.
      account.assertCurrent();
      put.assertStored();
      return Object.freeze({ ok: true, preconditionObserved: put.existed });
    },

    async readV2(input) {
      const account = open(input);
      const { boardId, assetId, expectedAuthorityKind } = input;
      const request = validateHttpRequest.read({
        protocolVersion: TEAM_ASSET_PROTOCOL_VERSION,
        boardId,
        assetId,
        expectedAuthorityKind,
      });
      // The original error is replaced by one of two codes: a refusal by the server, or any other
      // failure. The account check sits in between because ask skips its own when the request
      // fails, and a changed account takes precedence over both codes.
      const response = await ask(account, TEAM_READ_V2_ROUTE, request).catch((error: unknown) => {
        const isRefusal = isReadRefusal(error);
        account.assertCurrent();
        throw clientError(isRefusal ? 'team_asset_upload_v2_remote_rejected' : 'team_asset_upload_v2_operation_failed');
      });
      const answer = validateHttpExchange.read(request, response, { trustedHostnames: [resolveSignedHost(env)] });
      // A refusal can also arrive as an ordinary answer. It gets the same code as one that arrived
      // as an error.
      if (!answer.success) throw clientError('team_asset_upload_v2_remote_rejected');
      const { buffer, mimeType } = await fetchObject(fetch, answer.target.url, MAX_ASSET_BYTES);
      account.assertCurrent();
      // The type and length are compared with the server's answer, but the hash with the id that
      // the caller asked for. A consistent answer about a different asset therefore still fails.
      // The hash is only computed when the first two agree.
      const isAsset = mimeType === answer.mimeType && buffer.length === answer.sizeBytes;
      if (!isAsset || (await sha256Of(buffer)) !== assetId) throw clientError('team_asset_desktop_read_mismatch');
      validateImageMagic({ buffer, mimeType });
      // Hashing is asynchronous, so the account may have changed since the check after the
      // download.
      account.assertCurrent();
      return Object.freeze({ assetId, buffer, mimeType });
    },
  };
}

interface OfAuthority {
  expectedAuthorityKind: TeamAssetAuthorityKind;
  expectedAccountScope: AccountScope;
}

/** Reads the setting at every call, because the public configuration is written into the environment during startup. */
export function assertV2DesktopEnabled(env: ClientParts['env'], authorityKind: TeamAssetAuthorityKind | null): void {
  // Only the kind "external_editor" needs the extra setting, and only the exact value "1" opens
  // it. Other kinds, and null, depend on the general settings alone.
  const isOpen = authorityKind !== 'external_editor' || env.TEAM_PLAN_EXTERNAL_EDITOR_ENABLED === '1';
  if (!isV2DesktopEnabled(env) || !isOpen) throw clientError('team_asset_upload_v2_disabled');
}

/** Throws for any value other than "0" and "1", so that a typing error can't mix up the two protocols. */
export function isV2DesktopEnabled(env: ClientParts['env']): boolean {
  const name = 'TEAM_PLAN_ASSET_PROTOCOL_V2_ENABLED';
  // Presence is passed separately, so that the parser can tell a missing setting from one that is
  // present without a useful value.
  const { state, code } = parseDesktopProtocolV2Flag({ present: Object.hasOwn(env, name), value: env[name] });
  if (code) throw clientError(code);
  // All three settings must be on. The last two don't throw for unexpected values: "true", for
  // example, counts as off.
  return state === 'ON' && env.TEAM_PLAN_ENABLED === '1' && env.TEAM_PLAN_ASSET_IMPORT_ENABLED === '1';
}

/**
 * The begin, status and verify requests all carry these fields, so the same ids run through the
 * whole upload. A read belongs to no operation and builds its request itself.
 */
function operationOf({ boardId, operationId, finalizeRequestId, expectedAuthorityKind }: TeamAssetUploadV2Input) {
  const protocolVersion = TEAM_ASSET_PROTOCOL_VERSION;
  return { protocolVersion, boardId, operationId, finalizeRequestId, expectedAuthorityKind };
}

/**
 * The page id alone decides the case: if both ids are given, the reference names the page and the
 * node id is ignored.
 */
function referenceOf({ boardId, nodeId = '', pageId, assetId }: TeamAssetUploadV2Input): TeamAssetUploadV2Reference {
  if (pageId === undefined) return { refType: 'board_node', refId: boardNodeRefId(boardId, nodeId), nodeId };
  return { refType: 'page_image', refId: pageImageRefId(pageId, assetId), pageId };
}

function expectedOf({ boardId, nodeId, pageId, assetId }: TeamAssetUploadV2Input) {
  return { expectedBoardId: boardId, expectedNodeId: nodeId, expectedPageId: pageId, expectedAssetId: assetId };
}

/** Returns whether the error is a refusal in the protocol's format. */
function isReadRefusal(error: unknown): boolean {
  // A thrown null or undefined has no properties and would fail here, so it is replaced by an
  // empty object.
  const { payload } = (error ?? {}) as { payload?: unknown };
  try {
    // The validation throws for a payload that isn't in the format, such as the missing payload of
    // a network error, and that counts as no refusal. A valid payload that reports success isn't
    // one either.
    return !validateHttpResponse('read', payload).success;
  } catch {
    return false;
  }
}
