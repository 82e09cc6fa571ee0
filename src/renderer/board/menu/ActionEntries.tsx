/*
 * Turns the actions registered on the canvas into menu entries. For each requested group, the
 * offered actions are collected and shown either directly or in a submenu, depending on whether
 * MENU_GROUPS has an entry for the group. Submenus arrange their actions in sections and, with
 * many sections, in columns with sideways keyboard movement. Both paths end in the same entry
 * component, which runs the action with the context that was passed down.
 */
import { Menu } from '@mantine/core';
import { Fragment, type KeyboardEvent } from 'react';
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
import styles from './ActionEntries.module.css';

interface ActionEntriesProps {
  groups: readonly ActionGroup[];
  context: ActionContext;
}

/** Lists the available actions of these groups, with dividers between the groups. */
export function ActionEntries({ groups, context }: ActionEntriesProps) {
  // Empty groups are removed before the index is assigned, so a divider never appears at the top
  // or twice in a row.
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

/**
 * Keeps the order in which the actions are registered, which is therefore the order in the menu
 * and of the sections.
 */
export function offeredActions(group: ActionGroup, context: ActionContext): BoardAction[] {
  return context.canvas.features.actions.filter((action) => action.group === group && isActionOffered(action, context));
}

/** With more sections than this, the menu uses columns, so that it fits into a low window. */
const SECTIONS_IN_ONE_COLUMN = 2;

/** Lists the actions under section headings. Sections are in the order of their first action. */
export function ActionSections({ actions, context }: { actions: readonly BoardAction[]; context: ActionContext }) {
  // Actions without a section share the key undefined and form one group without a heading. Two
  // sections stay in one column, and three switch to columns.
  const sections = [...Map.groupBy(actions, ({ section }) => section)];
  const inColumns = sections.length > SECTIONS_IN_ONE_COLUMN;
  return (
    <div className={inColumns ? styles.columns : undefined} onKeyDownCapture={inColumns ? moveToColumn : undefined}>
      {sections.map(([section, members]) => (
        // biome-ignore lint/a11y/useSemanticElements: a fieldset is for forms
        <div key={section ?? ''} role="group" aria-label={section && textOf(section)}>
          {section && <Menu.Label aria-hidden>{textOf(section)}</Menu.Label>}
          {members.map((action) => (
            <ActionEntry key={action.id} action={action} context={context} />
          ))}
        </div>
      ))}
    </div>
  );
}

/** Left and Right move to the entry in the next column. At the edge, they close the submenu as usual. */
function moveToColumn(event: KeyboardEvent<HTMLElement>): void {
  // Any other key gives undefined and is left to the menu.
  const direction = { ArrowLeft: -1, ArrowRight: 1 }[event.key];
  const from = document.activeElement?.getBoundingClientRect();
  if (!direction || !from) return;
  // Disabled entries are skipped. An entry counts as beside when its left edge is more than half
  // its width away in the chosen direction, which excludes the current column, where the
  // difference is about 0. Of the remaining entries, the one whose top is closest to the focused
  // entry comes first.
  const beside = [...event.currentTarget.querySelectorAll<HTMLElement>('[role="menuitem"]:not([data-disabled])')]
    .map((entry) => ({ entry, box: entry.getBoundingClientRect() }))
    .filter(({ box }) => (box.left - from.left) * direction > box.width / 2)
    .sort((one, other) => Math.abs(one.box.top - from.top) - Math.abs(other.box.top - from.top));
  if (!beside[0]) return;
  // The handler runs in the capture phase, so stopping the event here keeps it from the menu's own
  // key handling, which could otherwise close the submenu.
  event.preventDefault();
  event.stopPropagation();
  beside[0].entry.focus();
}

/**
 * An action that is offered but not possible now stays visible and is disabled. The danger
 * attribute becomes undefined instead of false, because React would write a false data attribute
 * into the page as text.
 */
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
