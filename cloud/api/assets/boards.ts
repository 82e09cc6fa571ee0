/**
 * Read access to assets through boards: whoever sees a board can read its assets, from the storage of the person who
 * added them.
 */
import type { Cloud, CloudUser } from '../../contract.ts';
import { type AssetObject, findAsset } from './objects.ts';

/** Returns the stored object of an asset on a board, if the user may see that board. */
export async function findOnBoard(
  cloud: Cloud,
  user: CloudUser,
  boardId: string,
  assetId: string,
): Promise<AssetObject | undefined> {
  const [access] = await cloud.database.sql<{ allowed: boolean }>(
    'select $2 in (select internal.board_people($1)) as allowed',
    [boardId, user.id],
  );
  if (!access?.allowed) return undefined;
  // Check the user's own assets first: a picture that was just placed is not in the saved board yet.
  const own = await findAsset(cloud.database, user.id, assetId);
  if (own) return own;
  const [ofTeam] = await cloud.database.sql<AssetObject>('select * from internal.team_object($1, $2, $3)', [
    boardId,
    user.id,
    assetId,
  ]);
  if (ofTeam) return ofTeam;
  await cloud.database.sql('select internal.settle_board_references($1)', [boardId]);
  const [shown] = await cloud.database.sql<AssetObject>(
    `select * from internal.objects_on_board($1)
       where asset_id = $2 and exists (select from api.asset_references where board_id = $1 and asset_id = $2)
       order by created_at limit 1`,
    [boardId, assetId],
  );
  return shown;
}
