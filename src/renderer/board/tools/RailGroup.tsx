import { Menu } from '@mantine/core';
import { useState } from 'react';
import { textOf } from '../../locales/index.ts';
import { Shortcut } from '../../ui/index.ts';
import type { BoardTool } from './boardTool.ts';
import { RailButton } from './RailButton.tsx';
import type { ToolGroup, ToolGroupId } from './toolGroups.ts';

interface RailGroupProps {
  id: ToolGroupId;
  group: ToolGroup;
  tools: readonly BoardTool[];
  chosen: BoardTool | undefined;
  compact: boolean;
  onPick: (tool: BoardTool) => void;
}

/** An entry of the tool rail that opens a menu of tools. */
export function RailGroup({ id, group, tools, chosen, compact, onPick }: RailGroupProps) {
  const [open, setOpen] = useState(false);
  return (
    <Menu opened={open} onChange={setOpen} position="right-start" offset={15}>
      <Menu.Target>
        <RailButton
          id={id}
          label={textOf(group.label)}
          icon={group.icon}
          compact={compact}
          aria-pressed={chosen?.group === id}
        />
      </Menu.Target>
      <Menu.Dropdown miw={200} data-own-pointer>
        {tools.map((tool) => (
          <Menu.Item
            key={tool.id}
            leftSection={<tool.icon size={16} strokeWidth={1.6} aria-hidden />}
            rightSection={tool.shortcut && <Shortcut keys={tool.shortcut} plain />}
            onClick={() => onPick(tool)}
          >
            {textOf(tool.label)}
          </Menu.Item>
        ))}
      </Menu.Dropdown>
    </Menu>
  );
}
