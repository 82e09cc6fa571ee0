import { Menu } from '@mantine/core';
import { Fragment, useEffect } from 'react';
import { textOf } from '../../locales/index.ts';
import { Shortcut } from '../../ui/index.ts';
import {
  type ActionContext,
  type ActionGroup,
  actionContextOf,
  type BoardAction,
  isActionOffered,
  isActionPossible,
} from '../actions/boardAction.ts';
import { useCanvas, useCanvasState } from '../canvas/CanvasContext.ts';
import { firstShortcut } from '../keyboard/shortcuts.ts';
import { dismissMenusOnOutsideClick } from './menuDismissal.ts';

const NODE_MENU: readonly ActionGroup[] = ['edit', 'clipboard', 'arrange', 'layer', 'keep', 'tail'];
const CELL_MENU: readonly ActionGroup[] = ['edit', 'clipboard', 'table', 'keep', 'tail'];
const CANVAS_MENU: readonly ActionGroup[] = ['clipboard', 'board', 'history'];

/** The menu of what is selected, and that of the board itself. */
export function BoardMenus() {
  const canvas = useCanvas();
  const { contextMenu, canvasMenu } = useCanvasState(({ menus }) => menus);
  useEffect(
    () =>
      dismissMenusOnOutsideClick({
        contextMenu: () => canvas.state.getState().menus.contextMenu,
        canvasMenu: () => canvas.state.getState().menus.canvasMenu,
        setContextMenu: () => canvas.showMenu('contextMenu', null),
        setCanvasMenu: () => canvas.showMenu('canvasMenu', null),
      }),
    [canvas],
  );
  const place = contextMenu ?? canvasMenu;
  if (!place) return null;
  const close = () => canvas.showMenu(contextMenu ? 'contextMenu' : 'canvasMenu', null);
  const context = actionContextOf(canvas);
  const nodeMenu = canvas.state.getState().cells ? CELL_MENU : NODE_MENU;
  return (
    <Menu opened onChange={(open) => !open && close()} closeOnClickOutside={false} position="bottom-start" offset={2}>
      <Menu.Target>
        <span style={{ position: 'fixed', left: place.x, top: place.y }} />
      </Menu.Target>
      <Menu.Dropdown miw={200} data-menu="true">
        <Groups groups={contextMenu ? nodeMenu : CANVAS_MENU} context={context} />
      </Menu.Dropdown>
    </Menu>
  );
}

function Groups({ groups, context }: { groups: readonly ActionGroup[]; context: ActionContext }) {
  const filled = groups
    .map((group) =>
      context.canvas.features.actions.filter((action) => action.group === group && isActionOffered(action, context)),
    )
    .filter((actions) => actions.length > 0);
  return filled.map((actions, index) => (
    <Fragment key={actions[0]?.id}>
      {index > 0 && <Menu.Divider />}
      {actions.map((action) => (
        <Entry key={action.id} action={action} context={context} />
      ))}
    </Fragment>
  ));
}

function Entry({ action, context }: { action: BoardAction; context: ActionContext }) {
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
