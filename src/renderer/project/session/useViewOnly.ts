import { useStore } from 'zustand';
import { createStore } from 'zustand/vanilla';
import type { BoardPeople } from '../../board/people/people.ts';
import type { BoardSession } from './boardSession.ts';

const NOBODY: BoardPeople['here'] = createStore(() => ({ participants: [], status: '' }));

/**
 * Returns why the user can only view the board, or null. The rights on a shared board can change while it is open, which
 * `session.viewOnly` doesn't tell.
 */
export function useViewOnly(session: BoardSession | null): BoardSession['viewOnly'] {
  const isReader = useStore(session?.people?.here ?? NOBODY, ({ scope }) => scope === 'readonly');
  return session?.viewOnly ?? (isReader ? 'shared' : null);
}
