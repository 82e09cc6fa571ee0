/** The rows of the navigation panels at home and in the library. */
import type { LucideIcon } from 'lucide-react';
import type { DOMAttributes } from 'react';
import { InlineName, type InlineNameProps } from './InlineName.tsx';
import type { MenuAnchor } from './index.ts';
import styles from './placePanel.module.css';
import { contextMenuHandlers, MoreButton } from './rowControls.tsx';

export interface PlaceRowProps {
  icon: LucideIcon;
  label: string;
  count?: number | undefined;
  depth?: number;
  isCurrent: boolean;
  /** A link, or a function for places that have no address. */
  to: string | (() => void);
  menu?: { label: string; isOpen: boolean; onChange: (anchor: MenuAnchor | null) => void };
  drop?: Pick<DOMAttributes<HTMLElement>, 'onDragOver' | 'onDragLeave' | 'onDrop'> & { isOver: boolean };
}

export function PlaceRow({ icon: Icon, label, count = 0, depth = 0, isCurrent, to, menu, drop }: PlaceRowProps) {
  const { isOver, ...dropHandlers } = drop ?? {};
  const Opener = typeof to === 'string' ? 'a' : 'button';
  return (
    <li
      className={styles.place}
      data-menu={menu?.isOpen || undefined}
      {...(menu && contextMenuHandlers(menu.onChange))}
      {...dropHandlers}
    >
      <Opener
        {...(typeof to === 'string' ? { href: to, draggable: false } : { type: 'button', onClick: to })}
        className={styles.entry}
        style={{ paddingInlineStart: 8 + depth * 16 }}
        aria-current={isCurrent ? 'page' : undefined}
        data-over={isOver || undefined}
      >
        <Icon size={16} strokeWidth={1.6} aria-hidden />
        <span className={styles.label} title={label}>
          {label}
        </span>
        {count > 0 && <span className={styles.count}>{count}</span>}
      </Opener>
      {menu && (
        <span className={styles.more}>
          <MoreButton
            label={menu.label}
            isOpen={menu.isOpen}
            onOpen={menu.onChange}
            onClose={() => menu.onChange(null)}
          />
        </span>
      )}
    </li>
  );
}

export function NamingRow({ icon: Icon, ...field }: InlineNameProps & { icon: LucideIcon }) {
  return (
    <li className={styles.naming}>
      <Icon size={16} strokeWidth={1.6} aria-hidden />
      <InlineName {...field} />
    </li>
  );
}
