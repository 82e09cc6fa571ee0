/**
 * The API server's routes of the file library. Every request is sent for the account for which the work was started.
 */
import { z } from 'zod';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { PART_BYTES, partCount, partOf } from '../../../../shared/fileLibrary/transferParts.ts';
import { MAX_LIBRARY_FILE_BYTES } from '../../../../shared/limits.ts';
import { sha256Hex } from '../../../../shared/records/shapes.ts';
import {
  type AccountScope,
  type AuthSessionProvider,
  authSessionProvider,
} from '../../../supabase/auth/authSessionProvider.ts';
import { objectStoreDomain } from '../../../utils/objectStoreDomain.ts';
import { type RequestJson, requestJson } from '../../ai/server/paidAiServerClient.ts';

export type LibraryAccounts = Pick<
  AuthSessionProvider,
  'captureAccountScope' | 'isAccountScopeCurrent' | 'isCurrentSessionUsable' | 'subscribeSessionChanges'
>;
export type SignedInScope = AccountScope & { userId: string };
export type LibraryServer = ReturnType<typeof createLibraryServer>;

const ROUTES = '/api/board-file-library/';

export function createLibraryServer({
  accounts = authSessionProvider,
  request = requestJson,
}: {
  accounts?: LibraryAccounts;
  request?: RequestJson;
} = {}) {
  const isCurrent = (scope: AccountScope) => accounts.isAccountScopeCurrent(scope) && accounts.isCurrentSessionUsable();

  function requireScope(scope: AccountScope | null | undefined): SignedInScope {
    const userId = scope?.userId;
    if (!scope || !userId || !accounts.isAccountScopeCurrent(scope)) throw codedError('file_library_account_changed');
    // Without a connection, the session can't be refreshed, but the user is still signed in.
    if (!accounts.isCurrentSessionUsable()) throw codedError('auth_session_unavailable');
    return { userId, generation: scope.generation };
  }

  return {
    isCurrent,
    /** Returns whether the account is still signed in, even if its session is temporarily unusable. */
    isSameAccount: (scope: AccountScope) => accounts.isAccountScopeCurrent(scope),
    isUsable: () => accounts.isCurrentSessionUsable(),
    onAccountChange: (listener: () => void) => accounts.subscribeSessionChanges(listener),
    requireScope,
    /** Returns the current scope, and throws if it does not belong to the user that a window names. */
    capture(userId: unknown): SignedInScope {
      const scope = requireScope(accounts.captureAccountScope());
      if (scope.userId !== userId) throw codedError('file_library_account_changed');
      return scope;
    },
    async call(scope: AccountScope, action: string, body: object): Promise<unknown> {
      requireScope(scope);
      const answer = await request(ROUTES + action, { method: 'POST', body, expectedAccountScope: scope });
      requireScope(scope);
      return answer;
    },
  };
}

const STATES = ['preparing', 'uploading', 'completing', 'cancel_requested', 'registered', 'cancelled'] as const;
export type TransferState = (typeof STATES)[number];

const receipt = z.object({
  id: z.string(),
  boardId: z.string(),
  fileName: z.string(),
  sizeBytes: z.number(),
  partBytes: z.literal(PART_BYTES),
  state: z.enum(STATES),
  errorCode: z.string().nullish(),
});
export type TransferReceipt = z.infer<typeof receipt>;

export const isTerminal = (state: TransferState): state is 'registered' | 'cancelled' =>
  state === 'registered' || state === 'cancelled';
/** In these states, the server is working, and the client must ask again later. */
export const isWaiting = (state: TransferState): state is 'preparing' | 'completing' | 'cancel_requested' =>
  !isTerminal(state) && state !== 'uploading';

export function readTransferReceipt(
  answer: unknown,
  asked: Pick<TransferReceipt, 'id' | 'boardId' | 'fileName' | 'sizeBytes'>,
): TransferReceipt {
  const { data } = receipt.safeParse(answer);
  const names = ['id', 'boardId', 'fileName', 'sizeBytes'] as const;
  if (!data || names.some((name) => data[name] !== asked[name])) throw codedError('file_library_receipt_invalid');
  return data;
}

const storedParts = z.object({
  parts: z.array(z.object({ partNumber: z.int(), sizeBytes: z.int(), etag: z.string().min(1) })),
});

/** Returns the sizes of the parts that the server has, by part number. */
export function readStoredParts(answer: unknown, sizeBytes: number): Map<number, number> {
  const parts = storedParts.safeParse(answer).data?.parts;
  const sizes = new Map(parts?.map((part) => [part.partNumber, part.sizeBytes]));
  const isValid =
    parts?.length === sizes.size &&
    sizes.size <= partCount(sizeBytes) &&
    [...sizes].every(([number, size]) => partOf(sizeBytes, number)?.sizeBytes === size);
  if (!isValid) throw codedError('file_library_parts_invalid');
  return sizes;
}

export interface WantedPart {
  partNumber: number;
  sizeBytes: number;
  contentMd5: string;
}
export type SignedPart<Wanted extends WantedPart = WantedPart> = Wanted & {
  url: string;
  headers: Record<string, string>;
};

const signedParts = z.object({
  parts: z.array(
    z.object({
      partNumber: z.int(),
      sizeBytes: z.int(),
      url: z.string(),
      headers: z.strictObject({ 'content-md5': z.string(), 'content-length': z.coerce.string() }),
    }),
  ),
});

export function readSignedParts<Wanted extends WantedPart>(
  answer: unknown,
  wanted: readonly Wanted[],
): SignedPart<Wanted>[] {
  const parts = signedParts.safeParse(answer).data?.parts ?? [];
  return wanted.map((want, index) => {
    const part = parts[index];
    const isAsked =
      part &&
      parts.length === wanted.length &&
      part.partNumber === want.partNumber &&
      part.sizeBytes === want.sizeBytes &&
      part.headers['content-md5'] === want.contentMd5 &&
      part.headers['content-length'] === String(want.sizeBytes);
    if (!isAsked) throw codedError('file_library_target_invalid');
    return { ...want, url: part.url, headers: part.headers };
  });
}

export interface DownloadTarget {
  url: string;
  sizeBytes: number;
  checksumSha256: string;
}

const downloadTarget = z.object({
  url: z.string(),
  sizeBytes: z.int().min(1).max(MAX_LIBRARY_FILE_BYTES),
  checksumSha256: sha256Hex,
});

export function readDownloadTarget(answer: unknown): DownloadTarget {
  const { data } = downloadTarget.safeParse(answer);
  if (!data) throw codedError('file_library_download_invalid');
  return { ...data, url: requireSignedUrl(data.url) };
}

/** Throws unless the URL leads to the object store, because bytes must never be sent to or read from anywhere else. */
export function requireSignedUrl(text: string): string {
  const url = URL.parse(text);
  const isStore =
    url?.protocol === 'https:' && !url.username && !url.password && url.hostname.endsWith(`.${objectStoreDomain()}`);
  if (!isStore) throw codedError('file_library_target_invalid');
  return url.href;
}
