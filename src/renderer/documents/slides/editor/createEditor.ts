/**
 * The state of the editor around the canvas: the selected tool and its style, the selection, and the text that is being
 * edited.
 */
import { type FabricObject, IText, PencilBrush, type TPointerEventInfo } from 'fabric';
import { createStore } from 'zustand';
import type { TableSelection } from '../../../../shared/board/table/tableModel.ts';
import type { FigureLook } from '../../../../shared/drawing/figures.ts';
import type { PlanLine } from '../canvas/plans.ts';
import type { SlideCanvas } from '../canvas/slideCanvas.ts';
import type { MeasureTexts } from '../objects/measures.ts';
import type { StampKind } from '../objects/reviewMarks.ts';
import { ellipsePoints, rectanglePoints } from '../objects/shapes.ts';
import { DEFAULT_STYLE, dashArrayOf, type MarkupStyle } from '../objects/style.ts';
import {
  areaTool,
  bubbleTool,
  cloudTool,
  figureTool,
  lineTool,
  pinTool,
  shapeTool,
  stampTool,
  tableTool,
  textTool,
} from '../tools/drawingTools.ts';
import { brushCursor, eraserRadius, eraserTool } from '../tools/eraser.ts';
import { magicWandTool } from '../tools/magicWand.ts';
import { calibrateTool, legendTool, measureTool, polygonTool } from '../tools/measureTools.ts';
import type { MeasureProblem, ToolContext, ToolEvent, ToolRun } from '../tools/toolContext.ts';
import type { ToolId } from '../tools/toolList.ts';
import { type SelectionRecord, selectionRecordOf } from './selectionRecord.ts';
import { createTextEditing, type OpenText } from './textEditing.ts';

export interface EditorState {
  tool: ToolId;
  style: MarkupStyle;
  stampKind: StampKind;
  /** The look of the next person or vehicle. */
  figure: FigureLook;
  selection: SelectionRecord | null;
  /** The selected cells of the selected table. */
  cells: TableSelection | null;
  zoom: number;
  canUndo: boolean;
  canRedo: boolean;
  openText: OpenText | null;
  /** The line that the user has drawn to set the scale, until its real length is entered. */
  calibrating: PlanLine | null;
}

export interface EditorPorts {
  words: () => MeasureTexts;
  stampLabel: (kind: StampKind) => string;
  author: () => string;
  numberBase: () => number;
  choosePicture: () => void;
  /** Called if the user can't measure. */
  onMeasureProblem?: (reason: MeasureProblem) => void;
}

