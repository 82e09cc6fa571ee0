import { Menu } from '@mantine/core';
import { ChevronDown } from 'lucide-react';
import { Suspense, useEffect, useState } from 'react';
import { useStore } from 'zustand';
import { textOf } from '../../locales/index.ts';
import { ErrorBoundary } from '../../platform/errors/ErrorBoundary.tsx';
import { Button, Popover, useEscape } from '../../ui/index.ts';
import { type ActionGroup, actionContextOf, MENU_GROUPS } from '../actions/boardAction.ts';
import { useBoardView, useCanvas, useCanvasState } from '../canvas/CanvasContext.ts';
import { ActionSections, offeredActions } from '../menu/ActionEntries.tsx';
import styles from './ActionButtons.module.css';
import { actionSettings, closeActionSettings } from './actionSettings.ts';

/** Moves a panel sideways into view, because a high one fits neither above nor below the toolbar in a low window. */
const IN_VIEW = { flip: { flipAlignment: false }, shift: { crossAxis: true, padding: 8 } };

/** A button that opens a menu of actions. If an action needs settings first, they replace the menu. */
export function ActionMenuButton({ group }: { group: ActionGroup }) {
  const canvas = useCanvas();
  // Rerender when the selection or the board changes, because the actions depend on both.
  useCanvasState(({ selection }) => selection);
  useBoardView((view) => view);
  const [open, setOpen] = useState(false);
  const Settings = useStore(actionSettings, (state) => state.Settings);
  useEscape(Settings !== null, closeActionSettings);
  useEffect(() => closeActionSettings, []);
  const context = actionContextOf(canvas);
  const actions = offeredActions(group, context);
  const menu = MENU_GROUPS[group];
  const [item] = context.items;
  if (!menu || !actions.length) return null;
  return (
    <Popover
      position="top"
      opened={Settings !== null}
      onChange={(isOpen) => !isOpen && closeActionSettings()}
      withRoles={false}
      middlewares={IN_VIEW}
    >
      <Popover.Target>
        <span className={styles.menu}>
          <Menu opened={open} onChange={setOpen} position="top-start" offset={8} middlewares={IN_VIEW}>
            <Menu.Target>
              <Button variant="quiet" icon={menu.icon}>
                {textOf(menu.label)}
                <ChevronDown size={14} strokeWidth={1.6} aria-hidden />
              </Button>
            </Menu.Target>
            <Menu.Dropdown miw={200} data-own-pointer>
              <ActionSections actions={actions} context={context} />
            </Menu.Dropdown>
          </Menu>
        </span>
      </Popover.Target>
      <Popover.Dropdown>
        {Settings && item && (
          <ErrorBoundary screen="board-toolbar" fallback={null}>
            <Suspense fallback={null}>
              <Settings key={item.id} item={item} close={closeActionSettings} />
            </Suspense>
          </ErrorBoundary>
        )}
      </Popover.Dropdown>
    </Popover>
  );
}
