import type { FabricObject, XY } from 'fabric';
import type { SlideCanvas } from '../canvas/slideCanvas.ts';
import type { StampKind } from '../objects/reviewMarks.ts';
import type { MarkupStyle } from '../objects/style.ts';
import type { ToolId } from './toolList.ts';

export interface ToolEvent {
  /** On the page. */
  point: XY;
  shift: boolean;
  alt: boolean;
}

/** What a tool does with the pointer while it is chosen. */
export interface ToolRun {
  down?(event: ToolEvent): void;
  move?(event: ToolEvent): void;
  up?(event: ToolEvent): void;
  doubleClick?(event: ToolEvent): void;
  /** Enter: what is being drawn point by point is complete. */
  finish?(): void;
  /** Answers false when nothing was being drawn. */
  cancel?(): boolean;
}

export interface ToolContext {
  surface: SlideCanvas;
  style: () => MarkupStyle;
  stampKind: () => StampKind;
  stampLabel: (kind: StampKind) => string;
  author: () => string;
  /** The highest number that a mark of this page has ever had. */
  numberBase: () => number;
  /** Shows an unfinished object in place of the one before. */
  preview: (object: FabricObject | null) => void;
  /** Opens the text of an object. */
  edit: (object: FabricObject) => void;
  /** Asks how long the distance is in reality. */
  calibrate: (length: number) => void;
  chooseTool: (tool: ToolId) => void;
}
