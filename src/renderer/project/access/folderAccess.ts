/**
 * Finds out whose access to shared projects changes when they move to another folder: the people of a folder can open all
 * shared projects in it. Without a question, the owner would show a client's project to somebody else by mistake.
 */
import { isSharedWithOthersMode, readBoardSharingMode } from '../../../shared/board/access/boardSharingMode.ts';
import type { BoardRecord } from '../../../shared/board/records.ts';
import type { FolderId } from '../../../shared/ids.ts';
import { invokeMain } from '../../bridge/index.ts';
import { i18n } from '../../locales/index.ts';
import type { BoardSharing } from './boardSharing.ts';
import { folderPeople, projectPeople, type SharePerson } from './people.ts';

type Member = Pick<SharePerson, 'userId' | 'name' | 'standing' | 'inviteId'>;

export interface AccessChange {
  gain: string[];
  lose: string[];
}

export interface FolderMove {
  boards: readonly BoardRecord[];
  from: FolderId;
  /** Null for a folder that is new. */
  to: FolderId | null;
}

/** Returns the names of the people who will be able to open the projects, and of those who no longer will. */
export async function readAccessChange(
  { boards, from, to }: FolderMove,
  sharing: BoardSharing,
  invoke = invokeMain,
): Promise<AccessChange> {
  const shared = boards.filter((board) => isSharedWithOthersMode(readBoardSharingMode(board)));
  if (!shared.length) return { gain: [], lose: [] };
  const [source, target] = await Promise.all([
    folderPeople(from, invoke).readPeople(),
    to ? folderPeople(to, invoke).readPeople() : [],
  ]);
  if (![...source, ...target].some(isMember)) return { gain: [], lose: [] };
  const changes = await Promise.all(
    shared.map(async ({ id }) =>
      planAccessChange({ source, target, project: await projectPeople(id, sharing, invoke).readPeople() }),
    ),
  );
  const unique = (names: string[]) => [...new Set(names)];
  return { gain: unique(changes.flatMap(({ gain }) => gain)), lose: unique(changes.flatMap(({ lose }) => lose)) };
}

/** People who were invited to the project itself keep their access. */
export function planAccessChange(people: Record<'source' | 'target' | 'project', readonly Member[]>): AccessChange {
  const [source, target, project] = [people.source, people.target, people.project].map((all) => all.filter(isMember));
  const folderInvites = new Set(source?.map(({ inviteId }) => inviteId));
  const without = (all: readonly Member[] = [], others: readonly Member[] = []) =>
    all.filter(({ userId }) => !others.some((other) => other.userId === userId)).map(({ name }) => name);
  return {
    gain: without(target, project),
    lose: without(
      project?.filter(({ inviteId }) => folderInvites.has(inviteId)),
      target,
    ),
  };
}

/** Returns null if nobody's access changes. */
export function describeAccessChange({ gain, lose }: AccessChange): string | null {
  const sentences = [
    gain.length > 0 && i18n.t('common:boardList.moveAdds', { names: gain.join(', ') }),
    lose.length > 0 && i18n.t('common:boardList.moveRemoves', { names: lose.join(', ') }),
  ];
  return sentences.filter(Boolean).join(' ') || null;
}

function isMember({ standing }: Member): boolean {
  return standing === 'member';
}
