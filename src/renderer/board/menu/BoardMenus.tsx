/*
 * Shows one menu at the point stored in the canvas state, either for the selection or for the
 * board. The state decides which menu is open, and closing means setting that entry to null
 * through showMenu. The action groups are chosen here, and ActionEntries fills them.
 */
import { Menu } from '@mantine/core';
import { useEffect } from 'react';
import { type ActionGroup, actionContextOf } from '../actions/boardAction.ts';
import { useCanvas, useCanvasState } from '../canvas/CanvasContext.ts';
import { ActionEntries } from './ActionEntries.tsx';
import { dismissMenusOnOutsideClick } from './menuDismissal.ts';

const NODE_MENU: readonly ActionGroup[] = ['edit', 'file', 'ai', 'clipboard', 'arrange', 'layer', 'keep', 'tail'];
/**
 * Replaces the node menu while table cells are selected: it adds the table group and omits ai,
 * arrange and layer.
 */
const CELL_MENU: readonly ActionGroup[] = ['edit', 'file', 'clipboard', 'table', 'keep', 'tail'];
const CANVAS_MENU: readonly ActionGroup[] = ['clipboard', 'board', 'history'];

/** The context menus of the selection and of the board. */
export function BoardMenus() {
  const canvas = useCanvas();
  const { contextMenu, canvasMenu } = useCanvasState(({ menus }) => menus);
  // Clicks outside are handled by this listener, which is why the menu's own outside click is
  // turned off. The effect must stay above the early return, since hooks have to run on every
  // render.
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
  // If both entries are set, the context menu takes precedence, and close clears the one that is
  // shown.
  const place = contextMenu ?? canvasMenu;
  if (!place) return null;
  const close = () => canvas.showMenu(contextMenu ? 'contextMenu' : 'canvasMenu', null);
  const context = actionContextOf(canvas);
  const nodeMenu = canvas.state.getState().cells ? CELL_MENU : NODE_MENU;
  return (
    <Menu
      opened
      onChange={(open) => !open && close()}
      closeOnClickOutside={false}
      position="bottom-start"
      offset={2}
      // Move a long menu up instead of letting it extend below the window.
      middlewares={{ flip: false, shift: { crossAxis: true, padding: 8 } }}
    >
      <Menu.Target>
        <span style={{ position: 'fixed', left: place.x, top: place.y }} />
      </Menu.Target>
      <Menu.Dropdown miw={200} data-menu="true">
        <ActionEntries groups={contextMenu ? nodeMenu : CANVAS_MENU} context={context} />
      </Menu.Dropdown>
    </Menu>
  );
}
