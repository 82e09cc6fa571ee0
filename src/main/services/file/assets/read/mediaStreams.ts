/**
 * Provides URLs from which windows play stored videos. The player requests only the parts that it needs, so that users
 * can jump within a long video. The parts come from the local file or from the object store.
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
  /** Downloads the whole file, so that it can also be played offline. */
  cache?: typeof repairAssetCache;
}

export interface MediaAddressRequest {
  assetId: string;
  /** The board that permits the read. */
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
    // The URL may come from a page of the previously signed-in account.
    if (!scope.userId || scope.userId !== userId) return { status: 403 };
    const sharedBoardId = decodeURIComponent(board) || null;
    // The account's own videos can also be played offline.
    const file = await findFile(assetId);
    if (file) {
      const type = mimeTypeOfFile(file);
      return PLAYABLE.test(type) ? answerWithFile(file, { method, headers }, type) : { status: 415 };
    }
    const range = headers.range ?? null;
    const request = { assetId, expectedAccountScope: scope };
    const shared = sharedBoardId ? await open({ ...request, sharedBoardId }, { range }) : null;
    // If the board does not permit the read, try the account's own asset: the server may not know yet that a new result
    // is on the board.
    const opened = shared?.ok ? shared : await open(request, { range });
    if (!opened.ok) return { status: opened.notFound ? 404 : 502 };
    const { status, body } = opened.response;
    const type = opened.response.headers.get('content-type') ?? '';
    if (status >= 300 || !PLAYABLE.test(type)) {
      await body?.cancel();
      return { status: status === 416 ? status : 415 };
    }
    if (opened.isOwn) {
      const context = 'video_player';
      // Ignore errors: the video is played anyway, and the next time the download is tried again.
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
    /** Returns null if nobody is signed in. */
    addressOf({ assetId, sharedBoardId }: MediaAddressRequest): string | null {
      const { userId } = accounts.captureAccountScope();
      const path = [assetId, sharedBoardId ?? ''].map(encodeURIComponent).join('/');
      return userId ? schemes.pageAddress(`${SCHEME}://${userId}/${path}`) : null;
    },
  };
}
