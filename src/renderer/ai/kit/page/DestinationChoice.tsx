import { useTranslation } from 'react-i18next';
import { Select } from '../../../ui/index.ts';
import styles from './ToolPage.module.css';
import type { ToolSession } from './useTool.ts';

const HISTORY_ONLY = 'history';

/** Lets the user choose a board for the result, or only the history. */
export function DestinationChoice({ session }: { session: ToolSession }) {
  const { t } = useTranslation('aiTools');
  const { tool, boards, boardId, board, change } = session;
  const warning = board.session?.viewOnly ? t('destination.readOnly') : null;
  return (
    <div>
      <Select
        label={t('destination.label')}
        allowDeselect={false}
        searchable={boards.length > 8}
        data={tool.needsBoard ? boards : [...boards, { value: HISTORY_ONLY, label: t('destination.historyOnly') }]}
        value={boardId ?? (tool.needsBoard ? null : HISTORY_ONLY)}
        onChange={(value) => change({ boardId: value === HISTORY_ONLY ? null : value })}
      />
      {(warning || board.status === 'failed') && (
        <p className={styles.warning} role="status">
          {warning ?? t('destination.failed')}
        </p>
      )}
    </div>
  );
}
