/*
 * Loads a model file, builds a scene on a canvas and offers controls for it. An effect reads the
 * file and loads the rendering modules together, then stores the finished scene in state, which
 * makes the buttons appear. The scene is changed by direct calls, so background and wires are also
 * kept in React state to show which choice is active. A failure replaces the canvas with a
 * message, and a retry starts the effect again on a new canvas. The effect owns the scene and
 * disposes of it when the model changes or the view is removed.
 */
import { Download, Grid3x3, RotateCcw, Send } from 'lucide-react';
import { type KeyboardEvent, type ReactNode, useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { ModelFormat } from '../../../shared/channels/threed.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import { ActionMenu, Button, ColorSwatch, IconButton, Message } from '../../ui/index.ts';
import viewer from '../kit/viewer/PictureViewer.module.css';
import styles from './ModelView.module.css';
import { exportFormats, formatOfFile, type SavedModel, saveModel } from './modelExport.ts';
import { readModel } from './modelFiles.ts';
import type { ModelScene } from './modelScene.ts';
import { sendToSketchUp } from './sketchUp.ts';

interface ModelViewProps {
  model: SavedModel;
  /** Shown beside the other buttons. */
  tools?: (scene: ModelScene) => ReactNode;
}

/**
 * The scene receives null for `none`, while its swatch is drawn as transparent.
 */
const BACKGROUNDS = [
  { id: 'none', color: null },
  { id: 'white', color: '#ffffff' },
  { id: 'warm', color: '#e7e1d6' },
  { id: 'grey', color: '#8d8980' },
  { id: 'dark', color: '#1b1c1e' },
] as const;
/**
 * Direction of the turn for each key. Other keys have no entry, which `turn` uses to ignore them.
 */
const TURNS: Readonly<Record<string, number>> = { ArrowLeft: 1, ArrowRight: -1 };

/**
 * Shows a 3D model that the user can rotate, export in several formats and send to SketchUp. It fills its parent
 * element.
 */
export function ModelView({ model, tools }: ModelViewProps) {
  const { t } = useTranslation(['tools', 'common', 'aiTools']);
  const { assetId, boardId } = model;
  const surface = useRef<HTMLCanvasElement>(null);
  // Null stands for loading, both at first and after a retry. `'failed'` swaps the whole view for
  // the message.
  const [scene, setScene] = useState<ModelScene | 'failed' | null>(null);
  const [format, setFormat] = useState<ModelFormat>('glb');
  // Used as an effect dependency and as the key of the canvas, so raising it gives the new scene a
  // canvas of its own.
  const [attempt, setAttempt] = useState(0);
  const [background, setBackground] = useState<(typeof BACKGROUNDS)[number]['id']>('none');
  const [hasWires, setWires] = useState(false);
  const shown = scene !== 'failed' ? scene : null;

  // biome-ignore lint/correctness/useExhaustiveDependencies: `attempt` restarts the effect after a failure
  useEffect(() => {
    const element = surface.current;
    if (!element) return;
    // Belongs to this run of the effect. The cleanup sets it to false, so slow loading for an
    // earlier model can neither create a scene nor report a failure.
    let isCurrent = true;
    let opened: ModelScene | null = null;
    let observer: ResizeObserver | null = null;
    const open = async () => {
      // The modules are imported only when a model is opened, and the file is read at the same
      // time, so neither waits for the other.
      const [{ createModelScene }, { readModelObject }, { bytes, path }] = await Promise.all([
        import('./modelScene.ts'),
        import('./readModelObject.ts'),
        readModel(assetId, boardId),
      ]);
      const object = await readModelObject(bytes);
      // The last wait is over here. Everything below runs without a break, so the cleanup can't
      // slip in between this check and the assignment to `opened`, which it needs to dispose of
      // the scene.
      if (!isCurrent) return;
      const made = createModelScene(element, object);
      opened = made;
      const followSize = () =>
        made.resize({ width: element.clientWidth, height: element.clientHeight }, devicePixelRatio);
      // The canvas gets its size before the camera is placed, as in `drawStill`. Later changes of
      // size come through the observer.
      followSize();
      made.lookFromFirstSide();
      observer = new ResizeObserver(followSize);
      observer.observe(element);
      // The stored file decides which format counts as the model's own in the export menu.
      setFormat(formatOfFile(path));
      setScene(made);
    };
    open().catch((error) => {
      console.warn('[ai] a model could not be shown:', messageOf(error));
      if (isCurrent) setScene('failed');
    });
    return () => {
      isCurrent = false;
      // The observer stops first, so it can't resize a scene that has been disposed of.
      observer?.disconnect();
      opened?.dispose();
    };
  }, [assetId, boardId, attempt]);

  if (scene === 'failed') {
    return (
      <Message title={t('threed.missing')} detail={t('threed.missingDetail')}>
        <Button
          onClick={() => {
            // Both updates are needed: null brings the canvas back, and the new attempt restarts
            // the effect. React applies them together, so the canvas exists when the effect runs.
            setScene(null);
            setAttempt(attempt + 1);
          }}
        >
          {t('common:actions.retry')}
        </Button>
      </Message>
    );
  }
  const turn = (event: KeyboardEvent) => {
    const steps = TURNS[event.key];
    if (!steps) return;
    // Only arrow keys with a turn get here. Tab and the rest keep their usual effect, so the focus
    // can leave the canvas.
    event.preventDefault();
    shown?.turn(steps);
  };
  return (
    <div className={styles.room} data-loading={scene === null || undefined}>
      <canvas
        key={attempt}
        ref={surface}
        tabIndex={0}
        className={styles.surface}
        aria-label={t('threed.orbit')}
        data-entry
        onKeyDown={turn}
      />
      {scene === null && (
        <p className={styles.loading} role="status">
          {t('threed.loading')}
        </p>
      )}
      {shown && (
        <div className={viewer.tools}>
          <div>
            <fieldset className={styles.backgrounds} aria-label={t('threed.background')}>
              {BACKGROUNDS.map(({ id, color }) => (
                <ColorSwatch
                  key={id}
                  color={color ?? 'transparent'}
                  label={t(`threed.backgrounds.${id}`)}
                  selected={background === id}
                  onClick={() => {
                    setBackground(id);
                    // The state above only marks the swatch; this call changes the picture.
                    shown.setBackground(color);
                  }}
                />
              ))}
            </fieldset>
            <IconButton
              icon={Grid3x3}
              size="sm"
              label={t('threed.wires')}
              tipSide="top"
              pressed={hasWires}
              onClick={() => {
                setWires(!hasWires);
                // `hasWires` still has its old value in this handler, so it is negated here as
                // well to match the new state.
                shown.showWires(!hasWires);
              }}
            />
            <IconButton
              icon={RotateCcw}
              size="sm"
              label={t('threed.front')}
              tipSide="top"
              onClick={shown.lookFromFirstSide}
            />
          </div>
          <div>
            <ActionMenu
              groups={() => [
                {
                  entries: exportFormats(format, model).map((offered) => ({
                    label: t('aiTools:model.format', { format: offered.toUpperCase() }),
                    run: () => void saveModel(model, offered),
                  })),
                },
              ]}
            >
              <IconButton icon={Download} size="sm" label={t('threed.download')} tipSide="top" />
            </ActionMenu>
            <IconButton
              icon={Send}
              size="sm"
              label={t('threed.sketchUp')}
              tipSide="top"
              onClick={() => void sendToSketchUp({ assetId, boardId })}
            />
            {tools?.(shown)}
          </div>
        </div>
      )}
    </div>
  );
}
