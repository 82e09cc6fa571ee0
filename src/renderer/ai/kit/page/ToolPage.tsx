/**
 * The page of a tool: settings on the left, the picture in the middle, and the history of the tool on the right. Each
 * tool only provides its settings and the action of its button.
 */
import { useMediaQuery } from '@mantine/hooks';
import { ChevronDown, PanelRight } from 'lucide-react';
import { memo, type ReactNode, useCallback, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { HistoryEntry } from '../../../../shared/history/historyEntry.ts';
import { textOf } from '../../../locales/index.ts';
import type { BoardSession } from '../../../project/session/boardSession.ts';
import { ActionMenu, Button, IconButton, Progress, SettingsForm } from '../../../ui/index.ts';
import { HistoryList } from '../../history/HistoryPanel.tsx';
import { TeamHistoryList } from '../../history/TeamHistoryList.tsx';
import { teamScopeOf } from '../../run/teamScope.ts';
import { type AiTool, allAiTools } from '../../tools/registry.ts';
import { DestinationChoice } from './DestinationChoice.tsx';
import { destinationProblemOf } from './destinationProblem.ts';
import { switchTool } from './openTool.ts';
import type { ToolResult } from './shownResult.ts';
import styles from './ToolPage.module.css';
import { ToolStage } from './ToolStage.tsx';
import { changeToolState } from './toolState.ts';
import type { ToolSession } from './useTool.ts';

export interface ToolPageProps {
  session: ToolSession;
  /** The form fields in the left column. */
  settings: ReactNode;
  action: {
    label: string;
    isPossible: boolean;
    run: () => void;
    /** What the user still has to do, if the page doesn't say it elsewhere. */
    hint?: string | undefined;
  };
  /** Replaces the source picture, for example with a mask editor. */
  stage?: ReactNode;
  /** Shown before the first result of a tool that has no source. */
  empty?: ReactNode;
  /** Replaces the comparison, for results that are not pictures. */
  result?: (result: ToolResult) => ReactNode;
  /** True for tools that need the whole width. The user can still open the history. */
  startsWithoutHistory?: boolean;
}

/** In narrower windows, the history covers the picture instead of taking space from it. */
const WIDE = '(min-width: 1200px)';

export function ToolPage({ session, settings, action, startsWithoutHistory = false, ...stage }: ToolPageProps) {
  const { t } = useTranslation(['aiTools', 'tools', 'textToImage', 'activity', 'common', 'canvas']);
  const { isHistoryShown, showHistory, onPicked } = useHistoryColumn(startsWithoutHistory);
  const { tool, isStarting } = session;
  const isBlocked = destinationProblemOf(session)?.isBlocking === true;
  const isReady = action.isPossible && session.board.status !== 'opening' && !isBlocked;
  return (
    <div className={styles.page} data-history={isHistoryShown || undefined}>
      <section className={styles.settings} aria-label={textOf(tool.label)}>
        <SettingsForm>
          <ToolSwitch session={session} />
          <div className={styles.fields}>{settings}</div>
          <footer className={styles.footer}>
            <DestinationChoice session={session} />
            {isStarting && <Progress label={t('activity:job.preparingServerInputsMessage')} percent={null} />}
            <Button
              variant="primary"
              icon={tool.icon}
              fullWidth
              busy={isStarting}
              disabled={!isReady}
              onClick={action.run}
            >
              {action.label}
            </Button>
            {action.hint && (
              <p className={styles.hint} role="status">
                {action.hint}
              </p>
            )}
          </footer>
        </SettingsForm>
      </section>
      <section className={styles.stage}>
        {!isHistoryShown && (
          <span className={styles.historyButton}>
            <IconButton icon={PanelRight} label={t('history.show')} onClick={() => showHistory(true)} />
          </span>
        )}
        <ToolStage {...stage} session={session} onAgain={isBlocked ? undefined : action.run} />
      </section>
      {isHistoryShown && (
        <aside className={styles.history} aria-label={t('history.title')}>
          <header>
            <h2>{t('history.title')}</h2>
            <IconButton icon={PanelRight} size="sm" label={t('history.hide')} onClick={() => showHistory(false)} />
          </header>
          <ToolHistory
            tool={tool}
            board={session.board.session}
            selectedId={session.shown?.kind === 'entry' ? session.shown.entry.id : null}
            onPicked={onPicked}
          />
        </aside>
      )}
    </div>
  );
}

/** In narrow windows, the history is closed at first. */
function useHistoryColumn(startsWithoutHistory: boolean) {
  const isWide = useMediaQuery(WIDE, true, { getInitialValueInEffect: false });
  const [choice, setChoice] = useState<{ isWide: boolean; isShown: boolean } | null>(null);
  const showHistory = useCallback((isShown: boolean) => setChoice({ isWide, isShown }), [isWide]);
  return {
    isHistoryShown: choice?.isWide === isWide ? choice.isShown : isWide && !startsWithoutHistory,
    showHistory,
    // In narrow windows, the history would cover the selected result, so it is closed.
    onPicked: useCallback(() => isWide || showHistory(false), [isWide, showHistory]),
  };
}

/** The title of the page, with a menu of the other tools. */
function ToolSwitch({ session }: { session: ToolSession }) {
  const { t } = useTranslation('aiTools');
  const current = session.tool;
  const entries = allAiTools().flatMap(({ id, label, icon, page }) =>
    page ? [{ label: textOf(label), icon, checked: id === current.id, run: () => switchTool(id, session) }] : [],
  );
  const Icon = current.icon;
  return (
    <h1 className={styles.title}>
      <ActionMenu align="start" groups={() => [{ heading: t('allTools'), entries }]}>
        <button type="button" title={t('allTools')}>
          <Icon size={18} strokeWidth={1.6} aria-hidden />
          {textOf(current.label)}
          <ChevronDown size={14} strokeWidth={1.6} aria-hidden />
        </button>
      </ActionMenu>
    </h1>
  );
}

interface ToolHistoryProps {
  tool: AiTool;
  board: BoardSession | null;
  selectedId: string | null;
  onPicked: () => void;
}

/**
 * Memoized, because a slider renders the page many times per second, and rendering the list each time would make it
 * lag.
 */
const ToolHistory = memo(function ToolHistory({ tool, board, selectedId, onPicked }: ToolHistoryProps) {
  const { t } = useTranslation(['aiTools', 'textToImage']);
  const choice = {
    tool: tool.id,
    selectedId,
    pickLabel: t('result.show'),
    // Only shows the result. The settings on the page may be unsaved work.
    onPick: (entry: HistoryEntry) => {
      changeToolState(tool.id, { shown: { kind: 'entry', entry } });
      onPicked();
    },
  };
  const team = board && teamScopeOf(board.boardId);
  // Results for a team board are in the history of the team.
  return team ? (
    <TeamHistoryList key={team.organizationId} {...choice} canvas={board} organizationId={team.organizationId} />
  ) : (
    <HistoryList {...choice} />
  );
});
