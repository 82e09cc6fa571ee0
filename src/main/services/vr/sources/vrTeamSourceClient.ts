/** Sends the requests about cloud copies of tours, and transfers their files. The callers interpret the answers. */
import { Readable } from 'node:stream';
import { z } from 'zod';
import { withDeadline } from '../../../../shared/async/deadline.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { MAX_TOUR_CLOUD_FILE_BYTES } from '../../../../shared/limits.ts';
import { readExact } from '../../../../shared/records/exactRecord.ts';
import { anyValue, readableTime, sha256Hex, wholeNumber } from '../../../../shared/records/shapes.ts';
import { listOfValid } from '../../../../shared/records/validEntries.ts';
import {
  SOURCE_ASSET_ID,
  SOURCE_FILE_EXTENSION,
  VR_SOURCE_ROUTES,
  type VrSourceFamily,
} from '../../../../shared/vr/cloudSources.ts';
import { httpFetch } from '../../../utils/http.ts';
import { objectStoreDomain } from '../../../utils/objectStoreDomain.ts';
import { sendUnlessStalled } from '../../../utils/signedUploads.ts';
import { requestJson } from '../../ai/server/paidAiServerClient.ts';
import { assertCurrentVrAccountFence } from '../account/vrAccountScope.ts';

export type VrTeamSourceClient = ReturnType<typeof createVrTeamSourceClient>;
export type VrSourceAsset = z.output<typeof sourceAsset>;
export type VrListedSource = z.output<typeof listedProject>;
export type SourcePut = z.output<typeof sourcePut>;

const CONFIRM_TIMEOUT_MS = 180_000;
const TRANSFER_TIMEOUT_MS = 180_000;
/**
 * Large files get a longer time limit, which assumes this speed. Two files share a connection of 1 Mbit/s. After a
 * timeout, a file is sent again from its beginning, so on a slower connection it would never arrive.
 */
const SLOWEST_BYTES_PER_MS = 64;
const PRECONDITION_FAILED = 412;

const sourceAsset = z.object({
  assetId: z.string().regex(SOURCE_ASSET_ID),
  fileExt: z.string().regex(SOURCE_FILE_EXTENSION),
  sizeBytes: wholeNumber(1, MAX_TOUR_CLOUD_FILE_BYTES),
  checksumSha256: sha256Hex,
  url: z.string(),
});
const sourcePut = z.object({ url: z.string(), headers: z.record(z.string(), z.string()) });
const editor = z.object({ userId: z.string(), displayName: z.string().nullable(), email: z.string().nullable() });
const listedProject = z.object({
  projectId: z.string(),
  title: z.string().catch(''),
  sceneCount: wholeNumber().catch(0),
  revision: wholeNumber().nullable().catch(null),
  createdAt: z.string().nullable().catch(null),
  updatedAt: z.string().nullable().catch(null),
  thumbnailAssetId: z.string().regex(SOURCE_ASSET_ID).nullable().catch(null),
  editor: editor.nullable().catch(null),
});
const storedAsset = { assetId: z.string(), checksumSha256: sha256Hex };
const answerShape = z.object({ success: z.boolean(), error: z.string().optional(), receipt: anyValue });

