/**
 * Shows the other areas, their numbers and the pins of detected items on the picture. The active mask is drawn
 * separately.
 */
import { Check } from 'lucide-react';
import { type PointerEvent, useEffect, useMemo, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import type { Point, Size } from '../../../shared/board/model.ts';
import { sortByAreaDesc } from '../../../shared/vision/boxGeometryHelper.ts';
import { CLICK_DISTANCE } from '../../board/gestures/gesture.ts';
import { alphaOf, isMaskEmpty, type MaskShape, maskSurface } from '../kit/mask/maskShapes.ts';
import { type AnalysisItem, analysisItemCenter } from './analysis/analysisItems.ts';
import { itemName } from './areaName.ts';
import type { Area } from './areas.ts';
import { spreadOverlappingPins } from './pins.ts';
import styles from './Regions.module.css';

const SHOWN_SIDE = 1024;

interface OtherAreasProps {
  areas: readonly Area[];
  size: Size;
}

export function OtherAreas({ areas, size }: OtherAreasProps) {
  const surface = useRef<HTMLCanvasElement>(null);
  const scale = Math.min(1, SHOWN_SIDE / Math.max(size.width, size.height));
  const [width, height] = [Math.round(size.width * scale), Math.round(size.height * scale)];
  // The canvas is only redrawn when one of the other areas changes, not for strokes in the active area.
  const key = areas.map(({ id, color, shapes }) => `${id} ${color} ${shapes.length}`).join();
  // biome-ignore lint/correctness/useExhaustiveDependencies: `key` changes whenever the areas do
  useEffect(() => {
    const pen = surface.current?.getContext('2d');
    if (!pen) return;
    pen.clearRect(0, 0, width, height);
    for (const { shapes, color } of areas) {
      const mask = maskSurface(shapes, { width, height });
      const tint = mask.getContext('2d');
      if (!tint) continue;
      tint.globalCompositeOperation = 'source-in';
      tint.fillStyle = color;
      tint.fillRect(0, 0, width, height);
      pen.drawImage(mask, 0, 0);
    }
  }, [key, width, height]);
  return <canvas ref={surface} className={styles.others} width={width} height={height} aria-hidden />;
}

interface AreaNumbersProps extends OtherAreasProps {
  activeId: string | null;
  onChoose: (id: string) => void;
}

export function AreaNumbers({ areas, size, activeId, onChoose }: AreaNumbersProps) {
  const { t } = useTranslation('regions');
  return areas.map((area) => {
    const { id, number, color, shapes, item, figure } = area;
    const place = figure?.foot ?? middleOf(shapes) ?? (item && { x: item.x / 1000, y: item.y / 1000 });
    if (!place) return null;
    return (
      <button
        key={id}
        type="button"
        className={styles.number}
        aria-label={t('chooseArea', { number })}
        aria-pressed={id === activeId}
        style={{ ...placeStyle(place, size), background: color }}
        onPointerDown={passDragOn}
        onClick={() => onChoose(id)}
      >
        {number}
      </button>
    );
  });
}

interface AnalysisPinsProps {
  items: readonly AnalysisItem[];
  size: Size;
  /** The ids of items that already have an area. */
  chosenIds: readonly string[];
  onChoose: (item: AnalysisItem) => void;
}

export function AnalysisPins({ items, size, chosenIds, onChoose }: AnalysisPinsProps) {
  // Pins of small items are drawn on top of those of the surface behind them.
  const pins = useMemo(() => sortByAreaDesc(items), [items]);
  const places = pins.map((item) => (item.x || item.y ? item : analysisItemCenter(item)));
  const offsets = spreadOverlappingPins(places);
  return pins.map((item, index) => {
    const { x, y } = places[index] ?? item;
    const isChosen = chosenIds.includes(item.id);
    return (
      <button
        key={item.id}
        type="button"
        className={styles.pin}
        aria-pressed={isChosen}
        style={placeStyle({ x: x / 1000, y: y / 1000 }, size, offsets[index])}
        title={itemName(item)}
        onPointerDown={passDragOn}
        onClick={() => onChoose(item)}
      >
        {isChosen && <Check size={12} strokeWidth={2} aria-hidden />}
        {itemName(item)}
      </button>
    );
  });
}

/** Passes a drag that starts on a label to the tool below. Otherwise, brush strokes could not start there. */
function passDragOn(event: PointerEvent<HTMLElement>): void {
  event.stopPropagation();
  const start = event.nativeEvent;
  const surface = event.currentTarget.parentElement?.querySelector('canvas[data-tool]');
  if (!surface || event.button !== 0) return;
  const stop = new AbortController();
  const follow = ({ clientX, clientY }: MouseEvent) => {
    if (Math.hypot(clientX - start.clientX, clientY - start.clientY) < CLICK_DISTANCE) return;
    stop.abort();
    surface.dispatchEvent(new window.PointerEvent('pointerdown', start));
  };
  addEventListener('pointermove', follow, { signal: stop.signal });
  addEventListener('pointerup', () => stop.abort(), { signal: stop.signal });
}

/** The offset is in screen pixels. */
function placeStyle({ x, y }: Point, size: Size, offset: Point = { x: 0, y: 0 }) {
  return { left: x * size.width, top: y * size.height, '--across': `${offset.x}px`, '--down': `${offset.y}px` };
}

const middles = new WeakMap<readonly MaskShape[], Point | null>();
const LOOKED_AT = 64;

/**
 * Returns a point that is certainly inside the selection: the selected pixel that is nearest to the center of the
 * selection.
 */
function middleOf(shapes: readonly MaskShape[]): Point | null {
  const known = middles.get(shapes);
  if (known !== undefined) return known;
  const found = isMaskEmpty(shapes) ? null : findMiddle(shapes);
  middles.set(shapes, found);
  return found;
}

function findMiddle(shapes: readonly MaskShape[]): Point | null {
  const { alpha } = alphaOf(shapes, { width: LOOKED_AT, height: LOOKED_AT });
  const points = [...alpha.entries()].flatMap(([at, value]): Point[] =>
    value > 127 ? [{ x: (at % LOOKED_AT) + 0.5, y: Math.floor(at / LOOKED_AT) + 0.5 }] : [],
  );
  const mean = (axis: 'x' | 'y') => points.reduce((sum, point) => sum + point[axis], 0) / points.length;
  const middle = { x: mean('x'), y: mean('y') };
  const distance = (point: Point) => Math.hypot(point.x - middle.x, point.y - middle.y);
  const [first, ...others] = points;
  if (!first) return null;
  const nearest = others.reduce((best, point) => (distance(point) < distance(best) ? point : best), first);
  return { x: nearest.x / LOOKED_AT, y: nearest.y / LOOKED_AT };
}
