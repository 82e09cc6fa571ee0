/** Compares a result with its source: on top of each other with a divider, side by side, or only the result. */
import { Columns2, Image, SquareSplitHorizontal } from 'lucide-react';
import { type CSSProperties, type KeyboardEvent, type PointerEvent, type ReactNode, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { Size } from '../../../../shared/board/model.ts';
import { IconButton } from '../../../ui/index.ts';
import type { AiTool } from '../../tools/registry.ts';
import styles from './CompareView.module.css';
import { PictureViewer } from './PictureViewer.tsx';
import { usePictureView } from './pictureView.ts';

export interface ComparedPicture {
  address: string;
  size: Size;
  /** A label on the picture. */
  label?: string;
}

/**
 * The image must have loaded. Until then its natural width and height are 0, and `haveSameShape`
 * would get NaN and return false.
 */
export function comparedPicture({ src: address, naturalWidth, naturalHeight }: HTMLImageElement): ComparedPicture {
  return { address, size: { width: naturalWidth, height: naturalHeight } };
}

export type CompareMode = 'result' | 'divided' | 'beside';

interface CompareViewProps {
  /** Null if there is no source or if it was deleted. */
  before: ComparedPicture | null;
  after: ComparedPicture;
  mode?: CompareMode;
  /** The tool that made the result, if it is known. */
  tool?: Pick<AiTool, 'changesFraming'> | null | undefined;
  /** Rendered above the result. */
  children?: ReactNode;
}

const MODES = [
  { mode: 'result', icon: Image, text: 'viewer.result' },
  { mode: 'divided', icon: SquareSplitHorizontal, text: 'viewer.divided' },
  { mode: 'beside', icon: Columns2, text: 'viewer.beside' },
] as const;

/** The allowed difference between the aspect ratios, because models round the size of their results. */
const MOST_DIFFERENCE = 0.05;

/**
 * Divides one aspect ratio by the other, so that only the shape counts and not the resolution. A
 * source of 1500 × 1000 and a result of 1216 × 832 give 1.026, which is within the limit. A result
 * of 1024 × 1024 gives 1.5, which is not.
 */
function haveSameShape(before: Size, after: Size): boolean {
  return Math.abs((before.width * after.height) / (before.height * after.width) - 1) < MOST_DIFFERENCE;
}

export function CompareView({ before, after, mode: firstMode = 'divided', tool, children }: CompareViewProps) {
  const { t } = useTranslation(['aiTools', 'tools']);
  // In the side-by-side mode both viewers get this object, so zooming or moving one also moves the
  // other.
  const view = usePictureView();
  // The divider needs both pictures to show the same thing at the same place. If the tool is
  // unknown, only the shapes decide.
  const canDivide = before !== null && !tool?.changesFraming && haveSameShape(before.size, after.size);
  // `firstMode` only counts on the first render. Later changes of the prop have no effect.
  const [chosen, setMode] = useState<CompareMode>(firstMode);
  const [share, setShare] = useState(0.5);
  // The choice itself is kept while it can't be shown. 'divided' falls back to 'result' if the
  // shapes differ, and returns once they match. 'beside' only needs a source.
  const mode = before && (canDivide || chosen !== 'divided') ? chosen : 'result';
  const labels = { before: before?.label ?? t('tools:common.source'), after: after.label ?? t('tools:common.result') };
  const modes = before && (
    <div>
      {MODES.filter(({ mode: each }) => canDivide || each !== 'divided').map(({ mode: each, icon, text }) => (
        <IconButton
          key={each}
          icon={icon}
          size="sm"
          tipSide="top"
          label={t(text)}
          pressed={each === mode}
          onClick={() => setMode(each)}
        />
      ))}
    </div>
  );
  // Used in every mode. Beside the source, it is the viewer that keeps the zoom and mode buttons.
  const result = (
    <PictureViewer
      size={after.size}
      label={labels.after}
      view={view}
      tools={modes}
      overlay={
        <>
          {mode === 'divided' && <Divider share={share} onChange={setShare} />}
          {mode !== 'result' && (
            <span className={styles.label} data-right={mode === 'divided' || undefined}>
              {labels.after}
            </span>
          )}
          {mode === 'divided' && <span className={styles.label}>{labels.before}</span>}
          {children}
        </>
      }
    >
      {mode === 'divided' && before && (
        <img
          className={styles.before}
          style={{ '--share': share } as CSSProperties}
          src={before.address}
          alt={labels.before}
          draggable={false}
        />
      )}
      <img
        className={`${styles.result} ${mode === 'divided' ? styles.clipped : ''}`}
        style={{ '--share': share } as CSSProperties}
        src={after.address}
        alt={labels.after}
        draggable={false}
      />
    </PictureViewer>
  );
  // Without a source, `mode` is already 'result', so the second check only narrows the type of
  // `before`.
  if (mode !== 'beside' || !before) return result;
  return (
    <div className={styles.beside}>
      <PictureViewer
        // The source is scaled to the size of the result, so that both show the same part.
        size={after.size}
        label={labels.before}
        view={view}
        hasZoom={false}
        overlay={<span className={styles.label}>{labels.before}</span>}
      >
        <img className={styles.whole} src={before.address} alt={labels.before} draggable={false} />
      </PictureViewer>
      {result}
    </div>
  );
}

/**
 * A part of the full width: from the middle, 25 presses of an arrow key reach the edge.
 */
const STEP = 0.02;

function Divider({ share, onChange }: { share: number; onChange: (share: number) => void }) {
  const { t } = useTranslation(['aiTools', 'tools']);
  // The limits matter because a captured pointer can leave the viewer, and because Home and End
  // overshoot on purpose.
  const move = (next: number) => onChange(Math.min(1, Math.max(0, next)));
  // The parent is the surface of the viewer, so the share refers to its width and not to that of
  // the zoomed picture. With a left edge at 100 and a width of 800, a pointer at 300 gives 0.25.
  const drag = ({ currentTarget, clientX }: PointerEvent<HTMLElement>) => {
    const { left = 0, width = 1 } = currentTarget.parentElement?.getBoundingClientRect() ?? {};
    move((clientX - left) / width);
  };
  const press = (event: KeyboardEvent) => {
    // Home at a share of 0.3 gives -0.7, which `move` raises to 0. Other keys give undefined and
    // keep their usual effect, so the space bar still reaches the viewer.
    const step = { ArrowLeft: -STEP, ArrowRight: STEP, Home: -1, End: 1 }[event.key];
    if (!step) return;
    event.preventDefault();
    move(share + step);
  };
  return (
    <div
      className={styles.divider}
      style={{ left: `${share * 100}%` }}
      role="slider"
      tabIndex={0}
      aria-label={t('viewer.divider')}
      data-entry
      aria-valuemin={0}
      aria-valuemax={100}
      aria-valuenow={Math.round(share * 100)}
      onKeyDown={press}
      onPointerDown={(event) => {
        // Otherwise the viewer would start to drag the picture together with the divider.
        event.stopPropagation();
        // Keeps the moves coming when the pointer leaves the narrow handle. `onPointerMove` also
        // checks the capture, so mere hovering changes nothing.
        event.currentTarget.setPointerCapture(event.pointerId);
      }}
      onPointerMove={(event) => event.currentTarget.hasPointerCapture(event.pointerId) && drag(event)}
      onDoubleClick={(event) => event.stopPropagation()}
    />
  );
}
