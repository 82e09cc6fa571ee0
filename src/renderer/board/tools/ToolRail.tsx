import { useLayoutEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { textOf } from '../../locales/index.ts';
import { Tip } from '../../ui/index.ts';
import { useBoardView, useCanvas, useCanvasState } from '../canvas/CanvasContext.ts';
import { isEditableTarget } from '../keyboard/isEditableTarget.ts';
import { AppOnlyBundleButton } from './AppOnlyBundleButton.tsx';
import { APP_ONLY_BUNDLE, bundleAppOnlyTools } from './appOnlyTools.ts';
import type { BoardTool } from './boardTool.ts';
import { isToolRailOverflowing } from './railOverflow.ts';
import styles from './ToolRail.module.css';

/** Names its tools where there is room for the words. */
export function ToolRail() {
  const { t } = useTranslation('canvas');
  const canvas = useCanvas();
  const chosen = useCanvasState(({ tool }) => tool);
  const isEditable = useBoardView(({ editable }) => editable);
  const rail = useRef<HTMLElement>(null);
  const [isCompact, setCompact] = useState(false);
  const current = canvas.features.toolOf(chosen);
  const Options = current?.Options;

  useLayoutEffect(() => {
    const element = rail.current;
    if (!element) return;
    const observer = new ResizeObserver(() => setCompact(isToolRailOverflowing(element)));
    observer.observe(element);
    // The short form does not grow with the window, and would never hear that there is room for the words again.
    if (element.parentElement) observer.observe(element.parentElement);
    return () => observer.disconnect();
  }, []);

  const tools = bundleAppOnlyTools(canvas.features.tools, 'common:appOnly.bundle');
  const press = (tool: BoardTool) => (tool.run ? tool.run(canvas) : canvas.setTool(tool.id));
  return (
    <>
      <nav
        ref={rail}
        className={styles.rail}
        aria-label={t('tools.label')}
        data-compact={isCompact || undefined}
        data-own-pointer
        data-tool-rail
      >
        <div className={styles.tools}>
          {tools
            .filter((tool) => isEditable || tool.readOnly)
            .map((tool) => {
              const { id, icon: Icon, label, shortcut } = tool;
              if (id === APP_ONLY_BUNDLE) return <AppOnlyBundleButton key={id} compact={isCompact} />;
              return (
                <Tip key={id} label={textOf(label)} shortcut={shortcut} side="right">
                  <button
                    type="button"
                    className={`board-global-tool ${styles.tool}`}
                    data-cell={id}
                    aria-label={textOf(label)}
                    aria-pressed={tool.run ? undefined : id === chosen}
                    onClick={() => press(tool)}
                  >
                    <Icon size={18} strokeWidth={1.6} aria-hidden />
                    {!isCompact && <span className="board-global-tool-label">{textOf(label)}</span>}
                  </button>
                </Tip>
              );
            })}
        </div>
      </nav>
      {current && Options && isEditable && (
        <div
          className={styles.options}
          role="toolbar"
          aria-label={textOf(current.label)}
          data-own-pointer
          // The keys stay the board's.
          onMouseDown={(event) => !isEditableTarget(event.target) && event.preventDefault()}
        >
          <Options />
        </div>
      )}
    </>
  );
}
