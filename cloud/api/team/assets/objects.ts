/** Stored files of teams, and the rights of accounts on them. */
import { hasImageMagicForMime, sniffImageKind } from '../../../../src/shared/assets/imageSignatures.ts';
import {
  DOCUMENT_SIGNATURE_BYTES,
  documentKindOf,
  hasDocumentSignature,
} from '../../../../src/shared/board/assets/boardDocuments.ts';
import type { TeamAssetAuthorityKind } from '../../../../src/shared/teamAssets/uploadV2Messages.ts';
import type { Cloud, CloudUser, StoredObject } from '../../../contract.ts';
import type { AssetObject } from '../../assets/objects.ts';

/** The first box of an MP4 or MOV file, or the start of a WebM or MKV file. */
const VIDEO_START = /^(?:.{4}(?:ftyp|moov|mdat|wide|free|skip)|\x1aE\xdf\xa3)/s;

export interface TeamRights {
  organization_id: string;
  authority_kind: TeamAssetAuthorityKind;
  role: string;
  may_edit: boolean;
}

/** Returns null if the board belongs to no team or if the account can't see it. */
export async function readRights(cloud: Cloud, boardId: string, user: CloudUser): Promise<TeamRights | null> {
  const [rights] = await cloud.database.sql<TeamRights>('select * from internal.team_rights($1, $2)', [
    boardId,
    user.id,
  ]);
  return rights ?? null;
}

export function teamKey(organization: string, file: Pick<AssetObject, 'asset_id' | 'file_ext'>): string {
  return `organizations/${organization}/${file.asset_id}.${file.file_ext}`;
}

interface NewTeamAsset {
  organization: string;
  boardId: string;
  assetId: string;
  fileExt: string;
  stored: StoredObject;
}

/**
 * Registers a file whose type was declared by a client. If the team already has the file, its type changes only to one that
 * fits the content. Otherwise, anybody with a copy of a picture could upload it as a video, and hide it on all boards of
 * the team.
 */
export async function registerUploadedAsset(cloud: Cloud, asset: NewTeamAsset): Promise<AssetObject> {
  const { organization, boardId, assetId, stored } = asset;
  const [known] = await cloud.database.sql<AssetObject>(
    'select * from api.asset_objects where owner_organization_id = $1 and asset_id = $2',
    [organization, assetId],
  );
  if (!known || known.mime_type === stored.contentType || (await hasDeclaredType(cloud, stored))) {
    return registerTeamAsset(cloud, asset);
  }
  await showOnBoard(cloud, boardId, assetId);
  return known;
}

async function hasDeclaredType({ objects, buckets }: Cloud, { key, contentType }: StoredObject): Promise<boolean> {
  const range = { start: 0, end: DOCUMENT_SIGNATURE_BYTES - 1 };
  const head = Buffer.concat(await Array.fromAsync(objects.stream(buckets.assets, key, range)));
  // Programs reject an image whose format is not the registered one, so a PNG must not become a JPEG either.
  if (contentType.startsWith('image/')) return hasImageMagicForMime(head, contentType);
  const start = head.toString('latin1');
  const documentKind = documentKindOf(key);
  if (documentKind) return hasDocumentSignature(documentKind, start);
  return sniffImageKind(head) === null && contentType.startsWith('video/') === VIDEO_START.test(start);
}

/** Registers a stored object as a file of the team, and gives everybody on the board read access. */
export async function registerTeamAsset(
  { database }: { database: Pick<Cloud['database'], 'sql'> },
  asset: NewTeamAsset,
): Promise<AssetObject> {
  const { organization, boardId, assetId, fileExt, stored } = asset;
  const [object] = await database.sql<AssetObject>(
    `insert into api.asset_objects (asset_id, owner_organization_id, object_key, file_ext, mime_type, size_bytes)
       values ($1, $2, $3, $4, $5, $6)
       on conflict (owner_organization_id, asset_id) do update set object_key = excluded.object_key,
         file_ext = excluded.file_ext, mime_type = excluded.mime_type
       returning *`,
    [assetId, organization, stored.key, fileExt, stored.contentType, stored.size],
  );
  if (!object) throw new Error('The file was not entered.');
  await showOnBoard({ database }, boardId, assetId);
  return object;
}

async function showOnBoard(
  { database }: { database: Pick<Cloud['database'], 'sql'> },
  boardId: string,
  assetId: string,
): Promise<void> {
  await database.sql('insert into api.team_board_assets values ($1, $2) on conflict do nothing', [boardId, assetId]);
}

/** Copies a file from another board to the team within the object store. Returns null if its bytes are missing. */
export async function copyIntoTeam(
  cloud: Cloud,
  source: AssetObject,
  { organization, boardId }: { organization: string; boardId: string },
): Promise<{ asset: AssetObject; created: boolean } | null> {
  const key = teamKey(organization, source);
  const existing = await cloud.objects.head(cloud.buckets.assets, key);
  const stored = existing ?? (await cloud.objects.copy(cloud.buckets.assets, source.object_key, key));
  if (!stored) return null;
  const { asset_id: assetId, file_ext: fileExt } = source;
  const asset = await registerUploadedAsset(cloud, { organization, boardId, assetId, fileExt, stored });
  return { asset, created: existing === null };
}
