/** Shows the room in the middle of the page, with handles for the selected object. */
import { useElementSize } from '@mantine/hooks';
import { CircleAlert } from 'lucide-react';
import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { Size } from '../../../../shared/board/model.ts';
import { messageOf } from '../../../../shared/errors/codedError.ts';
import { Button, Message, SegmentedControl, UndoButtons } from '../../../ui/index.ts';
import { aspectPreset } from '../room/capture.ts';
import type { RoomView } from '../scene/roomCameras.ts';
import type { RoomPresenter } from '../scene/roomPresenter.ts';
import type { ConceptEditor } from '../useConceptEditor.ts';
import styles from './RoomStage.module.css';
import { StageOverlay } from './StageOverlay.tsx';
import { useStageKeys } from './useStageKeys.ts';
import { useStagePointer } from './useStagePointer.ts';

/**
 * Loads the room presenter on demand, connects it to the canvas and keeps it in step with the
 * editor. `presenter` is null while loading, 'failed' after an error, and otherwise the open
 * presenter that the overlay and the pointer hook use. The canvas size comes from the measured
 * space around it, and goes both to the scene and to the overlay so that their positions match. A
 * retry raises `attempt`, which creates a new canvas element and runs the loading effect again.
 */
const VIEWS: readonly RoomView[] = ['camera', 'around', 'plan'];

export function RoomStage({ editor }: { editor: ConceptEditor }) {
  const { t } = useTranslation('common');
  const { brief, view, setView } = editor;
  const canvas = useRef<HTMLCanvasElement>(null);
  const { ref: frame, ...space } = useElementSize<HTMLDivElement>();
  const [presenter, setPresenter] = useState<RoomPresenter | 'failed' | null>(null);
  const [attempt, setAttempt] = useState(0);
  const shown = presenter === 'failed' ? null : presenter;
  const { width, height } = fitCanvas(space, view, brief.aspectPresetId);

  // biome-ignore lint/correctness/useExhaustiveDependencies: `attempt` restarts the effect after a failure
  useEffect(() => {
    let isCurrent = true;
    let opened: RoomPresenter | null = null;
    import('../scene/roomPresenter.ts')
      .then(({ createRoomPresenter }) => {
        // The stage may have been closed while the module was loading. A presenter created now
        // would never be disposed, because the cleanup has already run.
        if (!isCurrent || !canvas.current) return;
        opened = createRoomPresenter(canvas.current);
        setPresenter(opened);
      })
      .catch((error) => {
        // Errors thrown by `createRoomPresenter` also end up here, not just a failed import.
        console.warn('[concept] the room could not be shown:', messageOf(error));
        if (isCurrent) setPresenter('failed');
      });
    return () => {
      isCurrent = false;
      // `opened` is a local variable, so the cleanup disposes exactly the presenter that this run
      // of the effect created.
      opened?.dispose();
    };
  }, [attempt]);

  // Layout effects run before the normal effects of the same render, so a new presenter has its
  // view and size before it gets the brief below.
  useLayoutEffect(() => {
    if (!shown) return;
    shown.scene.setView(view);
    shown.scene.resize({ width, height });
  }, [shown, view, width, height]);
  useEffect(() => shown?.show(brief), [shown, brief]);
  useStagePointer(shown?.scene ?? null, canvas, editor);
  useStageKeys(editor);

  // This return has to stay below the hooks, because React needs the same hooks in each render.
  if (presenter === 'failed') {
    return (
      <Message
        icon={CircleAlert}
        title={t('conceptToImage.labels.unavailable')}
        detail={t('conceptToImage.labels.unavailableDetail')}
      >
        <Button
          onClick={() => {
            // Leaving the failed state brings the canvas back into the page. The effect then finds
            // it in `canvas.current`.
            setPresenter(null);
            setAttempt(attempt + 1);
          }}
        >
          {t('actions.retry')}
        </Button>
      </Message>
    );
  }
  return (
    <div className={styles.stage}>
      <header className={styles.bar}>
        <SegmentedControl
          size="xs"
          aria-label={t('conceptToImage.views.label')}
          value={view}
          onChange={(next) => setView(next as RoomView)}
          data={VIEWS.map((value) => ({ value, label: t(`conceptToImage.views.${value}`) }))}
        />
        <span>
          <UndoButtons
            size="sm"
            canUndo={editor.canUndo}
            canRedo={editor.canRedo}
            undo={editor.undo}
            redo={editor.redo}
          />
        </span>
      </header>
      <div ref={frame} className={styles.space}>
        <div className={styles.frame} data-view={view} style={{ width, height }}>
          <canvas
            key={attempt}
            ref={canvas}
            tabIndex={0}
            className={styles.canvas}
            aria-label={t('conceptToImage.labels.canvas')}
          />
          {shown && <StageOverlay scene={shown.scene} editor={editor} size={{ width, height }} />}
          {!shown && (
            <p className={styles.loading} role="status">
              {t('conceptToImage.labels.loading')}
            </p>
          )}
        </div>
      </div>
    </div>
  );
}

/** The camera view has the aspect ratio of the picture. The other views use all available space. */
function fitCanvas(space: Size, view: RoomView, aspectPresetId: string): Size {
  if (view !== 'camera') return { width: Math.floor(space.width), height: Math.floor(space.height) };
  const { width, height } = aspectPreset(aspectPresetId).captureSize;
  // The smaller ratio makes the whole picture fit. For a space of 1000 × 600 and a capture size of
  // 1600 × 1200, the ratios are 0.625 and 0.5, so the canvas becomes 800 × 600.
  const scale = Math.min(space.width / width, space.height / height);
  return { width: Math.floor(width * scale), height: Math.floor(height * scale) };
}
