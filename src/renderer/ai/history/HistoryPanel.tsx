/*
 * Shows the history beside a board and puts a picked result on that board. HistoryPanel decides
 * between the list of a team and the user's own list, and gives both the same choice object with
 * the pick action and its label. HistoryList can also be used without the panel: it loads the
 * entries, offers a tool filter unless the tool is fixed, and passes everything to HistoryGrid.
 * Removal belongs to HistoryList, while picking is left to its caller.
 */
import { Maximize2 } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { messageOf } from '../../../shared/errors/codedError.ts';
import type { HistoryEntry } from '../../../shared/history/historyEntry.ts';
import type { BoardCanvasCore } from '../../board/canvas/canvas.ts';
import { showPanel, useIsPanelOpen } from '../../board/screen/sidePanel.ts';
import { textOf } from '../../locales/index.ts';
import { commonFailureTextOr } from '../../platform/errors/commonFailures.ts';
import { openPage } from '../../platform/pages/navigation.ts';
import { addToast, IconButton, Select, SidePanel } from '../../ui/index.ts';
import { workArea } from '../../ui/workArea.ts';
import { generateDock, openDockWith } from '../board/generateDock.ts';
import { useSelectionInView } from '../board/useSelectionInView.ts';
import { assetsOfBoard } from '../kit/source/sourceAssets.ts';
import { teamScopeOf } from '../run/teamScope.ts';
import { allAiTools } from '../tools/registry.ts';
import { confirmRemoval } from './confirmRemoval.ts';
import { HistoryGrid } from './HistoryGrid.tsx';
import styles from './HistoryPanel.module.css';
import { putOnBoard } from './historyEntries.ts';
import { type HistoryTool, useHistoryList } from './historyList.ts';
import { useLegacyHistoryLabelMigration } from './legacyLabels.ts';
import { TeamHistoryList } from './TeamHistoryList.tsx';

/** Shows the history in a panel beside a board, from which results can be reused. */
export function HistoryPanel({ canvas }: { canvas: BoardCanvasCore }) {
  const { t } = useTranslation(['textToImage', 'tools', 'aiTools']);
  const isOpen = useIsPanelOpen('history');
  useSelectionInView(canvas, isOpen);
  // Without a team scope, the panel shows the user's own results and the button to the full page.
  // The organization's id is the key of the team list, so another team starts with fresh state.
  const team = teamScopeOf(canvas.board.boardId);
  /** Videos and 3D models take some seconds. Otherwise, each further click would add another copy. */
  const [placingIds] = useState(() => new Set<string>());
  const choice = {
    async onPick(entry: HistoryEntry) {
      if (placingIds.has(entry.id)) return;
      // Must be added before the first await, or a quick second click would still pass the check
      // above.
      placingIds.add(entry.id);
      try {
        // A false result means that nothing was placed and gives a warning. A thrown error goes to
        // the catch and shows a more specific text if there is a common one.
        if (!(await putOnBoard(canvas, entry))) addToast({ type: 'warning', message: t('tools:ai.sourceMissing') });
        // The added item is selected now, so the next arrow key or Space is for the board, and not for the clicked entry.
        else if (document.activeElement?.matches('[data-entry]')) workArea.current?.focus({ preventScroll: true });
      } catch (error) {
        console.warn('[history] a result could not be put on the board:', messageOf(error));
        addToast({ type: 'error', message: commonFailureTextOr(error, t('tools:ai.sourceMissing')) });
      } finally {
        // Runs after success and failure, so the same entry can be placed again or retried.
        placingIds.delete(entry.id);
      }
    },
    pickLabel: t('putOnBoard'),
    // Reads the settings at the time of the click, so the panel doesn't have to follow the dock's
    // state.
    onEmpty: () => openDockWith(generateDock.getState().settings),
  };
  return (
    <SidePanel
      open={isOpen}
      onClose={() => showPanel(null)}
      title={t(team ? 'teamHistory' : 'history')}
      tools={
        !team && (
          <IconButton icon={Maximize2} size="sm" label={t('aiTools:openPage')} onClick={() => openPage('history')} />
        )
      }
    >
      {team ? (
        <TeamHistoryList key={team.organizationId} {...choice} canvas={canvas} organizationId={team.organizationId} />
      ) : (
        <HistoryList {...choice} />
      )}
    </SidePanel>
  );
}

interface HistoryListProps {
  /** Lists only the results of this tool. */
  tool?: string;
  pickLabel: string;
  onPick: (entry: HistoryEntry) => void | Promise<void>;
  onEmpty?: () => void;
  /**
   * Marks the tile of this entry. With null, no tile is marked.
   */
  selectedId?: string | null;
}

export function HistoryList({ tool: fixedTool, pickLabel, onPick, onEmpty, selectedId = null }: HistoryListProps) {
  const { t } = useTranslation(['textToImage', 'tools', 'common', 'canvas']);
  const [chosenTool, setTool] = useState<HistoryTool>('all');
  // A fixed tool always wins, and the filter is hidden then. The chosen tool only counts without
  // one.
  const tool = fixedTool ?? chosenTool;
  const list = useHistoryList({ tool });
  useLegacyHistoryLabelMigration();
  const toolNames = allAiTools().map(({ id, label }) => ({ value: id, label: textOf(label) }));

  async function remove(entry: HistoryEntry): Promise<void> {
    // Cancelling ends here, before the list is touched. The confirmation takes the number of
    // entries, which is always one in this list.
    if (!(await confirmRemoval(1))) return;
    if (!(await list.remove([entry]))) addToast({ type: 'error', message: t('notRemoved') });
  }

  return (
    <div className={styles.history}>
      {!fixedTool && (
        <Select
          size="sm"
          aria-label={t('filter')}
          allowDeselect={false}
          data={[{ value: 'all', label: t('allTools') }, ...toolNames]}
          value={tool}
          onChange={(value) => value && setTool(value)}
        />
      )}
      <HistoryGrid
        list={list}
        // The start frame of a video can be a picture that another user added to a shared board.
        assetsOf={({ boardId }) => assetsOfBoard(boardId)}
        isOfOneTool={fixedTool !== undefined}
        pickLabel={pickLabel}
        onPick={onPick}
        onRemove={remove}
        onEmpty={onEmpty}
        selectedId={selectedId}
      />
    </div>
  );
}
