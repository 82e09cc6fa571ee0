import { useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import type { HistoryEntry } from '../../../shared/history/historyEntry.ts';
import type { TeamHistoryCursor, TeamHistoryDetailItem, TeamHistoryPage } from '../../../shared/history/teamHistory.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { layersOf } from '../../../shared/layers/layerStack.ts';
import type { BoardCanvasCore } from '../../board/canvas/canvas.ts';
import { captureAccountScope, invokeMain, isAccountScopeCurrent } from '../../bridge/index.ts';
import { projects, teams } from '../../project/index.ts';
import { findBoard } from '../../project/state/projectsState.ts';
import { assetsOfBoard } from '../kit/source/sourceAssets.ts';
import { toolOfEntry } from '../tools/registry.ts';
import { HistoryGrid } from './HistoryGrid.tsx';
import { type HistoryListState, useMoreWhileEmpty } from './historyList.ts';
import { entryOfTeam } from './teamEntries.ts';

interface TeamHistoryListProps {
  canvas: Pick<BoardCanvasCore, 'board'>;
  organizationId: string;
  /** Lists only the results of this tool. */
  tool?: string;
  pickLabel: string;
  onPick: (entry: HistoryEntry) => void | Promise<void>;
  onEmpty?: () => void;
  selectedId?: string | null;
}

/** Shows the results of all team members on the team's boards. */
export function TeamHistoryList({ canvas, organizationId, tool, ...choice }: TeamHistoryListProps) {
  const { t } = useTranslation('team');
  /** There is no event for results of colleagues. They appear on the board as nodes or layers, so those are counted. */
  const resultCount = useStore(canvas.board.store, ({ content }) =>
    content.nodes.reduce(
      (count, node) =>
        count + (node.data.historyId && !node.data.isGhost ? 1 : 0) + (layersOf(node)?.layers.length ?? 0),
      0,
    ),
  );
  const list = useTeamHistory({ organizationId, boardId: canvas.board.boardId, resultCount });
  const entries = tool ? list.entries.filter((entry) => toolOfEntry(entry)?.id === tool) : list.entries;
  useMoreWhileEmpty(list, entries.length);
  const team = useStore(teams.store, ({ membership }) =>
    membership.organizations.find((each) => each.organizationId === organizationId),
  );
  return (
    <HistoryGrid
      {...choice}
      list={{ ...list, entries }}
      isOfOneTool={tool !== undefined}
      authorOf={({ userId }) => {
        const author = team?.members.find((member) => member.userId === userId);
        // Until the team is loaded, all authors would look like former members.
        return author ? (author.displayName ?? author.email ?? '') : team ? t('formerMember') : '';
      }}
      assetsOf={({ boardId }) => assetsOfBoard(boardId)}
    />
  );
}

const NOTHING: HistoryListState = { status: 'loading', entries: [], hasMore: false };

interface TeamHistoryOptions {
  organizationId: string;
  /** The current board. */
  boardId: ProjectId | null;
  /** The list is read again when this changes. */
  resultCount?: number;
}

/**
 * Files of a team can only be read through a board. If the board of an entry was deleted, the returned entry has the id
 * of the current board instead.
 */
export function useTeamHistory({ organizationId, boardId, resultCount = 0 }: TeamHistoryOptions) {
  const [state, setState] = useState(NOTHING);
  const cursor = useRef<TeamHistoryCursor | null>(null);

  const read = useCallback(
    async (from: TeamHistoryCursor | null): Promise<void> => {
      const scope = captureAccountScope();
      try {
        const answer = await invokeMain('history:query', { organizationId, cursor: from });
        if (!isAccountScopeCurrent(scope)) return;
        const page = answer as TeamHistoryPage<TeamHistoryDetailItem>;
        const read = page.items.map(entryOfTeam);
        setState((before) => {
          const [first, second] = from ? [before.entries, read] : [read, before.entries];
          const known = new Set(first.map(({ id }) => id));
          // Colleagues may have created more entries than fit on the page. Those below it are not loaded yet, so the
          // list starts again.
          const hasGap = !from && page.nextCursor !== null && !second.some(({ id }) => known.has(id));
          const entries = hasGap ? read : [...first, ...second.filter(({ id }) => !known.has(id))];
          const isEnd = from !== null || entries.length === read.length;
          if (isEnd) cursor.current = page.nextCursor;
          return { status: 'ready', entries, hasMore: cursor.current !== null };
        });
      } catch (error) {
        console.warn('[History] the list of the team could not be read:', error);
        setState((before) => (before.entries.length ? before : { ...NOTHING, status: 'failed' }));
      }
    },
    [organizationId],
  );

  // biome-ignore lint/correctness/useExhaustiveDependencies: `resultCount` reloads the list, because new results on the board are also in the history
  useEffect(() => void read(null), [read, resultCount]);
  const known = useStore(projects.store, (each) => each.projects);
  const entries = useMemo(
    () => state.entries.map((entry) => (findBoard(known, entry.boardId) ? entry : { ...entry, boardId })),
    [state.entries, known, boardId],
  );
  return {
    ...state,
    entries,
    reload() {
      setState(NOTHING);
      void read(null);
    },
    more: () => read(cursor.current),
  };
}
