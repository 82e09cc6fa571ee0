import { Ellipsis, type LucideIcon } from 'lucide-react';
import { type CSSProperties, Fragment, type ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { ActionMenu, Button, IconButton, type MenuGroup } from '../../../ui/index.ts';
import styles from './OpenItemChrome.module.css';

const GROUPS = ['file', 'result', 'extra'] as const;

export type EditorToolbarProps = Partial<Record<(typeof GROUPS)[number], ReactNode>> & { style?: CSSProperties };

/** The actions of an open document, always in the same order: file, export, and the rest. */
export function EditorToolbar({ style, ...groups }: EditorToolbarProps) {
  const { t } = useTranslation();
  const filled = GROUPS.filter((group) => groups[group]);
  if (filled.length === 0) return null;
  return (
    <div
      role="toolbar"
      className={styles.toolbar}
      style={style}
      aria-label={t('editorToolbar.label')}
      data-editor-toolbar
    >
      {filled.map((group, index) => (
        <Fragment key={group}>
          {index > 0 && <span className={styles.separator} aria-hidden />}
          <fieldset className={styles.group} data-editor-toolbar-group={group}>
            {groups[group]}
          </fieldset>
        </Fragment>
      ))}
    </div>
  );
}

interface EditorToolbarMenuButtonProps {
  /** Selects the default label. */
  slot: 'more' | 'zoom';
  label?: string;
  /** Shown on the button instead of the icon. */
  shortLabel?: string;
  icon?: LucideIcon;
  disabled?: boolean;
  items: () => MenuGroup[];
  'data-guide'?: string;
}

/** A button of the toolbar that opens a menu. */
export function EditorToolbarMenuButton({
  slot,
  label,
  shortLabel,
  icon = Ellipsis,
  disabled = false,
  items,
  'data-guide': guide,
}: EditorToolbarMenuButtonProps) {
  const { t } = useTranslation();
  const name = label ?? t(`editorToolbar.${slot}`);
  const shared = { disabled, 'data-guide': guide };
  return (
    <ActionMenu groups={items}>
      {shortLabel ? (
        <Button {...shared} variant="quiet" className={styles.short} title={name}>
          {shortLabel}
        </Button>
      ) : (
        <IconButton {...shared} icon={icon} label={name} />
      )}
    </ActionMenu>
  );
}
