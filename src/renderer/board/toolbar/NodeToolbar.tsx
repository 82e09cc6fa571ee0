/** The toolbar of the selection, which floats above it. */
import { type ComponentType, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { Rect } from '../../../shared/board/geometry/rects.ts';
import type { BoardEdge, BoardNode } from '../../../shared/board/model.ts';
import type { TableModel } from '../../../shared/board/table/tableModel.ts';
import { ErrorBoundary } from '../../platform/errors/ErrorBoundary.tsx';
import type { ActionGroup } from '../actions/boardAction.ts';
import { removeSelection, toggleLock } from '../actions/selectionEdits.ts';
import { useBoardView, useCanvas, useCanvasState, useViewport } from '../canvas/CanvasContext.ts';
import { type BoardCanvasCore, isTextOpen, SELECT_TOOL, type Selection } from '../canvas/canvas.ts';
import type { Scene, SceneItem } from '../canvas/scene.ts';
import { isLocked, selectionBounds } from '../canvas/selection.ts';
import { duplicateSelection } from '../clipboard/copies.ts';
import { edgeEnds } from '../edges/boardEdges.ts';
import type { SettingsProps } from '../features.ts';
import { changeTable } from '../nodes/table/boardTables.ts';
import { tableOfNode } from '../nodes/table/tableOfNode.ts';
import { ActionButtons, AlignButtons } from './ActionButtons.tsx';
import { ActionMenuButton } from './ActionMenuButton.tsx';
import { OpacityButton } from './controls.tsx';
import { EdgeSettings } from './EdgeSettings.tsx';
import styles from './NodeToolbar.module.css';
import { OpenButton } from './nodeButtons.tsx';
import { StrokeSettings } from './StrokeSettings.tsx';
import { TableToolbar } from './TableToolbar.tsx';

const GAP = 12;
const EDGE = 8;
/** The space for the board's name and status at the top. */
const TOP_EDGE = 56;
/** The space for the name of a frame, which is directly above it. */
const FRAME_NAME = 20;
/** The space for the button below a table that adds a row. */
const ADD_ROW_BUTTON = 30;

/** Phones have no context menu, so the docked toolbar also contains the clipboard actions. */
const GROUPS: readonly ActionGroup[] = ['file', 'arrange', 'keep', 'tail'];
const DOCKED_GROUPS: readonly ActionGroup[] = ['clipboard', 'file', 'arrange', 'keep', 'tail'];

/** With `docked`, the toolbar stays where its parent places it instead of following the selection. */
export function NodeToolbar({ docked = false }: { docked?: boolean }) {
  const { t } = useTranslation('canvas');
  const canvas = useCanvas();
  const state = useCanvasState((current) => current);
  const { scene, selection, draft, toolbarHidden, cells, tool } = state;
  const flowStrokes = useBoardView(({ content }) => content.flowStrokes);
  const isEditable = useBoardView(({ editable }) => editable);
  const edges = useBoardView(({ content }) => content.edges);
  const bounds = selectionBounds(scene, flowStrokes, selection) ?? edgeBounds(scene, edges, selection);
  // Hidden while another tool is active, because it would cover the area where the user wants to work.
  if (!isEditable || draft || toolbarHidden.size || !bounds || tool !== SELECT_TOOL) return null;
  // The on-screen keyboard leaves only enough room for the text.
  if (docked && isTextOpen(state)) return null;
  const items = [...selection.nodes].flatMap((id) => scene.byId.get(id) ?? []);
  const [first] = items;
  const isOneKind = items.every(({ node }) => node.type === first?.node.type);
  const isAllLocked = items.every(({ node }) => isLocked(node));
  const settings = first && isOneKind && !isAllLocked ? settingsOf(canvas, first.node) : [];
  const table = items.length === 1 && first ? tableOfNode(first.node) : null;
  const isStrokes = !first && selection.strokes.size > 0;
  const isFrame = items.some(({ node }) => node.type === 'frameNode');
  const key = `${first?.id}:${items.length}:${cells?.nodeId}`;
  const toolbar = (
    <div
      key={key}
      className={styles.toolbar}
      data-docked={docked || undefined}
      role="toolbar"
      aria-label={t('nodeToolbar.label')}
      data-own-pointer
    >
      {first?.node.type === 'tableNode' && table ? (
        <SelectedTable item={first} table={table} />
      ) : (
        <>
          {docked ? <ActionButtons groups={['edit']} /> : <ActionMenuButton group="ai" />}
          {!docked && items.length === 1 && first && <OpenButton item={first} />}
          {settings.map((Settings) => (
            <ErrorBoundary key={Settings.name} screen="board-toolbar" fallback={null}>
              <Settings items={items} />
            </ErrorBoundary>
          ))}
          {isStrokes && <StrokeSettings strokes={flowStrokes.filter(({ id }) => selection.strokes.has(id))} />}
          {!first && !isStrokes && <EdgeSettings edges={edges.filter(({ id }) => selection.edges.has(id))} />}
          {(settings.length > 0 || !first) && <span className={styles.line} />}
          {items.length > 1 && <AlignButtons />}
          {docked && <ActionMenuButton group="layer" />}
          <ActionButtons groups={docked ? DOCKED_GROUPS : GROUPS} />
        </>
      )}
    </div>
  );
  if (docked) return toolbar;
  return (
    <Floating
      key={key}
      bounds={bounds}
      above={GAP + (isFrame ? FRAME_NAME : 0)}
      below={GAP + (table && !isAllLocked ? ADD_ROW_BUTTON : 0)}
    >
      {toolbar}
    </Floating>
  );
}

/** Returns the settings for this kind of node. Nodes without their own settings still get the opacity button. */
function settingsOf({ features }: BoardCanvasCore, node: BoardNode): ComponentType<SettingsProps>[] {
  const settings = features.settingsOf(node);
  return settings.length ? settings : [OpacityButton];
}

/** Returns the center of a selected edge, so that the toolbar appears there. */
function edgeBounds({ byId }: Scene, edges: readonly BoardEdge[], selection: Selection): Rect | null {
  const edge = edges.find(({ id }) => selection.edges.has(id));
  const [source, target] = [edge && byId.get(edge.source), edge && byId.get(edge.target)];
  if (!source || !target) return null;
  const { from, to } = edgeEnds(source, target);
  return { x: (from.x + to.x) / 2, y: (from.y + to.y) / 2, width: 0, height: 0 };
}

function SelectedTable({ item, table }: { item: SceneItem; table: TableModel }) {
  const canvas = useCanvas();
  const cells = useCanvasState((state) => state.cells);
  return (
    <TableToolbar
      locked={isLocked(item.node)}
      table={table}
      selection={cells?.nodeId === item.id ? cells.selection : null}
      onChange={(command) => changeTable(canvas, item.id, command)}
      onDuplicate={() => duplicateSelection(canvas)}
      onDelete={() => removeSelection(canvas)}
      onToggleLock={() => toggleLock(canvas)}
    />
  );
}

interface FloatingProps {
  bounds: Rect;
  above: number;
  below: number;
  children: React.ReactNode;
}

/**
 * Places the toolbar above the selection, or below it if there is no space. It stays inside the window while a part of
 * the selection is visible.
 */
function Floating({ bounds, above, below, children }: FloatingProps) {
  const { x, y, zoom } = useViewport();
  const element = useRef<HTMLDivElement>(null);
  const [size, setSize] = useState({ width: 0, height: 0 });
  useLayoutEffect(() => {
    const toolbar = element.current;
    if (!toolbar) return;
    const measure = () => setSize({ width: toolbar.offsetWidth, height: toolbar.offsetHeight });
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(toolbar);
    // Measure again when another floating element or a side panel appears, because it reduces the available space.
    const arrivals = new MutationObserver(measure);
    if (toolbar.parentElement) {
      observer.observe(toolbar.parentElement);
      arrivals.observe(toolbar.parentElement, { childList: true });
    }
    return () => {
      observer.disconnect();
      arrivals.disconnect();
    };
  }, []);
  // With Shift, the user selects further items. The toolbar may have just appeared over the next one, and its "Delete"
  // would remove the selection.
  useEffect(() => {
    const letThrough = ({ shiftKey }: PointerEvent | KeyboardEvent) =>
      element.current?.toggleAttribute('data-let-through', shiftKey);
    addEventListener('pointermove', letThrough);
    addEventListener('keyup', letThrough);
    return () => {
      removeEventListener('pointermove', letThrough);
      removeEventListener('keyup', letThrough);
    };
  }, []);
  const parent = element.current?.parentElement;
  const room = parent?.getBoundingClientRect() ?? { x: 0, y: 0, width: innerWidth, height: innerHeight };
  const rail = parent?.querySelector('[data-tool-rail]')?.getBoundingClientRect();
  const [top, bottom] = [bounds.y * zoom + y, (bounds.y + bounds.height) * zoom + y];
  const [start, end] = [bounds.x * zoom + x, (bounds.x + bounds.width) * zoom + x];
  const middle = (start + end) / 2;
  const dock = parent?.querySelector('[data-dock]')?.getBoundingClientRect();
  const zoomControl = parent?.querySelector('[data-zoom-control]')?.getBoundingClientRect();
  const centered = Math.min(room.width - size.width - EDGE, middle - size.width / 2);
  // In a small window, the tool rail may push the toolbar to the right.
  const besideTools = rail ? rail.right - room.x + EDGE : EDGE;
  const farthestRight = Math.max(centered, besideTools) + size.width;
  const isOverZoomControl = zoomControl && farthestRight > zoomControl.left - room.x - EDGE;
  const floor = Math.min(
    room.height,
    ...[dock, isOverZoomControl && zoomControl].flatMap((box) => (box ? box.top - room.y : [])),
  );
  const isInWindow = bottom > 0 && top < room.height && end > 0 && start < room.width;
  const wanted = top - size.height - above >= TOP_EDGE ? top - size.height - above : bottom + below;
  const placed = Math.max(TOP_EDGE, Math.min(floor - size.height - EDGE, wanted));
  const isBesideTools = rail && placed + size.height > rail.top - room.y - EDGE && placed < rail.bottom - room.y + EDGE;
  const leftEdge = isBesideTools ? besideTools : EDGE;
  const left = Math.max(leftEdge, centered);
  return (
    <div
      ref={element}
      className={styles.floating}
      style={{
        // While a side panel is open, a long toolbar needs a second row.
        maxWidth: room.width - besideTools - EDGE,
        translate: `${Math.round(left)}px ${Math.round(placed)}px`,
        visibility: size.width && isInWindow ? undefined : 'hidden',
      }}
    >
      {children}
    </div>
  );
}
