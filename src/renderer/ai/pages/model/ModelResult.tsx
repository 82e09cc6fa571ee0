import { Frame, X } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { Button, IconButton } from '../../../ui/index.ts';
import { showOnBoard } from '../../board/showOnBoard.ts';
import type { ToolResult } from '../../kit/page/shownResult.ts';
import stage from '../../kit/page/ToolStage.module.css';
import type { ToolSession } from '../../kit/page/useTool.ts';
import { ModelView } from '../../models/ModelView.tsx';

export function ModelResult({ session, assetId, boardId, jobId, source }: ToolResult & { session: ToolSession }) {
  const { t } = useTranslation(['aiTools', 'tools']);
  const name = source?.name || t('tools:ai.model');
  return (
    <div className={stage.source}>
      <ModelView model={{ assetId, boardId, jobId, name }} />
      <div className={stage.corner}>
        {boardId && (
          <Button icon={Frame} size="sm" variant="quiet" onClick={() => showOnBoard(boardId, assetId)}>
            {t('result.showOnBoard')}
          </Button>
        )}
        <IconButton icon={X} size="sm" label={t('result.back')} onClick={() => session.change({ shown: null })} />
      </div>
    </div>
  );
}
