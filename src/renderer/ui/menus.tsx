import { Menu } from '@mantine/core';
import { Check, type LucideIcon } from 'lucide-react';
import { Fragment, type ReactNode, useState } from 'react';
import { Shortcut } from './Shortcut.tsx';

export interface MenuAction {
  label: string;
  run: () => void;
  icon?: LucideIcon;
  /** In the format of `Shortcut`. The menu only displays it. */
  shortcut?: string;
  danger?: boolean;
  disabled?: boolean;
  /** For one of several options: the current one has a check mark. */
  checked?: boolean;
}

export interface MenuGroup {
  heading?: string;
  entries: (MenuAction | false | undefined)[];
}

interface MenuProps {
  /** Groups are separated by a line. The function is called whenever the menu opens. */
  groups: () => MenuGroup[];
  /** The element that opens the menu. */
  children: ReactNode;
  disabled?: boolean;
}

/**
 * Makes a menu scroll if it is longer than the space beside its button. Otherwise the whole page would scroll. If it fits
 * neither below nor above, it opens where there is more space, because only a few pixels may be left below.
 */
const SCROLLING = { flip: { fallbackStrategy: 'bestFit' }, size: { padding: 8 } } as const;
const DROPDOWN = { miw: 180, style: { overflowY: 'auto' } } as const;

/** A menu that opens below a button. */
export function ActionMenu({ groups, children, align = 'end' }: MenuProps & { align?: 'start' | 'end' }) {
  const [open, setOpen] = useState(false);
  return (
    <Menu opened={open} onChange={setOpen} position={`bottom-${align}`} middlewares={SCROLLING}>
      <Menu.Target>{children}</Menu.Target>
      <Menu.Dropdown {...DROPDOWN}>{open && <Groups groups={groups()} />}</Menu.Dropdown>
    </Menu>
  );
}

/** The same menu at the pointer, opened by a right click or the menu key. */
export function ContextMenu({ groups, children, disabled = false }: MenuProps) {
  const [open, setOpen] = useState(false);
  return (
    <Menu opened={open} onChange={setOpen} position="bottom-start" middlewares={SCROLLING}>
      <Menu.ContextMenu disabled={disabled}>{children}</Menu.ContextMenu>
      <Menu.Dropdown {...DROPDOWN}>{open && <Groups groups={groups()} />}</Menu.Dropdown>
    </Menu>
  );
}

/** Where a menu opens, and which element gets the focus when it closes. */
export interface MenuAnchor {
  x: number;
  y: number;
  /**
   * The height of the button that opened the menu. If there is no space below the button, the menu opens above it
   * instead of covering it.
   */
  height?: number;
  returnFocus?: HTMLElement | null;
}

interface PointMenuProps extends Pick<MenuProps, 'groups'> {
  anchor: MenuAnchor | null;
  onClose: () => void;
}

/** One context menu for a whole list, so that its rows don't need one each. */
export function PointMenu({ groups, anchor, onClose }: PointMenuProps) {
  const close = () => {
    onClose();
    anchor?.returnFocus?.focus();
  };
  return (
    <Menu
      key={keyOf(anchor)}
      opened={anchor !== null}
      onClose={close}
      position="bottom-start"
      middlewares={SCROLLING}
      returnFocus={false}
    >
      <Menu.Target>
        <span style={{ position: 'fixed', left: anchor?.x, top: anchor?.y, height: anchor?.height }} />
      </Menu.Target>
      <Menu.Dropdown {...DROPDOWN}>{anchor && <Groups groups={groups()} />}</Menu.Dropdown>
    </Menu>
  );
}

/** A key for each place, so that React mounts a new menu there instead of animating the old one across the screen. */
function keyOf(anchor: MenuAnchor | null): string | undefined {
  return anchor ? `${anchor.x} ${anchor.y}` : undefined;
}

function Groups({ groups }: { groups: MenuGroup[] }) {
  const filled = groups
    .map(({ heading, entries }) => ({ heading, entries: entries.filter((entry) => !!entry) }))
    .filter(({ entries }) => entries.length > 0);
  return filled.map(({ heading, entries }, position) => (
    <Fragment key={heading ?? entries[0]?.label}>
      {position > 0 && <Menu.Divider />}
      {heading && <Menu.Label>{heading}</Menu.Label>}
      {entries.map((entry) => (
        <Entry key={entry.label} {...entry} />
      ))}
    </Fragment>
  ));
}

function Entry({ label, run, icon: Icon, shortcut, danger, disabled, checked }: MenuAction) {
  const keys = shortcut && <Shortcut keys={shortcut} plain />;
  if (checked !== undefined) {
    return (
      <Menu.RadioItem
        value={label}
        checked={checked}
        checkIcon={<Check size={16} strokeWidth={1.6} aria-hidden />}
        onChange={run}
        closeMenuOnClick
        disabled={disabled}
        rightSection={keys}
      >
        {label}
      </Menu.RadioItem>
    );
  }
  return (
    <Menu.Item
      onClick={run}
      disabled={disabled}
      data-danger={danger || undefined}
      leftSection={Icon && <Icon size={16} strokeWidth={1.6} aria-hidden />}
      rightSection={keys}
    >
      {label}
    </Menu.Item>
  );
}
