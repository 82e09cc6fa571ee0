import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { messageOf } from '../../../shared/errors/codedError.ts';
import { useCanvas } from '../../board/canvas/CanvasContext.ts';
import { StageFrame } from '../../board/stage/StageFrame.tsx';
import { addToast, Button, Message } from '../../ui/index.ts';
import { MaskEditor } from '../kit/mask/MaskEditor.tsx';
import { useMask } from '../kit/mask/useMask.ts';
import { failureText } from '../run/failures.ts';
import { startRun } from '../run/runs.ts';
import { prepareErase } from '../tools/prepareErase.ts';
import { placeBeside } from './places.ts';
import { closeStage } from './stage.ts';
import { useStagePicture } from './useStagePicture.ts';

/** Brushing over what has to go, without leaving the board. */
export function EraseStage({ nodeId, assetId }: { nodeId: string; assetId: string }) {
  const { t } = useTranslation('tools');
  const canvas = useCanvas();
  const picture = useStagePicture(assetId);
  const mask = useMask();
  const [isSending, setSending] = useState(false);

  async function erase(image: HTMLImageElement): Promise<void> {
    setSending(true);
    try {
      const settings = await prepareErase({
        picture: image,
        assetId,
        mask: mask.shapes,
        boardId: canvas.board.boardId,
      });
      const item = canvas.state.getState().scene.byId.get(nodeId);
      closeStage();
      if (!item) return;
      const source = { nodeId, assetId };
      const destination = placeBeside(canvas, item);
      await startRun({ tool: 'erase', settings, source, assets: canvas.assets, destination });
    } catch (error) {
      setSending(false);
      addToast({ type: 'error', message: failureText(messageOf(error)) });
    }
  }

  if (!picture || picture === 'missing') {
    return (
      <StageFrame onClose={closeStage} title={t('ai.erase')}>
        {picture && <Message title={t('ai.sourceMissing')} />}
      </StageFrame>
    );
  }
  return (
    <StageFrame
      onClose={closeStage}
      title={t('ai.eraseHint')}
      tools={
        <Button variant="primary" busy={isSending} disabled={mask.isEmpty} onClick={() => void erase(picture)}>
          {t('ai.eraseNow')}
        </Button>
      }
    >
      <MaskEditor picture={picture} label={t('ai.eraseHint')} mask={mask} />
    </StageFrame>
  );
}
