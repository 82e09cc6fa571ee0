/** Rights that boards give: whoever sees a board reads what it shows, from the store of the one who put it there. */
import type { Cloud, CloudUser } from '../../contract.ts';
import { type AssetObject, findAsset } from './objects.ts';

/** The object behind an asset that a board shows, if the user may see that board. */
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
  // A picture that was just placed is not in the saved board yet.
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
