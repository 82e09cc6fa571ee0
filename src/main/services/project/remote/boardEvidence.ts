/**
 * Asks the server about boards that it does not list. A local copy is deleted only because of this answer, so an
 * incomplete answer is rejected.
 */
import { slicesOf } from '../../../../shared/records/slices.ts';
import type { ProjectUserReadContext } from '../projectAccount.ts';
import { allRowsOf, COUNTED, distinctTexts, IDS_PER_QUERY, listFilter } from './remoteRows.ts';

type Client = ProjectUserReadContext['client'];

export function fetchRemoteDeletedBoardIds(client: Client, userId: string, boardIds: unknown) {
  return idsAmong(boardIds, (ids) => boardsOf(client, userId, ids).not('deleted_at', 'is', null));
}

/** Finds the account's hidden home board, which exists but is in no list. */
export function fetchRemoteHiddenBoardIds(client: Client, userId: string, boardIds: unknown) {
  return idsAmong(boardIds, (ids) => boardsOf(client, userId, ids).is('deleted_at', null).eq('home_library', true));
}

function boardsOf(client: Client, userId: string, ids: readonly string[]) {
  return client.from('boards').select('id', COUNTED).eq('user_id', userId).filter('id', 'in', listFilter(ids));
}

async function idsAmong(
  boardIds: unknown,
  select: (ids: string[]) => ReturnType<Parameters<typeof allRowsOf>[0]>,
): Promise<string[]> {
  const found: string[] = [];
  for (const ids of slicesOf(distinctTexts(boardIds), IDS_PER_QUERY)) {
    for (const { id } of await allRowsOf(() => select(ids))) found.push(String(id));
  }
  return found;
}
