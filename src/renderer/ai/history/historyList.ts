/** The account's generations, a page at a time, newest first. */
import { useCallback, useEffect, useRef, useState } from 'react';
import type { HistoryFilters, HistoryPageAnswer } from '../../../shared/channels/history.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import type { HistoryEntry } from '../../../shared/history/historyEntry.ts';
import { captureAccountScope, invokeMain, isAccountScopeCurrent, useMainEvent } from '../../bridge/index.ts';
import { textOf } from '../../locales/index.ts';
import { aiToolOf, allAiTools, toolOfEntry } from '../tools/registry.ts';

const PAGE_SIZE = 20;

/** The id of a tool. */
export type HistoryTool = string | 'all';

export function nameOfEntry(entry: HistoryEntry): string {
  const tool = toolOfEntry(entry);
  return tool ? textOf(tool.label) : (entry.displayLabel ?? entry.type);
}

function typesOf(tool: HistoryTool): readonly string[] {
  const tools = tool === 'all' ? allAiTools() : [aiToolOf(tool)];
  return [...new Set(tools.flatMap((each) => each?.historyTypes ?? []))];
}

export function buildHistoryCardQuery({ page, pageSize, payload, ...filters }: HistoryFilters): HistoryFilters {
  const whole = (value: unknown, least: number) =>
    typeof value === 'number' && Number.isFinite(value) && Math.floor(value) >= least ? Math.floor(value) : null;
  return {
    ...filters,
    page: whole(page, 0) ?? 0,
    pageSize: whole(pageSize, 1) ?? PAGE_SIZE,
    payload: payload ?? 'card',
    returnMeta: true,
    purpose: 'sidebar',
  };
}

export interface HistoryListState {
  status: 'loading' | 'failed' | 'ready';
  entries: readonly HistoryEntry[];
  hasMore: boolean;
}

const NOTHING: HistoryListState = { status: 'loading', entries: [], hasMore: false };

export function useHistoryList(tool: HistoryTool) {
  const [state, setState] = useState(NOTHING);
  /** An answer to an older question is dropped. */
  const question = useRef(0);

  const read = useCallback(
    async (page: number): Promise<void> => {
      question.current += 1;
      const asked = question.current;
      const scope = captureAccountScope();
      const types = typesOf(tool);
      let next: (before: HistoryListState) => HistoryListState;
      try {
        const answer = (await invokeMain('history:query', buildHistoryCardQuery({ page, types }))) as HistoryPageAnswer;
        // Without the server's answer, an empty list does not mean that nothing was generated.
        if (page === 0 && !answer.entries.length && answer.source !== 'remote') throw codedError(answer.source);
        next = (before) => {
          const [first, second] = page === 0 ? [answer.entries, before.entries] : [before.entries, answer.entries];
          const known = new Set(first.map(({ id }) => id));
          const entries = [...first, ...second.filter(({ id }) => !known.has(id))];
          // What is new comes on top of all that was read already.
          const isLast = page > 0 || entries.length === answer.entries.length;
          return { status: 'ready', entries, hasMore: isLast ? answer.hasMore : before.hasMore };
        };
      } catch (error) {
        console.warn('[History] the list could not be read:', error);
        next = (before) => (before.entries.length ? before : { ...NOTHING, status: 'failed' });
      }
      if (asked === question.current && isAccountScopeCurrent(scope)) setState(next);
    },
    [tool],
  );

  const reload = useCallback(() => {
    setState(NOTHING);
    void read(0);
  }, [read]);
  useEffect(reload, [reload]);
  useMainEvent('job:completed', () => void read(0));
  useEffect(() => {
    const update = () => void read(0);
    addEventListener('online', update);
    return () => removeEventListener('online', update);
  }, [read]);

  return {
    ...state,
    reload,
    /** After a removal the next page begins with entries that are shown already. */
    more: () => void read(Math.floor(state.entries.length / PAGE_SIZE)),
    /** Gone at once; it comes back when the server keeps it after all. */
    async remove({ id }: HistoryEntry): Promise<boolean> {
      setState((before) => ({ ...before, entries: before.entries.filter((entry) => entry.id !== id) }));
      const answer = await invokeMain('history:delete', { nodeId: id }).catch(() => null);
      if (!answer?.success) void read(0);
      return answer?.success === true;
    },
  };
}
