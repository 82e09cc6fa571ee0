/** The dock at the bottom of the board. Its menu contains the tools that can be used without leaving the board. */

import { ChevronDown } from 'lucide-react';
import { type KeyboardEvent, useLayoutEffect } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import type { ProjectId } from '../../../../shared/ids.ts';
import { useBoardView, useCanvas } from '../../../board/canvas/CanvasContext.ts';
import { textOf } from '../../../locales/index.ts';
import { ActionMenu } from '../../../ui/index.ts';
import { canGenerateOn } from '../../run/teamScope.ts';
import { allAiTools } from '../../tools/registry.ts';
import { closeDock, generateDock, openDraftOf, selectDockTool } from '../generateDock.ts';
import styles from './Dock.module.css';

export function GenerateDock() {
  const isOpen = useStore(generateDock, (dock) => dock.isOpen);
  const isEditable = useBoardView(({ editable }) => editable);
  const { board } = useCanvas();
  useLayoutEffect(() => openDraftOf(board.boardId), [board.boardId]);
  return isOpen && isEditable && canGenerateOn(board.boardId) ? <Dock boardId={board.boardId} /> : null;
}

function Dock({ boardId }: { boardId: ProjectId }) {
  const { t } = useTranslation('aiTools');
  const shown = useStore(generateDock, (dock) => dock.tool);
  const tools = allAiTools()
    .flatMap(({ dock, ...tool }) => (dock && (tool.isAllowedOn?.(boardId) ?? true) ? [{ ...tool, dock }] : []))
    .toSorted((a, b) => a.dock.order - b.dock.order);
  const tool = tools.find(({ id }) => id === shown) ?? tools[0];
  if (!tool) return null;

  function handleKey(event: KeyboardEvent): void {
    if (event.key !== 'Escape' || event.nativeEvent.isComposing) return;
    event.stopPropagation();
    const target = event.target as Element;
    // Menus and lists close themselves. Menus are rendered outside of the dock, but a list leaves the focus in its field.
    if (event.currentTarget.contains(target) && !target.matches('[aria-expanded="true"]')) closeDock();
  }

  const { icon: Icon, dock } = tool;
  const entries = tools.map(({ id, label, icon }) => ({
    label: textOf(label),
    icon,
    checked: id === tool.id,
    run: () => selectDockTool(id),
  }));
  const menu = (
    <ActionMenu align="start" groups={() => [{ heading: t('allTools'), entries }]}>
      <button type="button" className={styles.menu} title={t('allTools')} aria-label={t('allTools')}>
        <Icon size={16} strokeWidth={1.6} aria-hidden />
        {/* The label is hidden for new pictures, because their settings need the space. */}
        {tool.id !== 'create' && textOf(tool.label)}
        <ChevronDown size={14} strokeWidth={1.6} aria-hidden />
      </button>
    </ActionMenu>
  );
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it only listens for keys from the fields inside
    <div className={styles.dock} data-own-pointer data-dock data-composer onKeyDown={handleKey}>
      <dock.Panel menu={menu} close={closeDock} />
    </div>
  );
}
