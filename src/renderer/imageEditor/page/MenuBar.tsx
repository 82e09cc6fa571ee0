import { useTranslation } from 'react-i18next';
import { ActionMenu, type MenuGroup } from '../../ui/index.ts';
import { editMenu, imageMenu, layerMenu, type MenuActions, selectMenu, viewMenu } from '../editor/menus.ts';
import { useImageEditor } from './editorContext.ts';
import styles from './MenuBar.module.css';

export function MenuBar({ fileMenu, actions }: { fileMenu: () => MenuGroup[]; actions: MenuActions }) {
  const { t } = useTranslation('imageEditor');
  const parts = useImageEditor();
  const menus = [
    ['file', fileMenu],
    ['edit', () => editMenu(parts, actions)],
    ['image', () => imageMenu(parts, actions)],
    ['layer', () => layerMenu(parts)],
    ['select', () => selectMenu(parts, actions)],
    ['view', () => viewMenu(parts)],
  ] as const;
  return (
    <nav className={styles.bar} aria-label={t('menus.label')}>
      {menus.map(([id, groups]) => (
        <ActionMenu key={id} align="start" groups={groups}>
          <button
            type="button"
            className={styles.menu}
            // This menu saves, exports and leaves the document.
            onPointerDownCapture={id === 'file' ? parts.commands.finishEdits : undefined}
          >
            {t(`menus.${id}`)}
          </button>
        </ActionMenu>
      ))}
    </nav>
  );
}
