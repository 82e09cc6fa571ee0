/** Shows one picture of the board in the whole window, with buttons for the previous and the next one. */
import { ChevronLeft, ChevronRight } from 'lucide-react';
import { type KeyboardEvent, useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { formatImageEngineLabel } from '../../../shared/ai/generationOptionLabelPolicy.ts';
import type { BoardNode } from '../../../shared/board/model.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import { useCanvas, useCanvasState } from '../../board/canvas/CanvasContext.ts';
import { nodeDisplayTitle } from '../../board/nodes/nodeDisplayTitle.ts';
import { pictureOf } from '../../board/nodes/picture/pictureOf.ts';
import { StageFrame } from '../../board/stage/StageFrame.tsx';
import { textOf } from '../../locales/index.ts';
import { Button, IconButton, Message, Skeleton } from '../../ui/index.ts';
import { openToolWith } from '../kit/page/openToolWith.ts';
import { PictureViewer } from '../kit/viewer/PictureViewer.tsx';
import { usePicture } from '../kit/viewer/usePicture.ts';
import { isStoredModel } from '../models/openModel.ts';
import { canGenerateOn } from '../run/teamScope.ts';
import { aiToolOf } from '../tools/registry.ts';
import { isImageToolSourceNode } from './generateDock.ts';
import { imageEditRequestSummary } from './imageEditRequestSummary.ts';
import { shownAssetId } from './shownPicture.ts';
import { closeStage, openStage } from './stage.ts';
import styles from './ViewerStage.module.css';

/** The tools that users most often need after a close look. */
const TOOLS = ['detailEdit', 'retouch', 'perspective'];

export function ViewerStage({ nodeId }: { nodeId: string }) {
  const { t } = useTranslation(['aiTools', 'tools']);
  const canvas = useCanvas();
  const { items } = useCanvasState(({ scene }) => scene);
  const pictures = items.map(({ node }) => node).filter((each) => isImageToolSourceNode(each) && !isStoredModel(each));
  const index = pictures.findIndex(({ id }) => id === nodeId);
  const node = pictures[index] ?? null;
  const assetId = useShownAsset(node);
  const picture = usePicture(canvas.assets, assetId);
  const canEdit = canGenerateOn(canvas.board.boardId);

  const step = (by: number) => {
    const next = pictures[(index + by + pictures.length) % pictures.length];
    if (next) openStage(canvas, { kind: 'viewer', nodeId: next.id });
  };
  const press = ({ key }: KeyboardEvent) => {
    if (key === 'ArrowLeft') step(-1);
    else if (key === 'ArrowRight') step(1);
  };
  const open = (tool: string) => {
    closeStage(canvas);
    void openToolWith(canvas, node, tool);
  };

  const made = node && formatImageEngineLabel(imageEditRequestSummary(node.data));
  return (
    <StageFrame
      onClose={() => closeStage(canvas)}
      onKey={press}
      title={node ? nodeDisplayTitle(node) : t('viewer.title')}
      tools={
        <>
          {pictures.length > 1 && (
            <span className={styles.steps}>
              <IconButton icon={ChevronLeft} size="sm" label={t('viewer.previous')} onClick={() => step(-1)} />
              {index + 1} / {pictures.length}
              <IconButton icon={ChevronRight} size="sm" label={t('viewer.next')} onClick={() => step(1)} />
            </span>
          )}
          {made && <span className={styles.made}>{made}</span>}
          {canEdit &&
            TOOLS.flatMap((id) => aiToolOf(id) ?? []).map(({ id, label, icon }) => (
              <Button key={id} icon={icon} size="sm" onClick={() => open(id)}>
                {textOf(label)}
              </Button>
            ))}
        </>
      }
    >
      <div className={styles.picture} data-ai-panel="image-viewer">
        {picture === 'missing' && <Message title={t('tools:ai.sourceMissing')} />}
        {!picture && <Skeleton width="100%" height="100%" />}
        {picture instanceof HTMLImageElement && (
          <PictureViewer
            key={assetId}
            size={{ width: picture.naturalWidth, height: picture.naturalHeight }}
            label={node ? nodeDisplayTitle(node) : ''}
          >
            <img src={picture.src} alt="" draggable={false} />
          </PictureViewer>
        )}
      </div>
    </StageFrame>
  );
}

/** Returns the picture as the board shows it, including its rotation. */
function useShownAsset(node: BoardNode | null): string | null {
  const canvas = useCanvas();
  const [shown, setShown] = useState<{ key: string; assetId: string } | null>(null);
  const { assetId, turns } = node ? pictureOf(node) : { assetId: null, turns: 0 };
  const key = `${assetId} ${turns}`;
  // biome-ignore lint/correctness/useExhaustiveDependencies: `key` changes whenever the node shows another picture
  useEffect(() => {
    let isCurrent = true;
    if (!node || !turns) return;
    shownAssetId(canvas, node).then(
      (found) => isCurrent && setShown({ key, assetId: found }),
      (error) => console.warn('[ai] a rotated picture could not be prepared:', messageOf(error)),
    );
    return () => {
      isCurrent = false;
    };
  }, [canvas, key]);
  if (!turns) return assetId;
  return shown?.key === key ? shown.assetId : null;
}
