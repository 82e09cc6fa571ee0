/**
 * Validation for all methods of the team asset client: the account, the ids, the host of the object store and the
 * bytes.
 */
import { z } from 'zod';
import { hasImageMagicForMime } from '../../../../shared/assets/imageSignatures.ts';
import { withDeadline } from '../../../../shared/async/deadline.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { uncertainFailure } from '../../../../shared/errors/uncertainFailure.ts';
import { plainText, uuid, wholeNumber } from '../../../../shared/records/shapes.ts';
import { isTeamImageMimeType } from '../../../../shared/teamAssets/uploadV2Values.ts';
import { type AccountGuard, createAccountGuard } from '../../../supabase/auth/accountGuard.ts';
import type { AccountScope } from '../../../supabase/auth/authSessionProvider.ts';
import { streamOf } from '../../../utils/byteSlices.ts';
import { sendUnlessStalled } from '../../../utils/signedUploads.ts';
import type { RequestJson } from '../../ai/server/paidAiServerClient.ts';
import { resolveSignedUrlPolicy } from '../../file/assets/read/signedReadAddress.ts';
import type { TeamAssetClientErrorCode } from '../clientContract.ts';

export type FetchBytes = (url: string, init: RequestInit) => Promise<Response>;

/** The services that the client's methods use. */
export interface ClientParts {
  requestJson: RequestJson;
  fetch: FetchBytes;
  env: Record<string, string | undefined>;
}

const PRECONDITION_FAILED = 412;

/** Validates board and node ids. */
export const teamText = plainText.max(200);
const accountScope = z.strictObject({ userId: uuid, generation: wholeNumber() });

export function clientError(code: TeamAssetClientErrorCode, fields: Record<string, unknown> = {}): Error {
  return codedError(code, fields);
}

/** Call the guard's check again after every `await`. */
export function guardAccount(expectedAccountScope: AccountScope): AccountGuard {
  const accountChanged = () => clientError('team_asset_desktop_account_changed');
  if (!accountScope.safeParse(expectedAccountScope).success) throw accountChanged();
  const guard = createAccountGuard({ expectedAccountScope, accountChanged });
  guard.assertCurrent();
  return guard;
}

/**
 * Returns the only host that signed URLs may have. The settings can change after startup, so the value is not cached.
 */
export function resolveSignedHost(env: ClientParts['env']): string {
  const policy = resolveSignedUrlPolicy({ env, assetBucket: env.R2_BUCKET?.trim() ?? '' });
  const [host] = policy?.allowedHosts ?? [];
  if (!host) throw clientError('team_asset_desktop_signed_host_unavailable');
  return host;
}

/** Returns the decoded path of a signed URL, or null if the URL is not trusted. */
export function signedPath(url: string, host: string): string | null {
  const address = URL.parse(url);
  if (address?.protocol !== 'https:' || address.hostname !== host) return null;
  if (address.username || address.password || address.port || address.hash) return null;
  try {
    return decodeURIComponent(address.pathname);
  } catch {
    return null; // The path is not valid UTF-8.
  }
}

export function validateImageMagic({
  buffer,
  mimeType,
  failureCode = 'team_asset_desktop_read_mismatch',
}: {
  buffer: Uint8Array;
  mimeType: string;
  failureCode?: TeamAssetClientErrorCode;
}): void {
  if (!isTeamImageMimeType(mimeType) || !hasImageMagicForMime(buffer, mimeType)) throw clientError(failureCode);
}

/** Returns whether the bytes start with the file-type box of an MP4 file. */
export function hasVideoMagic(bytes: Uint8Array): boolean {
  if (bytes.length < 12) return false;
  const size = new DataView(bytes.buffer, bytes.byteOffset).getUint32(0);
  return size >= 16 && /^ftyp[ -~]{4}$/.test(Buffer.from(bytes.subarray(4, 12)).toString('latin1'));
}

/**
 * Uploads the bytes to a signed URL. An existing object counts as uploaded, because its name is derived from its
 * content.
 */
export async function putObject(
  fetch: FetchBytes,
  {
    url,
    headers,
    bytes,
    timeoutMs,
  }: { url: string; headers: Record<string, string>; bytes: Uint8Array; timeoutMs: number },
): Promise<{ existed: boolean; assertStored(): void }> {
  const send = async (signal: AbortSignal) => {
    const response = await sendUnlessStalled(streamOf(bytes), (body, stalled) =>
      fetch(url, { method: 'PUT', headers, body, redirect: 'error', signal: AbortSignal.any([signal, stalled]) }),
    );
    await response.body?.cancel();
    return response;
  };
  const { ok, status } = await withDeadline(send, { ms: timeoutMs, code: 'team_asset_put_timeout' }).catch((cause) => {
    throw uncertainFailure('team_asset_desktop_put_uncertain', { cause });
  });
  const existed = status === PRECONDITION_FAILED;
  return {
    existed,
    assertStored() {
      if (!ok && !existed) throw clientError('team_asset_desktop_put_failed', { status });
    },
  };
}
