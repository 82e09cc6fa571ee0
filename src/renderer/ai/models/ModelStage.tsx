import { Download, Grid3x3, ImageDown, RotateCcw, Send } from 'lucide-react';
import { type KeyboardEvent, useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { messageOf } from '../../../shared/errors/codedError.ts';
import { useBoardView, useCanvas } from '../../board/canvas/CanvasContext.ts';
import { addPictureBeside } from '../../board/clipboard/addPictureBeside.ts';
import { StageFrame } from '../../board/stage/StageFrame.tsx';
import { addToast, Button, ColorSwatch, IconButton, Message } from '../../ui/index.ts';
import { closeStage } from '../board/stage.ts';
import { downloadModel } from './downloadModel.ts';
import styles from './ModelStage.module.css';
import { readModel } from './modelFiles.ts';
import type { ModelScene } from './modelScene.ts';
import { sendToSketchUp } from './sketchUp.ts';

interface ModelStageProps {
  nodeId: string;
  assetId: string;
  name: string;
}

const BACKGROUNDS = [
  { id: 'none', colour: null },
  { id: 'white', colour: '#ffffff' },
  { id: 'warm', colour: '#e7e1d6' },
  { id: 'grey', colour: '#8d8980' },
  { id: 'dark', colour: '#1b1c1e' },
] as const;
const STILL_SIDE = 2048;
const TURNS: Readonly<Record<string, number>> = { ArrowLeft: 1, ArrowRight: -1 };

/** A model to walk around. */
export function ModelStage({ nodeId, assetId, name }: ModelStageProps) {
  const { t } = useTranslation(['tools', 'common']);
  const canvas = useCanvas();
  const isEditable = useBoardView(({ editable }) => editable);
  const surface = useRef<HTMLCanvasElement>(null);
  const [scene, setScene] = useState<ModelScene | 'failed' | null>(null);
  const [attempt, setAttempt] = useState(0);
  const [background, setBackground] = useState<(typeof BACKGROUNDS)[number]['id']>('none');
  const [hasWires, setWires] = useState(false);
  const [isPutting, setPutting] = useState(false);
  const { boardId } = canvas.board;
  const shown = scene !== 'failed' ? scene : null;

  // biome-ignore lint/correctness/useExhaustiveDependencies: another attempt begins anew.
  useEffect(() => {
    const element = surface.current;
    if (!element) return;
    let isCurrent = true;
    let opened: ModelScene | null = null;
    let observer: ResizeObserver | null = null;
    const open = async () => {
      const [{ createModelScene }, { readModelObject }, { bytes }] = await Promise.all([
        import('./modelScene.ts'),
        import('./readModelObject.ts'),
        readModel(assetId, boardId),
      ]);
      const model = await readModelObject(bytes);
      if (!isCurrent) return;
      const made = createModelScene(element, model);
      opened = made;
      const followSize = () =>
        made.resize({ width: element.clientWidth, height: element.clientHeight }, devicePixelRatio);
      followSize();
      made.lookFromFirstSide();
      observer = new ResizeObserver(followSize);
      observer.observe(element);
      setScene(made);
    };
    open().catch((error) => {
      console.warn('[ai] a model could not be shown:', messageOf(error));
      if (isCurrent) setScene('failed');
    });
    return () => {
      isCurrent = false;
      observer?.disconnect();
      opened?.dispose();
    };
  }, [assetId, boardId, attempt]);

  async function putStill(from: ModelScene): Promise<void> {
    setPutting(true);
    try {
      const picture = new File([await from.still(STILL_SIDE)], `${name}.png`, { type: 'image/png' });
      if (await addPictureBeside(canvas, nodeId, picture)) {
        addToast({ type: 'success', message: t('threed.stillPut') });
      }
    } catch (error) {
      console.warn('[ai] a still could not be made:', messageOf(error));
      addToast({ type: 'error', message: t('threed.stillFailed') });
    }
    setPutting(false);
  }

  const turn = (event: KeyboardEvent) => {
    const steps = TURNS[event.key];
    if (!steps) return;
    event.preventDefault();
    shown?.turn(steps);
  };
  const tools = shown && (
    <>
      <fieldset className={styles.backgrounds} aria-label={t('threed.background')}>
        {BACKGROUNDS.map(({ id, colour }) => (
          <ColorSwatch
            key={id}
            color={colour ?? 'transparent'}
            label={t(`threed.backgrounds.${id}`)}
            selected={background === id}
            onClick={() => {
              setBackground(id);
              shown.setBackground(colour);
            }}
          />
        ))}
      </fieldset>
      <IconButton
        icon={Grid3x3}
        label={t('threed.wires')}
        tipSide="top"
        pressed={hasWires}
        onClick={() => {
          setWires(!hasWires);
          shown.showWires(!hasWires);
        }}
      />
      <IconButton icon={RotateCcw} label={t('threed.front')} tipSide="top" onClick={shown.lookFromFirstSide} />
      <IconButton
        icon={Download}
        label={t('threed.download')}
        tipSide="top"
        onClick={() => void downloadModel({ assetId, boardId, name })}
      />
      <IconButton
        icon={Send}
        label={t('threed.sketchUp')}
        tipSide="top"
        onClick={() => void sendToSketchUp({ assetId, boardId })}
      />
      {isEditable && (
        <Button variant="primary" icon={ImageDown} busy={isPutting} onClick={() => void putStill(shown)}>
          {t('threed.putStill')}
        </Button>
      )}
    </>
  );
  return (
    <StageFrame onClose={closeStage} title={name} tools={tools}>
      <div className={styles.room} data-loading={scene === null || undefined}>
        {scene === 'failed' ? (
          <Message title={t('threed.missing')} detail={t('threed.missingDetail')}>
            <Button
              onClick={() => {
                setScene(null);
                setAttempt(attempt + 1);
              }}
            >
              {t('common:actions.retry')}
            </Button>
          </Message>
        ) : (
          <canvas
            key={attempt}
            ref={surface}
            tabIndex={0}
            className={styles.surface}
            aria-label={t('threed.orbit')}
            onKeyDown={turn}
          />
        )}
        {scene === null && (
          <p className={styles.loading} role="status">
            {t('threed.loading')}
          </p>
        )}
      </div>
    </StageFrame>
  );
}
