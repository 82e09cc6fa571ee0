import { Menu } from '@mantine/core';
import { Fragment } from 'react';
import { textOf } from '../../locales/index.ts';
import { Shortcut } from '../../ui/index.ts';
import {
  type ActionContext,
  type ActionGroup,
  type BoardAction,
  isActionOffered,
  isActionPossible,
  MENU_GROUPS,
} from '../actions/boardAction.ts';
import { firstShortcut } from '../keyboard/shortcuts.ts';

interface ActionEntriesProps {
  groups: readonly ActionGroup[];
  context: ActionContext;
}

/** The actions of these groups that mean something just now, parted by lines. */
export function ActionEntries({ groups, context }: ActionEntriesProps) {
  const filled = groups
    .map((group) => ({ group, actions: offeredActions(group, context) }))
    .filter(({ actions }) => actions.length > 0);
  return filled.map(({ group, actions }, index) => {
    const menu = MENU_GROUPS[group];
    return (
      <Fragment key={group}>
        {index > 0 && <Menu.Divider />}
        {menu ? (
          <Menu.Sub>
            <Menu.Sub.Target>
              <Menu.Sub.Item leftSection={<menu.icon size={16} strokeWidth={1.6} aria-hidden />}>
                {textOf(menu.label)}
              </Menu.Sub.Item>
            </Menu.Sub.Target>
            <Menu.Sub.Dropdown miw={200} data-menu="true">
              <ActionSections actions={actions} context={context} />
            </Menu.Sub.Dropdown>
          </Menu.Sub>
        ) : (
          actions.map((action) => <ActionEntry key={action.id} action={action} context={context} />)
        )}
      </Fragment>
    );
  });
}

export function offeredActions(group: ActionGroup, context: ActionContext): BoardAction[] {
  return context.canvas.features.actions.filter((action) => action.group === group && isActionOffered(action, context));
}

/** Under their headings, in the order in which the first action of each comes. */
export function ActionSections({ actions, context }: { actions: readonly BoardAction[]; context: ActionContext }) {
  return [...Map.groupBy(actions, ({ section }) => section)].map(([section, members]) => (
    <Fragment key={section ?? ''}>
      {section && <Menu.Label>{textOf(section)}</Menu.Label>}
      {members.map((action) => (
        <ActionEntry key={action.id} action={action} context={context} />
      ))}
    </Fragment>
  ));
}

function ActionEntry({ action, context }: { action: BoardAction; context: ActionContext }) {
  const { icon: Icon, label, shortcut, danger } = action;
  const keys = firstShortcut(shortcut);
  return (
    <Menu.Item
      onClick={() => action.run(context)}
      disabled={!isActionPossible(action, context)}
      data-danger={danger || undefined}
      leftSection={<Icon size={16} strokeWidth={1.6} aria-hidden />}
      rightSection={keys && <Shortcut keys={keys} plain />}
    >
      {textOf(typeof label === 'function' ? label(context) : label)}
    </Menu.Item>
  );
}
