import type { FabricObject, XY } from 'fabric';
import type { FigureLook } from '../../../../shared/drawing/figures.ts';
import type { PlanLine } from '../canvas/plans.ts';
import type { SlideCanvas } from '../canvas/slideCanvas.ts';
import type { StampKind } from '../objects/reviewMarks.ts';
import type { MarkupStyle } from '../objects/style.ts';
import type { ToolId } from './toolList.ts';

export interface ToolEvent {
  /** In page coordinates. */
  point: XY;
  shift: boolean;
  alt: boolean;
}

/** How a tool reacts to the pointer while it is selected. */
export interface ToolRun {
  down?(event: ToolEvent): void;
  move?(event: ToolEvent): void;
  up?(event: ToolEvent): void;
  doubleClick?(event: ToolEvent): void;
  /** Called for Enter, to finish a drawing that consists of several points. */
  finish?(): void;
  /** Returns false if there was nothing to cancel. */
  cancel?(): boolean;
  /** Removes the last point. Returns false if there was none. */
  undo?(): boolean;
  /**
   * Called instead of `cancel` if the user presses Escape or selects another tool, and before the page is saved and
   * closed. Returns false if there was nothing to keep.
   */
  leave?(): boolean;
}

export interface ToolContext {
  surface: SlideCanvas;
  style: () => MarkupStyle;
  stampKind: () => StampKind;
  figure: () => FigureLook;
  stampLabel: (kind: StampKind) => string;
  author: () => string;
  /** The highest number that a review mark of this page has ever had. */
  numberBase: () => number;
  /** Shows an unfinished object instead of the previous one. */
  preview: (object: FabricObject | null) => void;
  /** Starts editing the text of an object. */
  edit: (object: FabricObject) => void;
  /** Asks for the real length of the line, to set the scale. */
  calibrate: (line: PlanLine) => void;
  chooseTool: (tool: ToolId) => void;
  /** Shows why the user can't measure. */
  warn: (reason: MeasureProblem) => void;
}

/** The keys of the messages. */
export type MeasureProblem = 'measures.crossing' | 'measures.onMaster' | 'scale.otherPlan';
