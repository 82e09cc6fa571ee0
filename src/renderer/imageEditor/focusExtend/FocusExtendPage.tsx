import { useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { cloneBoardRecord } from '../../../shared/board/content/plainValues.ts';
import type { Rect } from '../../../shared/board/geometry/rects.ts';
import type { Size } from '../../../shared/board/model.ts';
import { QualityChoice } from '../../ai/kit/page/QualityChoice.tsx';
import { ToolPage } from '../../ai/kit/page/ToolPage.tsx';
import { useTool } from '../../ai/kit/page/useTool.ts';
import { REGION_ENGINES } from '../../ai/regions/regionSettings.ts';
import type { PageProps } from '../../platform/pages/pageRegistry.ts';
import { Button, Select, TextArea } from '../../ui/index.ts';
import { type FocusExtendSettings, readFocusExtendSettings } from '../ai/imageEditSettings.ts';
import styles from './FocusExtendPage.module.css';
import { boundFrameToImage, dragFrame, extendedCanvas, type FrameHandle, marginsOf } from './frame.ts';

const RATIOS = ['1:1', '4:3', '3:2', '16:9', '3:4', '2:3', '9:16'];
const EXTENSION = 0.2;

/** Shows a part of a picture with more detail, or more of what is around it. */
export default function FocusExtendPage({ params }: PageProps) {
  const { t } = useTranslation(['focusExtend', 'tools', 'imageEditor']);
  const session = useTool('focusExtend', params);
  const settings = readFocusExtendSettings(session.settings);
  const image = session.picture instanceof HTMLImageElement ? session.picture : null;
  const size = image && { width: image.naturalWidth, height: image.naturalHeight };
  const [frame, setFrame] = useFrame(session.source?.assetId, size, settings);
  const [ratio, setRatio] = useState('');
  const canvas = size && frame && extendedCanvas(size.width, size.height, marginsOf(frame, size));
  const isExtended = canvas?.hasMargin === true;
  const sourceRect = size && !isExtended ? boundFrameToImage(frame, size.width, size.height) : null;
  const change = (changes: Partial<FocusExtendSettings>) =>
    session.change({ settings: cloneBoardRecord({ ...settings, ...changes }) });

  const showFrame = (share: number) =>
    size &&
    setFrame({
      x: Math.round(size.width * share),
      y: Math.round(size.height * share),
      width: Math.round(size.width * (1 - 2 * share)),
      height: Math.round(size.height * (1 - 2 * share)),
    });

  return (
    <ToolPage
      session={session}
      settings={
        <>
          <p className={styles.hint}>{t('hint')}</p>
          <div className={styles.starts}>
            <Button size="sm" disabled={!size} onClick={() => showFrame(0.25)}>
              {t('focusMiddle')}
            </Button>
            <Button size="sm" disabled={!size} onClick={() => showFrame(-EXTENSION)}>
              {t('extendAll')}
            </Button>
          </div>
          <Select
            label={t('ratio')}
            allowDeselect={false}
            data={[
              { value: '', label: t('imageEditor:crop.free') },
              ...RATIOS.map((value) => ({ value, label: value })),
            ]}
            value={ratio}
            onChange={(next) => {
              setRatio(next ?? '');
              const wanted = ratioOf(next ?? '');
              if (frame && wanted) setFrame(rounded(dragFrame(frame, 'e', 0, 0, wanted)));
            }}
          />
          <TextArea
            label={t(isExtended ? 'merge.fillPrompt' : 'merge.redrawPrompt')}
            placeholder={t(isExtended ? 'controls.promptPlaceholder.extend' : 'controls.promptPlaceholder.focus')}
            data-testid="focus-extend-prompt"
            value={settings.prompt}
            onChange={(prompt) => change({ prompt })}
          />
          <QualityChoice engines={REGION_ENGINES} value={settings} onChange={change} />
        </>
      }
      stage={image && size && frame && <FrameStage {...{ image, size, frame, setFrame }} ratio={ratioOf(ratio)} />}
      action={{
        label: t(isExtended ? 'runExtend' : 'runFocus'),
        isPossible: isExtended || sourceRect !== null,
        run: () =>
          size &&
          canvas &&
          void session.run(
            cloneBoardRecord({
              ...settings,
              ...{ mode: isExtended ? 'extend' : 'focus', dimensions: size, sourceRect },
              margins: isExtended ? canvas.margins : null,
            }),
            { size: sourceRect ?? canvas },
          ),
      }}
    />
  );
}

/** Starts with the frame of an earlier result, otherwise with the middle of the picture. */
function useFrame(
  assetId: string | undefined,
  size: Size | null,
  { sourceRect, margins, dimensions }: FocusExtendSettings,
) {
  const [state, setState] = useState<{ assetId: string; frame: Rect } | null>(null);
  if (size && assetId && state?.assetId !== assetId) {
    const isSame = dimensions.width === size.width && dimensions.height === size.height;
    const canvas = isSame && margins ? extendedCanvas(size.width, size.height, margins) : null;
    const extended = canvas && { x: -canvas.offsetX, y: -canvas.offsetY, width: canvas.width, height: canvas.height };
    const middle = { x: size.width / 4, y: size.height / 4, width: size.width / 2, height: size.height / 2 };
    setState({ assetId, frame: rounded(extended ?? (isSame && sourceRect ? sourceRect : middle)) });
  }
  const frame = state?.assetId === assetId ? (state?.frame ?? null) : null;
  return [frame, (next: Rect) => assetId && setState({ assetId, frame: next })] as const;
}

function rounded({ x, y, width, height }: Rect): Rect {
  return { x: Math.round(x), y: Math.round(y), width: Math.round(width), height: Math.round(height) };
}

function ratioOf(text: string): number | null {
  const [width, height] = text.split(':').map(Number);
  return width && height ? width / height : null;
}

interface FrameStageProps {
  image: HTMLImageElement;
  size: Size;
  frame: Rect;
  setFrame: (frame: Rect) => void;
  ratio: number | null;
}

const HANDLES: readonly FrameHandle[] = ['nw', 'n', 'ne', 'e', 'se', 's', 'sw', 'w'];
/** Room around the picture, so that the frame can be dragged out of it. */
const AROUND = 0.35;

function FrameStage({ image, size, frame, setFrame, ratio }: FrameStageProps) {
  const { t } = useTranslation('focusExtend');
  const stage = useRef<HTMLDivElement>(null);
  const [room, setRoom] = useState<Size>({ width: 0, height: 0 });
  const pressed = useRef<{ handle: FrameHandle; x: number; y: number; frame: Rect } | null>(null);
  useEffect(() => {
    const element = stage.current;
    if (!element) return;
    const observer = new ResizeObserver(() => setRoom({ width: element.clientWidth, height: element.clientHeight }));
    observer.observe(element);
    return () => observer.disconnect();
  }, []);
  const spread = 1 + 2 * AROUND;
  const scale = Math.min(room.width / (size.width * spread), room.height / (size.height * spread));
  const left = (room.width - size.width * scale) / 2;
  const top = (room.height - size.height * scale) / 2;
  const placed = ({ x, y, width, height }: Rect) => ({
    left: left + x * scale,
    top: top + y * scale,
    width: width * scale,
    height: height * scale,
  });
  const drag = (handle: FrameHandle) => ({
    onPointerDown(event: React.PointerEvent<HTMLElement>) {
      event.stopPropagation();
      event.currentTarget.setPointerCapture(event.pointerId);
      pressed.current = { handle, x: event.clientX, y: event.clientY, frame };
    },
    onPointerMove(event: React.PointerEvent<HTMLElement>) {
      const { current } = pressed;
      if (!current) return;
      event.stopPropagation();
      const [dx, dy] = [(event.clientX - current.x) / scale, (event.clientY - current.y) / scale];
      setFrame(rounded(dragFrame(current.frame, current.handle, dx, dy, ratio)));
    },
    onPointerUp() {
      pressed.current = null;
    },
  });
  return (
    <div ref={stage} className={styles.stage} data-focus-extend>
      {scale > 0 && (
        <>
          <img src={image.src} alt="" draggable={false} style={placed({ x: 0, y: 0, ...size })} />
          <fieldset className={styles.frame} style={placed(frame)} aria-label={t('frame')} {...drag('move')}>
            {HANDLES.map((handle) => (
              <span key={handle} data-handle={handle} {...drag(handle)} />
            ))}
            <output>
              {frame.width} × {frame.height}
            </output>
          </fieldset>
        </>
      )}
    </div>
  );
}
