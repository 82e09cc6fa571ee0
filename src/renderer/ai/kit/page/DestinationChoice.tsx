/*
 * Shows where the result of a tool goes and passes a new choice to `change` of the session. A tool
 * that needs a board gets only a request to create a project while there is none. Otherwise the
 * user picks from a list, with either a problem or the name of the board below it.
 */
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import type { ProjectId } from '../../../../shared/ids.ts';
import { memberOf } from '../../../../shared/records/memberOf.ts';
import { canvasLists } from '../../../project/state/canvasLists.ts';
import { Select } from '../../../ui/index.ts';
import { destinationProblemOf } from './destinationProblem.ts';
import { NewProjectButton, useHasNoProject } from './NewProjectButton.tsx';
import styles from './ToolPage.module.css';
import type { ToolSession } from './useTool.ts';

/**
 * Stands for a `boardId` of null in the list, and `onChange` turns it back into null.
 */
const HISTORY_ONLY = 'history';

/** Returns the name of the board for the result if its project has several ones. */
function useBoardName({ board: { session } }: ToolSession): string | null {
  const canvases = useStore(canvasLists, (lists) => memberOf(lists, session?.boardId ?? '')) ?? [];
  // With a single board the name would add nothing, so the result is null and the hint stays
  // hidden. An id that isn't in the list also gives null.
  return canvases.length > 1 ? (canvases.find(({ id }) => id === session?.canvasId)?.name ?? null) : null;
}

/** Lets the user choose a board for the result, or only the history. */
export function DestinationChoice({ session }: { session: ToolSession }) {
  const { t } = useTranslation('aiTools');
  const { boards, boardId, change } = session;
  const { needsBoard = false } = session.tool;
  const hasNoProject = useHasNoProject(boards);
  const boardName = useBoardName(session);
  const select = (boardId: ProjectId | null) => change({ boardId });
  // This early return has to stay below the hooks, since React needs the same hooks in each
  // render. A project created here is selected at once through `select`.
  if (needsBoard && hasNoProject) {
    return (
      <div className={styles.projectNeeded} role="status">
        <p>{t('destination.needed')}</p>
        <NewProjectButton onCreated={select} />
      </div>
    );
  }
  const problem = destinationProblemOf(session);
  return (
    <div>
      <Select
        label={t('destination.label')}
        allowDeselect={false}
        searchable={boards.length > 8}
        data={needsBoard ? boards : [...boards, { value: HISTORY_ONLY, label: t('destination.historyOnly') }]}
        value={boardId ?? (needsBoard ? null : HISTORY_ONLY)}
        onChange={(value) => select(value === HISTORY_ONLY ? null : value)}
      />
      {boardName && !problem && <p className={styles.hint}>{t('destination.board', { name: boardName })}</p>}
      {problem && (
        <p className={styles.warning} role="status">
          {t(`destination.${problem.text}`)}
        </p>
      )}
      {/* The user may only have boards of others. */}
      {problem?.text === 'readOnly' && needsBoard && <NewProjectButton onCreated={select} />}
    </div>
  );
}
