/** The names and pictures of the people on a shared board. */

import { createStore, type StoreApi } from 'zustand/vanilla';
import type { ProjectId } from '../../../shared/ids.ts';
import { slicesOf } from '../../../shared/records/slices.ts';
import { namesTeamBoard } from '../../../shared/teams/teamValues.ts';
import type { PersonProfile } from '../../board/people/people.ts';
import type { InvokeMain } from '../../bridge/index.ts';

const MOST_READS = 3;
const READ_STEP_MS = 1_000;
const MOST_NAMED = 64;

export type BoardProfiles = StoreApi<ReadonlyMap<string, PersonProfile>>;

export function createBoardProfiles(
  { userId: expectedUserId, boardId }: { userId: string; boardId: ProjectId },
  invoke: InvokeMain,
) {
  const profiles: BoardProfiles = createStore(() => new Map());
  /** Users whose profiles are loaded or being loaded. */
  const asked = new Set<string>();

  return {
    profiles,
    /** Loads the profiles if a user is unknown. Resolves after the first response; missing profiles are loaded later. */
    async learn(userIds: readonly string[]): Promise<void> {
      const unknown = userIds.filter((userId) => !asked.has(userId));
      if (!unknown.length) return;
      for (const userId of unknown) asked.add(userId);
      // Team boards have no list of their people, so the users are named. The server accepts only so many names at once.
      const groups = namesTeamBoard(boardId) ? slicesOf(unknown, MOST_NAMED) : [unknown];
      await Promise.all(groups.map(load));
    },
  };

  /** Resolves after the first response. */
  function load(userIds: readonly string[]): Promise<void> {
    const first = Promise.withResolvers<void>();
    const named = namesTeamBoard(boardId) && { participantUserIds: userIds };
    publishProfilesWithRetry({
      expectedUserIds: userIds,
      async read() {
        const request = { expectedUserId, boardId, ...named };
        const answer = await invoke('board-share:list-profiles', request).catch(() => null);
        if (answer?.success) return { status: 'ready', profiles: answer.profiles };
        first.resolve();
        return { status: 'unavailable' };
      },
      publish(read) {
        const known = read.map(
          ({ userId, displayName, email, avatarDataUrl }) =>
            [userId, { name: displayName ?? email ?? '', picture: avatarDataUrl }] as const,
        );
        profiles.setState(new Map([...profiles.getState(), ...known.filter(([, { name }]) => name)]), true);
        first.resolve();
      },
      onFailed() {
        for (const userId of userIds) asked.delete(userId);
      },
    });
    return first.promise;
  }
}

export interface ProfileReading<Profile> {
  read: () => Promise<{ status: 'ready'; profiles: readonly Profile[] } | { status: 'unavailable' }>;
  publish: (profiles: readonly Profile[]) => void;
  expectedUserIds?: readonly string[];
  /** Called if the last read has failed, too. */
  onFailed?: () => void;
}

/** Retries, because new members can open the board before the server lists them. Returns the function that stops it. */
export function publishProfilesWithRetry<Profile extends { userId: string }>({
  read,
  publish,
  expectedUserIds = [],
  onFailed,
}: ProfileReading<Profile>): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let isStopped = false;

  async function readOnce(count: number): Promise<void> {
    const answer = await read().catch(() => null);
    if (isStopped) return;
    if (answer?.status === 'ready') publish(answer.profiles);
    const known = answer?.status === 'ready' ? answer.profiles.map(({ userId }) => userId) : [];
    const isDone = known.length > 0 && expectedUserIds.every((userId) => known.includes(userId));
    if (count === MOST_READS && answer?.status !== 'ready') onFailed?.();
    if (!isDone && count < MOST_READS) timer = setTimeout(() => void readOnce(count + 1), count * READ_STEP_MS);
  }

  void readOnce(1);
  return () => {
    isStopped = true;
    clearTimeout(timer);
  };
}
