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
  if (source.length + target.length === 0) return { gain: [], lose: [] };
  const changes = await Promise.all(
    shared.map(async ({ id }) =>
      planAccessChange({ source, target, project: await projectPeople(id, sharing, invoke).readPeople() }),
    ),
  );
  const unique = (names: string[]) => [...new Set(names)];
  return { gain: unique(changes.flatMap(({ gain }) => gain)), lose: unique(changes.flatMap(({ lose }) => lose)) };
}

/**
 * People who were invited to the project itself keep their access. Those with an unanswered invitation to the folder get
 * access as soon as they accept.
 */
export function planAccessChange({
  source,
  target,
  project,
}: Record<'source' | 'target' | 'project', readonly Member[]>): AccessChange {
  const folderInvites = new Set(source.map(({ inviteId }) => inviteId));
  const isAmong = (people: readonly Member[], { userId, standing }: Member) =>
    people.some((other) => other.userId === userId && (other.standing === 'member' || standing === 'invited'));
  const gain = target.filter((person) => !isAmong(project, person));
  const lose = project.filter((person) => {
    const isThroughFolder = person.standing === 'member' && folderInvites.has(person.inviteId);
    return isThroughFolder && !isAmong(target, person);
  });
  return { gain: gain.map(({ name }) => name), lose: lose.map(({ name }) => name) };
}

/** Returns null if nobody's access changes. */
export function describeAccessChange({ gain, lose }: AccessChange): string | null {
  const sentences = [
    gain.length > 0 && i18n.t('common:boardList.moveAdds', { names: gain.join(', ') }),
    lose.length > 0 && i18n.t('common:boardList.moveRemoves', { names: lose.join(', ') }),
  ];
  return sentences.filter(Boolean).join(' ') || null;
}
