/*
 * Builds the vertical toolbar with one button for each tool group. The active tool is in the
 * editor store, while each button keeps its own last choice in local state. Choosing a tool
 * updates both, so the button still shows that tool after another group becomes active.
 */
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { ActionMenu, IconButton } from '../../../ui/index.ts';
import { TOOL_GROUPS, TOOL_LOOKS, type ToolGroup, type ToolId } from '../tools/toolList.ts';
import { useEditor, useSlides, useWorkspace } from '../workspaceContext.ts';
import styles from './Workspace.module.css';

/** Each group shows its last used tool. A menu lists all of its tools. */
export function ToolRail() {
  const { t } = useTranslation('markup');
  // Without editing access, only the groups "hand" and "select" stay enabled.
  const canEdit = useSlides(({ access }) => access === 'editing');
  return (
    <div className={styles.rail} role="toolbar" aria-orientation="vertical" aria-label={t('tools.label')}>
      {TOOL_GROUPS.map((group) => (
        <ToolButton key={group.id} group={group} disabled={!canEdit && group.id !== 'hand' && group.id !== 'select'} />
      ))}
    </div>
  );
}

function ToolButton({ group, disabled }: { group: ToolGroup; disabled: boolean }) {
  const { t } = useTranslation('markup');
  const { editor } = useWorkspace();
  const tool = useEditor((state) => state.tool);
  const tools: readonly ToolId[] = group.tools;
  const [last, setLast] = useState<ToolId>(group.tools[0]);
  const isCurrent = tools.includes(tool);
  // The store comes first, so a tool of this group that was activated elsewhere, for example with
  // a key, also appears on the button.
  const shown = isCurrent ? tool : last;
  const { icon, key } = TOOL_LOOKS[shown];
  const choose = (chosen: ToolId) => {
    setLast(chosen);
    editor.chooseTool(chosen);
  };
  // A group with one tool needs no menu, so a click chooses the tool directly.
  if (tools.length === 1) {
    return (
      <IconButton
        icon={icon}
        label={t(`tools.${shown}`)}
        {...(key && { shortcut: key })}
        pressed={isCurrent}
        disabled={disabled}
        tipSide="right"
        onClick={() => choose(shown)}
      />
    );
  }
  // The menu has one section with all tools of the group, including the one that the button shows.
  // Tools without a key get no shortcut property at all, instead of an undefined one.
  const groups = () => [
    {
      heading: t(`tools.${group.id}`),
      entries: tools.map((id) => ({
        label: t(`tools.${id}`),
        icon: TOOL_LOOKS[id].icon,
        ...(TOOL_LOOKS[id].key && { shortcut: TOOL_LOOKS[id].key }),
        run: () => choose(id),
      })),
    },
  ];
  return (
    <ActionMenu groups={groups} align="start">
      <IconButton
        icon={icon}
        label={t(`tools.${group.id}`)}
        pressed={isCurrent}
        disabled={disabled}
        tipSide="right"
        className={styles.group ?? ''}
      />
    </ActionMenu>
  );
}
