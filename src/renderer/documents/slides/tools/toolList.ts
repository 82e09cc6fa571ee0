/** All tools of the workspace, with their group, shortcut and behavior. */
import {
  ArrowUpRight,
  BoxSelect,
  Circle,
  CircleDashed,
  Cloud,
  Diamond,
  Eraser,
  Hand,
  Hash,
  Image,
  type LucideIcon,
  MapPin,
  MessageCircle,
  MessageSquareText,
  MousePointer2,
  PaintBucket,
  Pencil,
  Pentagon,
  Ruler,
  Scaling,
  Slash,
  Spline,
  Square,
  Squircle,
  Stamp,
  Table,
  TableProperties,
  Triangle,
  Type,
  UserRound,
  VectorSquare,
} from 'lucide-react';

export const TOOL_GROUPS = [
  { id: 'select', tools: ['select'] },
  { id: 'hand', tools: ['hand'] },
  { id: 'pen', tools: ['pen'] },
  { id: 'eraser', tools: ['eraser'] },
  { id: 'text', tools: ['text'] },
  { id: 'shapes', tools: ['rect', 'roundRect', 'ellipse', 'triangle', 'diamond'] },
  { id: 'lines', tools: ['line', 'arrow', 'arc'] },
  { id: 'insert', tools: ['picture', 'table', 'bubble', 'figure'] },
  { id: 'areas', tools: ['magicWand', 'marqueeRect', 'marqueeEllipse', 'polygon'] },
  { id: 'measure', tools: ['length', 'area', 'count', 'legend', 'calibrate'] },
  { id: 'review', tools: ['pin', 'callout', 'stamp', 'cloud'] },
] as const;

export type ToolGroup = (typeof TOOL_GROUPS)[number];
export type ToolId = ToolGroup['tools'][number];

/** No letter may choose another kind of tool than on boards, because users switch between both all the time. */
export const TOOL_LOOKS: Readonly<Record<ToolId, { icon: LucideIcon; key?: string }>> = {
  select: { icon: MousePointer2, key: 'V' },
  hand: { icon: Hand, key: 'H' },
  pen: { icon: Pencil, key: 'P' },
  eraser: { icon: Eraser, key: 'E' },
  text: { icon: Type, key: 'T' },
  rect: { icon: Square, key: 'R' },
  roundRect: { icon: Squircle },
  ellipse: { icon: Circle, key: 'O' },
  triangle: { icon: Triangle },
  diamond: { icon: Diamond },
  line: { icon: Slash, key: 'L' },
  arrow: { icon: ArrowUpRight, key: 'Shift+L' },
  arc: { icon: Spline },
  picture: { icon: Image, key: 'I' },
  table: { icon: Table, key: 'B' },
  bubble: { icon: MessageCircle, key: 'S' },
  figure: { icon: UserRound, key: 'Y' },
  marqueeRect: { icon: BoxSelect },
  marqueeEllipse: { icon: CircleDashed },
  polygon: { icon: Pentagon },
  magicWand: { icon: PaintBucket, key: 'W' },
  calibrate: { icon: Scaling, key: 'K' },
  length: { icon: Ruler, key: 'M' },
  area: { icon: VectorSquare, key: 'Shift+M' },
  count: { icon: Hash },
  legend: { icon: TableProperties },
  pin: { icon: MapPin, key: 'Shift+C' },
  callout: { icon: MessageSquareText, key: 'C' },
  stamp: { icon: Stamp },
  cloud: { icon: Cloud, key: 'U' },
};

export function toolForKey(key: string, withShift: boolean): ToolId | undefined {
  const wanted = (withShift ? 'Shift+' : '') + key.toUpperCase();
  return (Object.keys(TOOL_LOOKS) as ToolId[]).find((tool) => TOOL_LOOKS[tool].key === wanted);
}
