import { useComponentsContext, usePortalElement } from '@blocknote/react';
import type { ReactNode } from 'react';

interface ToolbarMenuProps {
  label: string;
  icon: ReactNode;
  onOpen?: () => void;
  children: ReactNode;
}

/** A menu under a button of the editor's toolbar or ribbon. */
export function ToolbarMenu({ label, icon, onOpen, children }: ToolbarMenuProps) {
  const { Generic, FormattingToolbar } = useComponentsContext() ?? {};
  const portalElement = usePortalElement();
  if (!Generic || !FormattingToolbar) return null;
  return (
    <Generic.Menu.Root portalElement={portalElement} onOpenChange={(isOpen: boolean) => isOpen && onOpen?.()}>
      <Generic.Menu.Trigger>
        <FormattingToolbar.Button className="bn-button" label={label} mainTooltip={label} icon={icon} />
      </Generic.Menu.Trigger>
      <Generic.Menu.Dropdown className="bn-menu-dropdown">
        <div className="sorn-layout-menu">{children}</div>
      </Generic.Menu.Dropdown>
    </Generic.Menu.Root>
  );
}

export function MenuHeading({ children }: { children: string }) {
  const { Generic } = useComponentsContext() ?? {};
  return Generic ? <Generic.Menu.Label>{children}</Generic.Menu.Label> : null;
}

interface MenuItemProps {
  checked?: boolean;
  icon?: ReactNode;
  onPress: () => void;
  children: string;
}

export function MenuItem({ checked, icon, onPress, children }: MenuItemProps) {
  const { Generic } = useComponentsContext() ?? {};
  if (!Generic) return null;
  return (
    <Generic.Menu.Item
      className="bn-menu-item"
      {...(checked !== undefined && { checked })}
      icon={icon}
      onClick={onPress}
    >
      {children}
    </Generic.Menu.Item>
  );
}
