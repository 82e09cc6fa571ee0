/** Table of stored assets: which content each owner has, and its object key. */
import { z } from 'zod';
import { sha256Hex } from '../../../src/shared/records/shapes.ts';
import type { Cloud, Database, StoredObject } from '../../contract.ts';

export interface AssetObject {
  id: string;
  asset_id: string;
  owner_user_id: string | null;
  owner_organization_id: string | null;
  object_key: string;
  file_ext: string;
  mime_type: string;
  size_bytes: number;
}

type Sql = Pick<Database, 'sql'>;

/** The id of an asset is the SHA-256 of its bytes. */
export const assetId = sha256Hex;
export const boardId = z.string().min(1).max(256);

/** Allowed file extensions of personal object keys. */
export const ASSET_EXTENSIONS = [
  ...['png', 'jpg', 'webp', 'gif', 'bmp'],
  ...['mp4', 'mov', 'webm', 'mkv'],
  ...['glb', 'fbx', 'obj'],
] as const;

export function personalKey(userId: string, assetId: string, extension: string): string {
  return `users/${userId}/assets/${assetId}.${extension}`;
}

export async function findAsset(database: Sql, userId: string, assetId: string): Promise<AssetObject | undefined> {
  const [found] = await database.sql<AssetObject>(
    'select * from api.asset_objects where owner_user_id = $1 and asset_id = $2',
    [userId, assetId],
  );
  return found;
}

/** Returns the asset only if its bytes exist. Otherwise it counts as missing, so that it can be uploaded again. */
export async function findStoredAsset(cloud: Cloud, userId: string, assetId: string): Promise<AssetObject | undefined> {
  const asset = await findAsset(cloud.database, userId, assetId);
  return asset && (await cloud.objects.head(cloud.buckets.assets, asset.object_key)) ? asset : undefined;
}

/** Adds the asset to the table, or updates the owner's existing row for this content. */
export async function upsertAsset(
  database: Sql,
  userId: string,
  assetId: string,
  extension: string,
  stored: StoredObject,
): Promise<AssetObject> {
  const [kept] = await database.sql<AssetObject>(
    `insert into api.asset_objects (asset_id, owner_user_id, object_key, file_ext, mime_type, size_bytes)
       values ($1, $2, $3, $4, $5, $6)
       on conflict (owner_user_id, asset_id) do update set object_key = excluded.object_key,
         file_ext = excluded.file_ext, mime_type = excluded.mime_type
       returning *`,
    [assetId, userId, stored.key, extension, stored.contentType, stored.size],
  );
  if (!kept) throw new Error('The asset was not entered.');
  return kept;
}
