/** Stored files of teams, and the rights of accounts on them. */
import type { TeamAssetAuthorityKind } from '../../../../src/shared/teamAssets/uploadV2Messages.ts';
import type { Cloud, CloudUser, StoredObject } from '../../../contract.ts';
import type { AssetObject } from '../../assets/objects.ts';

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

/** Registers a stored object as a file of the team, and gives everybody on the board read access. */
export async function registerTeamAsset(
  { database }: { database: Pick<Cloud['database'], 'sql'> },
  asset: { organization: string; boardId: string; assetId: string; fileExt: string; stored: StoredObject },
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
  await database.sql('insert into api.team_board_assets values ($1, $2) on conflict do nothing', [boardId, assetId]);
  return object;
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
  const asset = await registerTeamAsset(cloud, { organization, boardId, assetId, fileExt, stored });
  return { asset, created: existing === null };
}
