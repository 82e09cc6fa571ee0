import type { LucideIcon } from 'lucide-react';
import type { ComponentType } from 'react';
import type { TextKey } from '../../locales/index.ts';
import type { BoardCanvasCore } from '../canvas/canvas.ts';
import type { BeginGesture } from '../gestures/gesture.ts';
import type { CreateNode } from '../gestures/placeGesture.ts';
import type { ToolGroupId } from './toolGroups.ts';

export interface BoardTool {
  id: string;
  label: TextKey;
  icon: LucideIcon;
  /** Shares an entry of the rail with the other tools of this group. Leave it out only for what is used all the time. */
  group?: ToolGroupId;
  /** One key, pressed without others. */
  shortcut?: string;
  /** What a press on the board begins while the tool is chosen. */
  gesture?: BeginGesture;
  /** The node that the tool puts on the board; see `placesNode`. On phones it is added without a press on the board. */
  create?: CreateNode;
  cursor?: string;
  /** Shown beside the rail while the tool is chosen. */
  Options?: ComponentType;
  /** For a tool that does its work at once and is never chosen. */
  run?: (canvas: BoardCanvasCore) => void;
  /** Only looks, so it works on boards that may not be changed. */
  readOnly?: true;
  /** False hides the tool on boards where the account may not use it. */
  isAllowed?: (canvas: BoardCanvasCore) => boolean;
  /** The tool works through this channel of the program. */
  appOnlyChannel?: string;
}
