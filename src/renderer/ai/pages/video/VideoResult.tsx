import { CircleAlert, Download, Frame, X } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { Button, IconButton, Message } from '../../../ui/index.ts';
import { showOnBoard } from '../../board/showOnBoard.ts';
import type { ToolResult } from '../../kit/page/shownResult.ts';
import stage from '../../kit/page/ToolStage.module.css';
import type { ToolSession } from '../../kit/page/useTool.ts';
import { assetsOfBoard } from '../../kit/source/sourceAssets.ts';
import { saveVideo } from '../../videos/saveVideo.ts';
import { VideoPlayer } from '../../videos/VideoPlayer.tsx';

export function VideoResult({ session, assetId, boardId, source }: ToolResult & { session: ToolSession }) {
  const { t } = useTranslation(['video', 'aiTools', 'tools']);
  const name = source?.name || t('tools:ai.video');
  if (!assetId) return <Message icon={CircleAlert} title={t('aiTools:result.gone')} />;
  return (
    <div className={stage.source}>
      <VideoPlayer key={assetId} assets={assetsOfBoard(boardId)} assetId={assetId} name={name} />
      <div className={stage.corner}>
        {boardId && (
          <Button icon={Frame} size="sm" variant="quiet" onClick={() => showOnBoard(boardId, assetId)}>
            {t('aiTools:result.showOnBoard')}
          </Button>
        )}
        <IconButton
          icon={Download}
          size="sm"
          label={t('save')}
          onClick={() => void saveVideo({ assetId, boardId, name })}
        />
        <IconButton
          icon={X}
          size="sm"
          label={t('aiTools:result.back')}
          onClick={() => session.change({ shown: null })}
        />
      </div>
    </div>
  );
}
