/**
 * Addresses at which windows play stored videos. The player asks for the parts that it needs, so that it can seek in a long
 * video without loading all of it. Parts come from the file on this computer, or from the object store.
 */
import type { SchemeAnswer, SchemeRequest, Schemes } from '../../../../../desktop/contract.ts';
import { answerWithFile } from '../../../../../desktop/system/fileAnswer.ts';
import { messageOf } from '../../../../../shared/errors/codedError.ts';
import { type AuthSessionProvider, authSessionProvider } from '../../../../supabase/auth/authSessionProvider.ts';
import { mimeTypeOfFile } from '../assetFolder.ts';
import { findOwnAssetFile } from '../assetOwners.ts';
import { repairAssetCache } from './assetHealthRepairService.ts';
import { openAsset } from './assetReadPresignClient.ts';

export interface MediaStreamsOptions {
  schemes: Pick<Schemes, 'handle' | 'pageAddress'>;
  accounts?: Pick<AuthSessionProvider, 'captureAccountScope'>;
  findFile?: typeof findOwnAssetFile;
  open?: typeof openAsset;
  /** Stores the whole file on this computer, so that it also plays offline. */
  cache?: typeof repairAssetCache;
}

export interface MediaAddressRequest {
  assetId: string;
  /** The board that gives the right to read. */
  sharedBoardId?: string | null;
}

const SCHEME = 'tarvexbrd-media';
const PLAYABLE = /^(video|audio)\//;
const SENT_HEADERS = ['content-length', 'content-range', 'accept-ranges'];

export function createMediaStreams({
  schemes,
  accounts = authSessionProvider,
  findFile = findOwnAssetFile,
  open = openAsset,
  cache = repairAssetCache,
}: MediaStreamsOptions) {
  async function answer({ url, method, headers }: SchemeRequest): Promise<SchemeAnswer> {
    const [, userId, assetId = '', board = ''] = /^[^:]+:\/\/([^/]+)\/([^/?]+)\/?([^?]*)/.exec(url) ?? [];
    const scope = accounts.captureAccountScope();
    // The address may come from a page of the account that was signed in before.
    if (!scope.userId || scope.userId !== userId) return { status: 403 };
    const sharedBoardId = decodeURIComponent(board) || null;
    // What the account has itself plays offline, too.
    const file = await findFile(assetId);
    if (file) {
      const type = mimeTypeOfFile(file);
      return PLAYABLE.test(type) ? answerWithFile(file, { method, headers }, type) : { status: 415 };
    }
    const range = headers.range ?? null;
    const request = { assetId, expectedAccountScope: scope };
    const shared = sharedBoardId ? await open({ ...request, sharedBoardId }, { range }) : null;
    // A result that was just placed is the account's own, and the server may not know yet that the board shows it.
    const opened = shared?.ok ? shared : await open(request, { range });
    if (!opened.ok) return { status: opened.notFound ? 404 : 502 };
    const { status, body } = opened.response;
    const type = opened.response.headers.get('content-type') ?? '';
    if (status >= 300 || !PLAYABLE.test(type)) {
      await body?.cancel();
      return { status: status === 416 ? status : 415 };
    }
    if (opened !== shared) {
      const context = 'video_player';
      // The video plays without it. The next time, it is asked for again.
      cache({ assetId, r2Context: context, repairSource: context }).catch((error) =>
        console.warn('[media] a video is not stored on this computer:', messageOf(error)),
      );
    }
    const sent = SENT_HEADERS.flatMap((name) => {
      const value = opened.response.headers.get(name);
      return value === null ? [] : [[name, value]];
    });
    return {
      status,
      headers: { ...Object.fromEntries(sent), 'content-type': type, 'cache-control': 'no-store' },
      body,
    };
  }
  schemes.handle(SCHEME, answer);

  return {
    /** Null while nobody is signed in. */
    addressOf({ assetId, sharedBoardId }: MediaAddressRequest): string | null {
      const { userId } = accounts.captureAccountScope();
      const path = [assetId, sharedBoardId ?? ''].map(encodeURIComponent).join('/');
      return userId ? schemes.pageAddress(`${SCHEME}://${userId}/${path}`) : null;
    },
  };
}
