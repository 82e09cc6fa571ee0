/** Stars on team boards. They belong to the account, so other members have their own. */

import type { SupabaseClient } from '@supabase/supabase-js';
import { z } from 'zod';
import type { BoardDataClient } from '../../../../shared/board/saving/boardDataClient.ts';
import { codedError, messageOf } from '../../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { readExact } from '../../../../shared/records/exactRecord.ts';
import type { LooseRecord } from '../../../../shared/records/looseValues.ts';
import { teamBoardId } from '../../../../shared/teams/teamValues.ts';
import { remoteFailure } from '../remote/remoteRows.ts';

/**
 * Additional columns are dropped here, not refused. One row without a string id makes the whole
 * parse fail, and the caller then gets no stars.
 */
const starRows = z.array(z.object({ board_id: z.string() }));
const wish = z.object({ boardId: teamBoardId, starred: z.boolean() });

/** Returns an empty set if the read fails, because a list must not fail because of its stars. */
export async function readTeamBoardStars(client: BoardDataClient): Promise<ReadonlySet<string>> {
  try {
    const { data, error } = await client.rpc('list_team_board_stars', {});
    // A database error comes back as a value. Throwing it sends it down the same path as a
    // malformed answer: a warning and an empty set.
    if (error) throw remoteFailure(error);
    return new Set(starRows.parse(data).map((row) => row.board_id));
  } catch (error) {
    console.warn('[teams] the stars could not be read:', messageOf(error));
    return new Set();
  }
}

/**
 * Unlike reading, setting a star lets every failure reach the caller. The input is validated
 * before the call, so an invalid board id sends nothing.
 */
export async function starTeamBoard(
  client: Pick<SupabaseClient, 'rpc'>,
  input: LooseRecord,
): Promise<{ boardId: ProjectId; starred: boolean }> {
  const { boardId, starred } = readExact(wish, input, () => codedError('team_board_star_input_invalid'));
  const { data, error } = await client.rpc('set_team_board_star', { p_board_id: boardId, p_starred: starred });
  if (error) throw remoteFailure(error);
  // The answer must repeat the requested state. If `starred` is true and the answer is false or
  // null, the star is not reported as set.
  if (data !== starred) throw codedError('team_board_star_receipt_invalid');
  return { boardId, starred };
}
