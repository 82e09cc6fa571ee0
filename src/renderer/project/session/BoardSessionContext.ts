import { createContext, useContext } from 'react';
import type { BoardSession } from './boardSession.ts';

/** The board page provides it, for features that need more of the open board than its canvas. */
export const BoardSessionContext = createContext<BoardSession | null>(null);

export function useBoardSession(): BoardSession {
  const session = useContext(BoardSessionContext);
  if (!session) throw new Error('This component needs an open board around it');
  return session;
}
