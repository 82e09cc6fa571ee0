/**
 * The groups of the tool rail. Tools of one group share an entry, so that features can add tools without making the
 * rail longer.
 */
import { LibraryBig, type LucideIcon, Pencil, Plus, Sparkles } from 'lucide-react';
import type { TextKey } from '../../locales/index.ts';
import type { BoardTool } from './boardTool.ts';

export interface ToolGroup {
  label: TextKey;
  icon: LucideIcon;
  /**
   * A click activates the last used tool of the group, and the others are shown beside the rail. Without it, a click
   * opens a menu of the tools.
   */
  picksUpLast?: true;
}

export const TOOL_GROUPS = {
  draw: { label: 'canvas:toolGroups.draw', icon: Pencil, picksUpLast: true },
  insert: { label: 'canvas:toolGroups.insert', icon: Plus },
  library: { label: 'canvas:toolGroups.library', icon: LibraryBig },
  ai: { label: 'canvas:toolGroups.ai', icon: Sparkles },
} as const satisfies Record<string, ToolGroup>;

export type ToolGroupId = keyof typeof TOOL_GROUPS;

/** A group with a single tool is shown as that tool. */
export type RailEntry = { id: string; tool: BoardTool } | { id: ToolGroupId; group: ToolGroup; tools: BoardTool[] };

/** The position of a group is that of its first tool. */
export function railEntries(tools: readonly BoardTool[]): RailEntry[] {
  return tools.flatMap((tool): RailEntry[] => {
    const members = tool.group ? tools.filter(({ group }) => group === tool.group) : [tool];
    if (members[0] !== tool) return [];
    if (!tool.group || members.length === 1) return [{ id: tool.id, tool }];
    return [{ id: tool.group, group: TOOL_GROUPS[tool.group], tools: members }];
  });
}
