/** Outlines, handles, snap guides and the selection rectangle. They are drawn over the board at a constant size. */
import { useMemo } from 'react';
import type { Rect } from '../../../shared/board/geometry/rects.ts';
import type { SnapGuide } from '../../../shared/board/geometry/snapGuides.ts';
import type { Point } from '../../../shared/board/model.ts';
import { useBoardView, useCanvas, useCanvasState, usePointerInput, useViewport } from '../canvas/CanvasContext.ts';
import { type Draft, SELECT_TOOL } from '../canvas/canvas.ts';
import { draftedRect } from '../canvas/flowNodes.ts';
import { movableItems, selectedItems } from '../canvas/selection.ts';
import type { Viewport } from '../canvas/viewportControl.ts';
import { edgeEnds } from '../edges/boardEdges.ts';
import { beginResize } from '../gestures/resizeGesture.ts';
import type { ResizeHandle } from '../gestures/resizeRect.ts';
import { resizingOf } from '../nodes/nodeTraits.ts';
import { NodeEdgeHandle } from './NodeEdgeHandle.tsx';
import styles from './SelectionOverlay.module.css';
import { drawnBounds, shownBounds } from './selectionShape.ts';

export function SelectionOverlay() {
  const hasSelection = useCanvasState(({ selection }) => selection.nodes.size + selection.strokes.size > 0);
  const draft = useCanvasState((state) => state.draft);
  return (
    <div className={styles.overlay}>
      <svg className={styles.lines} aria-hidden="true">
        {hasSelection && <SelectedOutlines />}
        {draft && <DraftLines draft={draft} />}
      </svg>
      {hasSelection && !draft?.area && !draft?.moving && <ResizeHandles />}
    </div>
  );
}

function DraftLines({ draft }: { draft: Draft }) {
  const viewport = useViewport();
  const { scene } = useCanvasState((state) => state);
  const { guides = [], area, connection } = draft;
  const source = connection && scene.byId.get(connection.source);
  const target = connection && scene.byId.get(connection.target);
  const ends = source && target && edgeEnds(source, target);
  return (
    <>
      {guides.map((guide) => (
        <path key={guide.id} className={styles.guide} data-kind={guide.kind} d={guidePath(guide, viewport)} />
      ))}
      {area && <rect className={styles.area} {...inWindow(area, viewport)} />}
      {target && <rect className={styles.area} {...inWindow(target, viewport)} />}
      {ends && <path className={styles.connection} d={linePath(ends, viewport)} />}
    </>
  );
}

function SelectedOutlines() {
  const viewport = useViewport();
  const { scene, selection, draft } = useCanvasState((state) => state);
  const flowStrokes = useBoardView(({ content }) => content.flowStrokes);
  const rects = useMemo(
    () => [
      ...selectedItems(scene, selection).map((item) => draftedRect(item, draft)),
      ...flowStrokes.filter(({ id }) => selection.strokes.has(id)).map((stroke) => drawnBounds(stroke, draft)),
    ],
    [scene, selection, draft, flowStrokes],
  );
  if (!rects.length) return null;
  const outline = rects.map((rect) => {
    const { x, y, width, height } = inWindow(rect, viewport);
    return `M${x} ${y}h${width}v${height}h${-width}z`;
  });
  return <path className={styles.outline} data-many={rects.length > 1 || undefined} d={outline.join('')} />;
}

const CORNERS: readonly ResizeHandle[] = [
  { x: -1, y: -1 },
  { x: 1, y: -1 },
  { x: 1, y: 1 },
  { x: -1, y: 1 },
];
const SIDES: readonly ResizeHandle[] = [
  { x: 0, y: -1 },
  { x: 1, y: 0 },
  { x: 0, y: 1 },
  { x: -1, y: 0 },
];
/**
 * Below the first size, only corners have handles. Below the second one there are none, because they would cover the
 * node and prevent moving it. In window pixels.
 */
const ROOM_FOR_SIDES = 48;
const ROOM_FOR_CORNERS = 28;

function ResizeHandles() {
  const canvas = useCanvas();
  const pointerInput = usePointerInput();
  const viewport = useViewport();
  const { scene, selection, editing, draft, tool } = useCanvasState((state) => state);
  const isEditable = useBoardView(({ editable }) => editable);
  const items = movableItems(scene, selection);
  const bounds = shownBounds(items, draft);
  if (!bounds || !isEditable || editing || tool !== SELECT_TOOL) return null;
  const frame = inWindow(bounds, viewport);
  if (Math.max(frame.width, frame.height) < ROOM_FOR_CORNERS) return null;
  const [item] = items;
  const resizing = items.length === 1 && item ? resizingOf(item.node) : null;
  const isInOnePlace = items.every(({ node }) => node.parentId === item?.node.parentId);
  const hasRoom = Math.min(frame.width, frame.height) >= ROOM_FOR_SIDES;
  const sides = SIDES.filter(({ x }) => {
    if (resizing?.followsContent) return x !== 0 && frame.width >= ROOM_FOR_SIDES;
    if (!hasRoom) return false;
    // Dragging the right side of several nodes rearranges them into rows. That works only if they are all in the same
    // frame.
    return resizing ? resizing.proportional !== 'always' : x === 1 && isInOnePlace;
  });
  return (
    <div
      className={styles.frame}
      data-group={items.length > 1 || undefined}
      style={{ width: frame.width, height: frame.height, translate: `${frame.x}px ${frame.y}px` }}
    >
      {[...sides, ...CORNERS].map((handle) => (
        <NodeEdgeHandle
          key={`${handle.x}:${handle.y}`}
          edge={handle}
          x={(handle.x + 1) * 50}
          y={(handle.y + 1) * 50}
          cursor={cursorOf(handle)}
          size={handle.x && handle.y ? 9 : 7}
          z={1}
          onDrag={(edge, event) => {
            const point = canvas.viewport.toBoard({ x: event.clientX, y: event.clientY });
            pointerInput.startGesture(beginResize(canvas, point, edge), event.nativeEvent);
          }}
        />
      ))}
    </div>
  );
}

function inWindow({ x, y, width, height }: Rect, viewport: Viewport): Rect {
  const { zoom } = viewport;
  return { x: x * zoom + viewport.x, y: y * zoom + viewport.y, width: width * zoom, height: height * zoom };
}

function linePath({ from, to }: { from: Point; to: Point }, { x, y, zoom }: Viewport): string {
  return `M${from.x * zoom + x} ${from.y * zoom + y}L${to.x * zoom + x} ${to.y * zoom + y}`;
}

function guidePath({ axis, value, from, to }: SnapGuide, { x, y, zoom }: Viewport): string {
  return axis === 'x'
    ? `M${value * zoom + x} ${from * zoom + y}V${to * zoom + y}`
    : `M${from * zoom + x} ${value * zoom + y}H${to * zoom + x}`;
}

function cursorOf({ x, y }: ResizeHandle): string {
  if (!x) return 'ns-resize';
  if (!y) return 'ew-resize';
  return x === y ? 'nwse-resize' : 'nesw-resize';
}