export function createVrTeamSourceClient({ personal = false } = {}) {
  const family: VrSourceFamily = personal ? 'personal' : 'team';
  const invalid = () => codedError(`vr_${family}_source_receipt_invalid`);

  /** Fields of a receipt that are not listed here are ignored. */
  function action<Receipt extends z.ZodType>(name: string, receipt: Receipt, { path = '', timeoutMs = 0 } = {}) {
    return async (body: object): Promise<z.output<Receipt>> => {
      const { userId, accountGeneration: generation } = assertCurrentVrAccountFence().fence;
      const sent = await requestJson(VR_SOURCE_ROUTES[family] + path, {
        method: 'POST',
        body: { action: name, ...body },
        expectedAccountScope: { userId, generation },
        timeoutMs: timeoutMs || null,
      });
      assertCurrentVrAccountFence();
      const answer = readExact(answerShape, sent, invalid);
      if (!answer.success) throw answer.error ? codedError(answer.error) : invalid();
      return readExact(receipt, answer.receipt, invalid);
    };
  }

  return Object.freeze({
    family,
    create: action('create', z.object({})),
    read: action(
      'read',
      z.object({
        projectId: z.string(),
        project: z.looseObject({ id: z.string() }),
        revision: wholeNumber(),
        readOnly: z.boolean().optional(),
      }),
    ),
    acquire: action(
      'acquire',
      z.object({
        acquired: z.boolean(),
        readOnly: z.boolean().optional(),
        expiresAt: readableTime.nullish(),
        editor: editor.nullish(),
      }),
    ),
    heartbeat: action('heartbeat', z.object({ acquired: z.literal(true), expiresAt: readableTime })),
    save: action('save', z.object({ revision: wholeNumber(), expiresAt: readableTime.optional() })),
    release: action('release', z.object({})),
    delete: action('delete', z.object({ deleted: z.literal(true), projectId: z.string() })),
    list: action('list', z.object({ projects: listOfValid(listedProject), nextCursor: z.string().nullish() })),

    readAssets: action('read', z.object({ assets: z.array(sourceAsset) }), { path: '/assets' }),
    prepareAsset: action(
      'prepare',
      z.discriminatedUnion('state', [
        z.object({ ...storedAsset, state: z.literal('ready') }),
        z.object({ ...storedAsset, state: z.literal('pending'), uploadId: z.uuid(), put: sourcePut }),
      ]),
      { path: '/assets' },
    ),
    confirmAsset: action('confirm', z.object({ ...storedAsset, state: z.literal('ready') }), {
      path: '/assets',
      timeoutMs: CONFIRM_TIMEOUT_MS,
    }),

    /** An existing file counts as sent, because its id is derived from its content. */
    async put({ url, headers }: SourcePut, bytes: Readable, size: number, signal?: AbortSignal): Promise<void> {
      await transfer(url, { size, signal }, async (signal) => {
        const file = Readable.toWeb(bytes) as ReadableStream<Uint8Array>;
        const answer = await sendUnlessStalled(file, (body, stalled) =>
          httpFetch(url, {
            method: 'PUT',
            headers,
            body,
            redirect: 'error',
            signal: AbortSignal.any([signal, stalled]),
          }),
        );
        await answer.body?.cancel();
        if (!answer.ok && answer.status !== PRECONDITION_FAILED) throw codedError('vr_team_source_asset_upload_failed');
      });
    },

    /** Returns the file in chunks. The caller must verify its length and content. */
    async download(
      asset: VrSourceAsset,
      take: (piece: Uint8Array) => Promise<void>,
      signal?: AbortSignal,
    ): Promise<void> {
      await transfer(asset.url, { size: asset.sizeBytes, signal }, async (signal) => {
        const answer = await httpFetch(asset.url, { redirect: 'error', signal });
        if (!answer.ok || !answer.body) throw codedError('vr_team_source_asset_download_failed');
        for await (const piece of answer.body) {
          assertCurrentVrAccountFence();
          await take(piece);
        }
      });
    },
  });
}

async function transfer(
  url: string,
  { size, signal }: { size: number; signal?: AbortSignal },
  run: (signal: AbortSignal) => Promise<void>,
): Promise<void> {
  assertCurrentVrAccountFence();
  requireStoreAddress(url);
  const ms = TRANSFER_TIMEOUT_MS + size / SLOWEST_BYTES_PER_MS;
  await withDeadline(run, { ms, code: 'vr_team_source_asset_timeout', signal });
  assertCurrentVrAccountFence();
}

/**
 * Throws for any host except the object store, because a tour from another user must not cause requests to other
 * servers.
 */
function requireStoreAddress(url: string): void {
  const address = URL.parse(url);
  const isStore =
    address?.protocol === 'https:' &&
    !address.username &&
    !address.password &&
    address.hostname.endsWith(`.${objectStoreDomain()}`);
  if (!isStore) throw codedError('vr_team_source_asset_url_invalid');
}
