import type { LucideIcon } from 'lucide-react';
import type { ComponentType } from 'react';
import type { TextKey } from '../../locales/index.ts';
import type { BoardCanvasCore } from '../canvas/canvas.ts';
import type { BeginGesture } from '../gestures/gesture.ts';
import type { CreateNode } from '../gestures/placeGesture.ts';
import type { OptionPanelProps } from './ToolOptionPanels.tsx';
import type { ToolGroupId } from './toolGroups.ts';

export interface BoardTool {
  id: string;
  label: TextKey;
  icon: LucideIcon;
  /** The group that shares one entry of the rail. Leave it out only for tools that are used constantly. */
  group?: ToolGroupId;
  /** A single key without modifiers. */
  shortcut?: string;
  /** The gesture that a press on the board starts while the tool is active. */
  gesture?: BeginGesture;
  /**
   * Creates the node that the tool adds; see `placesNode`. On phones the node is added without a press on the board.
   */
  create?: CreateNode;
  cursor?: string;
  /** The settings beside the rail, shown while the tool is active. */
  Options?: ComponentType<OptionPanelProps>;
  /** For commands that run immediately and never become the active tool. */
  run?: (canvas: BoardCanvasCore) => void;
  /** The tool does not change the board, so it also works on read-only boards. */
  readOnly?: true;
  /** Returns false to hide the tool on boards where the account may not use it. */
  isAllowed?: (canvas: BoardCanvasCore) => boolean;
  /** The channel of the desktop program that the tool needs. */
  appOnlyChannel?: string;
}
