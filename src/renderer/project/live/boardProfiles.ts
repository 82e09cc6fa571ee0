/** What the people on a shared board are called. */
import { createStore, type StoreApi } from 'zustand/vanilla';
import type { PersonProfile } from '../../board/people/people.ts';
import type { InvokeMain } from '../../bridge/index.ts';

export type BoardProfiles = StoreApi<ReadonlyMap<string, PersonProfile>>;

export function createBoardProfiles(
  { userId: expectedUserId, boardId }: { userId: string; boardId: string },
  invoke: InvokeMain,
) {
  const profiles: BoardProfiles = createStore(() => new Map());
  /** Who was asked for already, with or without an answer. */
  const asked = new Set<string>();

  return {
    profiles,
    /** Asks once for all when somebody comes who is not known yet. */
    async learn(userIds: readonly string[]): Promise<void> {
      const unknown = userIds.filter((userId) => !asked.has(userId));
      if (!unknown.length) return;
      for (const userId of unknown) asked.add(userId);
      const answer = await invoke('board-share:list-profiles', { expectedUserId, boardId }).catch(() => null);
      if (!answer?.success) return;
      const known = answer.profiles.map(
        ({ userId, displayName, email, avatarDataUrl }) =>
          [userId, { name: displayName ?? email ?? '', picture: avatarDataUrl }] as const,
      );
      profiles.setState(new Map([...profiles.getState(), ...known.filter(([, { name }]) => name)]), true);
    },
  };
}
