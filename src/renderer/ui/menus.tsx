import { Menu } from '@mantine/core';
import { Check, type LucideIcon } from 'lucide-react';
import { Fragment, type ReactNode, useState } from 'react';
import { Shortcut } from './Shortcut.tsx';

export interface MenuAction {
  label: string;
  run: () => void;
  icon?: LucideIcon;
  /** As in `Shortcut`; the menu only shows it. */
  shortcut?: string;
  danger?: boolean;
  disabled?: boolean;
  /** For one of several states: the current one carries a tick. */
  checked?: boolean;
}

export interface MenuGroup {
  heading?: string;
  entries: (MenuAction | false | undefined)[];
}

interface MenuProps {
  /** Groups are parted by a line. Read anew whenever the menu opens. */
  groups: () => MenuGroup[];
  /** The thing that the menu belongs to. */
  children: ReactNode;
  disabled?: boolean;
}

/** A menu that is longer than the room beside its button scrolls. Otherwise it would make the whole page scroll. */
const SCROLLING = { size: { padding: 8 } };

/** A menu under a button. */
export function ActionMenu({ groups, children, align = 'end' }: MenuProps & { align?: 'start' | 'end' }) {
  const [open, setOpen] = useState(false);
  return (
    <Menu opened={open} onChange={setOpen} position={`bottom-${align}`} middlewares={SCROLLING}>
      <Menu.Target>{children}</Menu.Target>
      <Menu.Dropdown miw={180} style={{ overflowY: 'auto' }}>
        {open && <Groups groups={groups()} />}
      </Menu.Dropdown>
    </Menu>
  );
}

/** The same menu at the pointer, on a right press or the keyboard's menu key. */
export function ContextMenu({ groups, children, disabled = false }: MenuProps) {
  const [open, setOpen] = useState(false);
  return (
    <Menu opened={open} onChange={setOpen} position="bottom-start">
      <Menu.ContextMenu disabled={disabled}>{children}</Menu.ContextMenu>
      <Menu.Dropdown miw={180}>{open && <Groups groups={groups()} />}</Menu.Dropdown>
    </Menu>
  );
}

/** Where a menu opens, and what gets the focus back when it closes. */
export interface MenuAnchor {
  x: number;
  y: number;
  /** Of the button that the menu belongs to. Without space below it, the menu opens above it instead of covering it. */
  height?: number;
  returnFocus?: HTMLElement | null;
}

interface PointMenuProps extends Pick<MenuProps, 'groups'> {
  anchor: MenuAnchor | null;
  onClose: () => void;
}

/** One menu for a whole list, so that its rows need none of their own. */
export function PointMenu({ groups, anchor, onClose }: PointMenuProps) {
  const close = () => {
    onClose();
    anchor?.returnFocus?.focus();
  };
  return (
    <Menu opened={anchor !== null} onClose={close} position="bottom-start" returnFocus={false} key={keyOf(anchor)}>
      <Menu.Target>
        <span style={{ position: 'fixed', left: anchor?.x, top: anchor?.y, height: anchor?.height }} />
      </Menu.Target>
      <Menu.Dropdown miw={180}>{anchor && <Groups groups={groups()} />}</Menu.Dropdown>
    </Menu>
  );
}

/** A menu that opens elsewhere is another one: it must not travel there from the old place. */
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
