import { Undo2 } from 'lucide-react';
import { type CSSProperties, type PointerEvent, useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { Point } from '../../../shared/board/model.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import { useCanvas } from '../../board/canvas/CanvasContext.ts';
import { StageFrame } from '../../board/stage/StageFrame.tsx';
import { currentExpectedUserId, invokeMain } from '../../bridge/index.ts';
import { addToast, Button, IconButton, Message, Slider } from '../../ui/index.ts';
import { failureText } from '../run/failures.ts';
import { startRun } from '../run/runs.ts';
import { draftMarkerOf } from '../run/teamScope.ts';
import { type EraseSettings, magicEraseWorkingSize } from '../tools/erase.ts';
import { type BrushStroke, drawStrokes, maskOf, resized } from './eraseMask.ts';
import { placeBeside } from './places.ts';
import styles from './Stage.module.css';
import { closeStage } from './stage.ts';
import { useStagePicture } from './useStagePicture.ts';

const SHOWN_SIDE = 1440;
/** Of the picture's longer side, in per mille. */
const BRUSH = { min: 8, max: 160, start: 48 };

/** Brushing over what has to go. */
export function EraseStage({ nodeId, assetId }: { nodeId: string; assetId: string }) {
  const { t } = useTranslation('tools');
  const canvas = useCanvas();
  const picture = useStagePicture(assetId);
  const overlay = useRef<HTMLCanvasElement>(null);
  const [strokes, setStrokes] = useState<readonly BrushStroke[]>([]);
  const [brush, setBrush] = useState(BRUSH.start);
  const [tip, setTip] = useState<Point | null>(null);
  const [isSending, setSending] = useState(false);
  const isDrawing = useRef(false);

  useEffect(() => {
    const surface = overlay.current?.getContext('2d');
    if (surface) drawStrokes(surface, strokes, '#e5484d');
  }, [strokes]);

  const pointOf = ({ currentTarget, clientX, clientY }: PointerEvent<HTMLCanvasElement>): Point => {
    const { left, top, width, height } = currentTarget.getBoundingClientRect();
    return { x: (clientX - left) / width, y: (clientY - top) / height };
  };

  async function erase(image: HTMLImageElement): Promise<void> {
    const item = canvas.state.getState().scene.byId.get(nodeId);
    const settings = await prepare(image);
    if (!item || !settings) return;
    closeStage();
    await startRun({
      tool: 'erase',
      settings,
      source: { nodeId, assetId },
      assets: canvas.assets,
      destination: placeBeside(canvas, item),
    });
  }

  /** The pictures stand in the store first, so that the request can be made again without this screen. */
  async function prepare(image: HTMLImageElement): Promise<EraseSettings | null> {
    const original = { width: image.naturalWidth, height: image.naturalHeight };
    const working = magicEraseWorkingSize(original);
    const expectedUserId = currentExpectedUserId();
    if (!working || !expectedUserId) return null;
    const draftReferenceMarker = draftMarkerOf(canvas.board.boardId, 'magic_erase');
    const save = async (base64Data: string) =>
      (await invokeMain('asset:save', { expectedUserId, base64Data, mimeType: 'image/png', draftReferenceMarker }))
        .assetId;
    const { width, height, wasDownscaled } = working;
    const [maskAssetId, preparedSourceAssetId] = await Promise.all([
      save(maskOf(strokes, working)),
      wasDownscaled ? save(resized(image, working)) : assetId,
    ]);
    const { width: originalWidth, height: originalHeight } = original;
    return { maskAssetId, preparedSourceAssetId, width, height, originalWidth, originalHeight };
  }

  async function send(image: HTMLImageElement): Promise<void> {
    setSending(true);
    try {
      await erase(image);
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
  const ratio = picture.naturalWidth / picture.naturalHeight;
  const tools = (
    <>
      <span className={styles.hint}>{t('ai.brushSize')}</span>
      <Slider
        className={styles.size}
        min={BRUSH.min}
        max={BRUSH.max}
        value={brush}
        label={null}
        thumbLabel={t('ai.brushSize')}
        onChange={setBrush}
      />
      <IconButton
        icon={Undo2}
        label={t('ai.undoStroke')}
        tipSide="top"
        disabled={!strokes.length}
        onClick={() => setStrokes(strokes.slice(0, -1))}
      />
      <Button variant="primary" busy={isSending} disabled={!strokes.length} onClick={() => void send(picture)}>
        {t('ai.eraseNow')}
      </Button>
    </>
  );
  return (
    <StageFrame onClose={closeStage} title={t('ai.eraseHint')} tools={tools}>
      <div className={styles.fitted} style={{ '--ratio': ratio } as CSSProperties}>
        <img src={picture.src} alt="" draggable={false} />
        <canvas
          ref={overlay}
          className={styles.brush}
          width={Math.round(SHOWN_SIDE * Math.min(1, ratio))}
          height={Math.round(SHOWN_SIDE / Math.max(1, ratio))}
          style={{ opacity: 0.55 }}
          onPointerDown={(event) => {
            event.currentTarget.setPointerCapture(event.pointerId);
            isDrawing.current = true;
            setStrokes([...strokes, { points: [pointOf(event)], width: brush / 1000 }]);
          }}
          onPointerMove={(event) => {
            const point = pointOf(event);
            setTip(point);
            if (!isDrawing.current) return;
            setStrokes((before) => {
              const last = before.at(-1);
              return last ? [...before.slice(0, -1), { ...last, points: [...last.points, point] }] : before;
            });
          }}
          onPointerUp={() => {
            isDrawing.current = false;
          }}
          onPointerLeave={() => setTip(null)}
        />
        {tip && (
          <span
            className={styles.tip}
            style={{
              left: `${tip.x * 100}%`,
              top: `${tip.y * 100}%`,
              aspectRatio: 1,
              width: `${(brush / 10) * Math.max(1, 1 / ratio)}%`,
            }}
          />
        )}
      </div>
    </StageFrame>
  );
}
