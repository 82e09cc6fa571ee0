import { useCallback, useEffect, useRef, useState } from 'react';
import { messageOf } from '../../shared/errors/codedError.ts';
import { useMainEvent } from '../bridge/index.ts';
import type { SharePerson } from '../project/access/people.ts';

export interface PeopleState {
  status: 'loading' | 'failed' | 'ready';
  people: readonly SharePerson[];
  reload: () => Promise<void>;
  retry: () => void;
}

/** Loads the people and updates the list when they change. If a later update fails, the last list stays. */
export function usePeople(read: () => Promise<SharePerson[]>): PeopleState {
  const [state, setState] = useState<Omit<PeopleState, 'reload' | 'retry'>>({ status: 'loading', people: [] });
  const latest = useRef(0);
  const reload = useCallback(async () => {
    latest.current += 1;
    const own = latest.current;
    try {
      const people = await read();
      if (own === latest.current) setState({ status: 'ready', people });
    } catch (error) {
      console.warn('[share] the people could not be read:', messageOf(error));
      if (own === latest.current) setState((held) => (held.status === 'ready' ? held : { ...held, status: 'failed' }));
    }
  }, [read]);
  useEffect(() => {
    void reload();
    return () => {
      latest.current += 1;
    };
  }, [reload]);
  useMainEvent('board-share:invites-changed', () => void reload());
  const retry = useCallback(() => {
    setState({ status: 'loading', people: [] });
    void reload();
  }, [reload]);
  return { ...state, reload, retry };
}
