/*
 * Shows a picture in a stage where the user paints a mask, and sends that mask as an erase
 * request. A single key, made of the node and the asset, connects the mask with the state of the
 * request, so a view that is closed and reopened finds the running request again. On a click, the
 * settings are prepared first, then the layer if one is wanted; after that the view closes and the
 * run starts. The result goes either into a new layer or beside the picture.
 */
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { messageOf } from '../../../shared/errors/codedError.ts';
import { finishOnBoard } from '../../board/assets/finishOnBoard.ts';
import { useCanvas, useCanvasState } from '../../board/canvas/CanvasContext.ts';
import { pictureOf } from '../../board/nodes/picture/pictureOf.ts';
import { StageFrame } from '../../board/stage/StageFrame.tsx';
import { addToast, Button, Checkbox, Message } from '../../ui/index.ts';
import { MaskEditor } from '../kit/mask/MaskEditor.tsx';
import { maskFile } from '../kit/mask/maskShapes.ts';
import { useMask } from '../kit/mask/useMask.ts';
import { useIsStarting, whileStarting } from '../kit/page/toolState.ts';
import { canHaveLayers, prepareLayer } from '../layers/newLayer.ts';
import { failureText } from '../run/failures.ts';
import { startRun } from '../run/runs.ts';
import { magicEraseWorkingSize } from '../tools/erase.ts';
import { prepareErase } from '../tools/prepareErase.ts';
import { measureStoredPicture } from './pictureFacts.ts';
import { placeBeside } from './places.ts';
import { closeEraseStage, closeStage } from './stage.ts';
import { useStagePicture } from './useStagePicture.ts';

/** Lets the user paint over objects to erase them, without leaving the board. */
export function EraseStage({ nodeId, assetId }: { nodeId: string; assetId: string }) {
  const { t } = useTranslation(['tools', 'layers']);
  const canvas = useCanvas();
  const picture = useStagePicture(assetId);
  // Contains the asset as well as the node, so a mask isn't reused once the node shows a different
  // picture.
  const maskKey = `erase ${nodeId} ${assetId}`;
  const mask = useMask(maskKey);
  // Undefined as soon as the node is gone from the scene, for example because somebody else
  // deleted it.
  const node = useCanvasState(({ scene }) => scene.byId.get(nodeId)?.node);
  // Somebody else may rotate the picture while the user paints.
  const [turns] = useState(() => node && pictureOf(node).turns);
  const canLayer = node !== undefined && canHaveLayers(canvas, node);
  const isSending = useIsStarting(maskKey);
  // Null until the user touches the checkbox. Only then does the choice override the suggestion
  // below.
  const [choice, setLayer] = useState<boolean | null>(null);
  // The AI returns a smaller picture. As a layer, it only covers the erased part of the large one.
  const size = picture instanceof HTMLImageElement && { width: picture.naturalWidth, height: picture.naturalHeight };
  // With no choice yet, a picture that had to be scaled down suggests a layer. An explicit false
  // beats that suggestion, because ?? replaces only null. A node that can't have layers gives
  // false in any case.
  const isLayer = canLayer && (choice ?? (size && magicEraseWorkingSize(size)?.wasDownscaled === true));

  async function erase(image: HTMLImageElement): Promise<void> {
    // A failure before closeEraseStage leaves the view open, so the user can try again. A later
    // one only shows the message.
    try {
      const settings = await prepareErase({
        picture: image,
        original: await measureStoredPicture(canvas.assets, assetId),
        assetId,
        mask: mask.shapes,
        boardId: canvas.board.boardId,
      });
      // Read from the store again, because the node may have been moved or deleted during the
      // wait. The node from the last render would be out of date.
      const item = canvas.state.getState().scene.byId.get(nodeId);
      const size = { width: image.naturalWidth, height: image.naturalHeight };
      const layer =
        isLayer && item
          ? await prepareLayer(canvas, item.node, {
              promptSummary: t('ai.erase'),
              intentMask: await maskFile(mask.shapes, size),
              madeFrom: assetId,
              madeFromTurns: turns,
            })
          : null;
      // Names the node and the asset, because the user may have opened another picture in the
      // meantime. That view must stay open.
      closeEraseStage(canvas, nodeId, assetId);
      // The picture was deleted while the request was being prepared, so there is nothing to put a
      // result beside and no run starts.
      if (!item) return;
      const place = layer ?? { source: { nodeId, assetId }, destination: placeBeside(canvas, item) };
      await startRun({ tool: 'erase', settings, assets: canvas.assets, ...place });
    } catch (error) {
      addToast({ type: 'error', message: failureText(messageOf(error)) });
    }
  }

  // No value yet means that the picture is still loading, which shows an empty frame. After this
  // check, picture is a real image, as erase requires.
  if (!picture || picture === 'missing') {
    return (
      <StageFrame onClose={() => closeStage(canvas)} title={t('ai.erase')}>
        {picture && <Message title={t('ai.sourceMissing')} />}
      </StageFrame>
    );
  }
  return (
    <StageFrame
      onClose={() => closeStage(canvas)}
      title={t('ai.eraseHint')}
      tools={
        <>
          {canLayer && (
            <Checkbox
              label={t('layers:keepAsLayer')}
              checked={isLayer}
              onChange={(event) => setLayer(event.currentTarget.checked)}
            />
          )}
          <Button
            variant="primary"
            busy={isSending}
            disabled={mask.isEmpty}
            onClick={() => void whileStarting(maskKey, () => finishOnBoard(canvas, () => erase(picture)))}
          >
            {t('ai.eraseNow')}
          </Button>
        </>
      }
    >
      <MaskEditor picture={picture} label={t('ai.eraseHint')} mask={mask} />
    </StageFrame>
  );
}