export function createEditor(surface: SlideCanvas, ports: EditorPorts) {
  const { canvas } = surface;
  const store = createStore<EditorState>(() => ({
    tool: 'select',
    style: DEFAULT_STYLE,
    stampKind: 'approved',
    figure: { type: 'standing', facing: 'front', occlusion: [] },
    selection: null,
    cells: null,
    zoom: 1,
    canUndo: false,
    canRedo: false,
    openText: null,
    calibrating: null,
  }));
  const get = store.getState;
  let draft: FabricObject | null = null;
  let run: ToolRun = {};
  let panFrom: { x: number; y: number } | null = null;
  let isSpaceHeld = false;
  const texts = createTextEditing(surface, store);

  const context: ToolContext = {
    surface,
    style: () => get().style,
    stampKind: () => get().stampKind,
    figure: () => get().figure,
    stampLabel: ports.stampLabel,
    author: ports.author,
    numberBase: ports.numberBase,
    chooseTool,
    edit: texts.edit,
    calibrate: (line) => store.setState({ calibrating: line }),
    warn: (reason) => ports.onMeasureProblem?.(reason),
    preview(object) {
      if (draft) canvas.remove(draft);
      draft = object;
      if (object) {
        object.set({ sornDraft: true, selectable: false, evented: false, excludeFromExport: true });
        canvas.add(object);
      }
      // Undo also removes the last point of an unfinished measure.
      store.setState({ canUndo: object !== null || surface.canUndo() });
      canvas.requestRenderAll();
    },
  };

  /** The master page is shown on pages with different scales. A dimension would be wrong on some of them. */
  const isMeasuringMaster = (tool: ToolId) => surface.page()?.isMaster === true && NEEDS_SCALE.includes(tool);
  const isAvailable = (tool: ToolId) =>
    !isDrawingTool(tool) || (surface.page()?.isReadOnly === false && !isMeasuringMaster(tool));

  function toolRun(tool: ToolId): ToolRun {
    switch (tool) {
      case 'eraser':
        return eraserTool(context);
      case 'text':
        return textTool(context);
      case 'rect':
      case 'roundRect':
      case 'ellipse':
      case 'triangle':
      case 'diamond':
        return shapeTool(context, tool);
      case 'line':
      case 'arrow':
      case 'arc':
        return lineTool(context, tool);
      case 'table':
        return tableTool(context);
      case 'bubble':
        return bubbleTool(context, false);
      case 'callout':
        return bubbleTool(context, true);
      case 'marqueeRect':
        return areaTool(context, rectanglePoints);
      case 'marqueeEllipse':
        return areaTool(context, ellipsePoints);
      case 'polygon':
        return polygonTool(context);
      case 'magicWand':
        return magicWandTool(context);
      case 'calibrate':
        return calibrateTool(context);
      case 'length':
      case 'area':
      case 'count':
        return measureTool(context, tool, ports.words);
      case 'legend':
        return legendTool(context, ports.words);
      case 'pin':
        return pinTool(context);
      case 'stamp':
        return stampTool(context);
      case 'figure':
        return figureTool(context);
      case 'cloud':
        return cloudTool(context);
      default:
        return {};
    }
  }

  /** Returns false if the user was not drawing. */
  const stopDrawing = () => (run.leave ?? run.cancel)?.() ?? false;

  function chooseTool(tool: ToolId): void {
    stopDrawing();
    if (tool === 'picture') ports.choosePicture();
    const chosen = isAvailable(tool) && tool !== 'picture' ? tool : 'select';
    if (isMeasuringMaster(tool)) context.warn('measures.onMaster');
    run = toolRun(chosen);
    if (chosen !== 'select') canvas.discardActiveObject();
    store.setState({ tool: chosen });
    applyMode();
  }

  /** Objects can only be selected with the selection tool. All other tools draw over them. */
  function applyMode(): void {
    const { tool, style } = get();
    const isPicking = tool === 'select' && !isSpaceHeld;
    canvas.selection = isPicking;
    canvas.skipTargetFind = !isPicking;
    canvas.isDrawingMode = tool === 'pen' && !isSpaceHeld;
    const cursor = isSpaceHeld || tool === 'hand' ? 'grab' : tool === 'eraser' ? eraserCursor() : 'crosshair';
    canvas.defaultCursor = isPicking ? 'default' : cursor;
    canvas.setCursor(canvas.defaultCursor);
    if (tool === 'pen') {
      const brush = new PencilBrush(canvas);
      brush.color = style.color;
      brush.width = style.strokeWidth;
      brush.strokeDashArray = dashArrayOf(style.dash, style.strokeWidth);
      brush.decimate = 2 / canvas.getZoom();
      canvas.freeDrawingBrush = brush;
      canvas.freeDrawingCursor = brushCursor((style.strokeWidth * canvas.getZoom()) / 2);
    }
    canvas.requestRenderAll();
  }

  const eraserCursor = () => brushCursor(eraserRadius(get().style.strokeWidth));

  // Pointer

  const eventOf = ({ scenePoint, e }: TPointerEventInfo): ToolEvent => ({
    point: { x: scenePoint.x, y: scenePoint.y },
    shift: e.shiftKey,
    alt: e.altKey,
  });
  const isPanning = (e: object) => isSpaceHeld || get().tool === 'hand' || ('button' in e && e.button === 1);

  canvas.upperCanvasEl.addEventListener('pointerdown', ({ button }) => button !== 1 && texts.close());
  // The middle button only moves the view, so the user can go on typing.
  canvas.upperCanvasEl.addEventListener('mousedown', (event) => event.button === 1 && event.preventDefault());
  canvas.on('mouse:down', (info) => {
    const { e, viewportPoint } = info;
    if (isPanning(e)) {
      panFrom = viewportPoint;
      canvas.setCursor('grabbing');
    } else if (!('button' in e) || e.button === 0) {
      run.down?.(eventOf(info));
    }
  });
  canvas.on('mouse:move', (info) => {
    if (panFrom) {
      surface.view.pan(info.viewportPoint.x - panFrom.x, info.viewportPoint.y - panFrom.y);
      panFrom = info.viewportPoint;
    } else run.move?.(eventOf(info));
  });
  canvas.on('mouse:up', (info) => {
    const { e } = info;
    if (panFrom) panFrom = null;
    else if (!('button' in e) || e.button === 0) run.up?.(eventOf(info));
  });
  canvas.on('mouse:dblclick', (info) => {
    if (get().tool !== 'select') run.doubleClick?.(eventOf(info));
    else if (info.target && !(info.target instanceof IText)) texts.edit(info.target, info.scenePoint);
  });
  canvas.on('path:created', ({ path }) => {
    canvas.remove(path);
    path.set({ sornTool: 'pen', opacity: get().style.opacity, strokeUniform: true });
    surface.add(path);
    surface.commit();
  });

  return {
    store,
    chooseTool,
    editText: texts.edit,
    typeText: texts.type,
    applyText: texts.apply,
    closeText: texts.close,
    moveCell: texts.moveCell,
    changeTable: texts.changeSelectedTable,
    pasteCells: texts.pasteCells,
    setStyle(style: Partial<MarkupStyle>): void {
      store.setState({ style: { ...get().style, ...style } });
      applyMode();
    },
    /** Selects the object under the pointer for the context menu, unless it is already part of the selection. */
    selectForMenu(event: MouseEvent): void {
      const { target } = canvas.findTarget(event);
      if (target && target !== canvas.getActiveObject()) surface.select([target]);
    },
    holdSpace(held: boolean): void {
      if (isSpaceHeld === held) return;
      isSpaceHeld = held;
      applyMode();
    },
    finish: () => run.finish?.(),
    undoPoint: () => run.undo?.() ?? false,
    /** Call it before the page is saved and closed. */
    keepDrawing: () => run.leave?.(),
    /** Call it when another page is opened. Its first point would otherwise be connected with those of the last page. */
    dropDrawing: () => void run.cancel?.(),
    /** Call it when a page is on the canvas. On a read-only page, drawings would vanish with the next reload. */
    followAccess(): void {
      const { tool } = get();
      if (isAvailable(tool)) return;
      run.cancel?.();
      store.setState({ calibrating: null });
      chooseTool(tool);
    },
    /** Handles Escape: ends the drawing or the open text, else returns to the selection tool, else clears the selection. */
    cancel(): void {
      if (stopDrawing() || texts.close() || surface.endTextEditing()) return;
      if (get().tool === 'select') surface.select([]);
      else chooseTool('select');
    },
    /** Updates the state from the canvas. */
    refresh(): void {
      const objects = surface.selected();
      const { selection: before, cells } = get();
      const selection = selectionRecordOf(objects);
      // If another object is added to the selection, its id is still that of the table. Delete would then only clear the
      // cells that were selected before.
      const isOther = selection?.id !== before?.id || selection?.count !== before?.count;
      const table = objects[0]?.sornTable;
      // Undo can remove the selected rows or columns. The next change would then reach the last cells of the table.
      const isRemoved = table && cells && (cells.endRow >= table.rows || cells.endColumn >= table.columns);
      store.setState({
        selection,
        ...((isOther || isRemoved) && { cells: null }),
        canUndo: surface.canUndo(),
        canRedo: surface.canRedo(),
      });
      texts.showField();
    },
    followView(): void {
      store.setState({ zoom: canvas.getZoom() });
      texts.showField();
    },
  };
}

const NEEDS_SCALE: readonly ToolId[] = ['length', 'area', 'calibrate'];
const isDrawingTool = (tool: ToolId) => tool !== 'select' && tool !== 'hand';
