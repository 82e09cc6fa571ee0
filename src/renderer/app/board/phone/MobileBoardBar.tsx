/** The tools of a board on a phone: a bar at the bottom, and sheets for tools that need more space. */

import type { LucideIcon } from 'lucide-react';
import { Images, Maximize, Pencil, Plus } from 'lucide-react';
import { type ComponentProps, Suspense, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { fitBoard } from '../../../board/actions/viewActions.ts';
import { useBoardView, useCanvas, useCanvasState } from '../../../board/canvas/CanvasContext.ts';
import { isTextOpen, SELECT_TOOL } from '../../../board/canvas/canvas.ts';
import { ActionButtons } from '../../../board/toolbar/ActionButtons.tsx';
import { NodeToolbar } from '../../../board/toolbar/NodeToolbar.tsx';
import type { BoardTool } from '../../../board/tools/boardTool.ts';
import { textOf } from '../../../locales/index.ts';
import { loadOnDemand } from '../../../platform/pages/loadOnDemand.tsx';
import { Button } from '../../../ui/index.ts';
import { AddSheet, LinkSheet, ToolSheet } from './AddSheets.tsx';
import styles from './MobileBoardBar.module.css';
import { PhotoSheet } from './PhotoSheet.tsx';

/**
 * Loaded when it is first shown, so it has to be rendered inside Suspense. The loader expects a
 * default export, and the module has a named one.
 */
const OnlineSheet = loadOnDemand(async () => ({ default: (await import('./OnlineSheet.tsx')).OnlineSheet }));

/**
 * A name stands for a sheet without further data. The settings sheet also needs its tool, so it is
 * an object.
 */
type Sheet = 'add' | 'link' | 'online' | 'photos' | { tool: BoardTool };

/**
 * Switches the dock between two views. With the select tool, or a tool id that no feature knows,
 * it shows the toolbar of the selected nodes and the bar; any other tool takes over the whole dock
 * until it is ended. The sheets are rendered beside the dock, so they don't depend on which view
 * it shows.
 */
export function MobileBoardBar() {
  const { t } = useTranslation(['phone', 'canvas']);
  const canvas = useCanvas();
  const isEditable = useBoardView(({ editable }) => editable);
  const tool = canvas.features.toolOf(useCanvasState((state) => state.tool));
  // While a text is open, only the bar is hidden. The node toolbar stays, so the text can still be
  // formatted.
  const isWriting = useCanvasState(isTextOpen);
  // One value for all sheets means that at most one is open. Setting 'link' from the add sheet
  // closes that sheet in the same step.
  const [sheet, setSheet] = useState<Sheet | null>(null);
  const close = () => setSheet(null);
  return (
    <>
      <div className={styles.dock} data-own-pointer data-dock>
        {tool && tool.id !== SELECT_TOOL ? (
          <ChosenTool tool={tool} />
        ) : (
          <>
            <Suspense fallback={null}>
              <NodeToolbar docked />
            </Suspense>
            <nav className={styles.bar} aria-label={t('board.bar')} hidden={isWriting}>
              <BarButton icon={Plus} label={t('board.add')} onClick={() => setSheet('add')} />
              {isEditable && (
                <>
                  <BarButton icon={Pencil} label={t('board.draw')} onClick={() => canvas.setTool('pen')} />
                  <BarButton icon={Images} label={t('board.photos')} onClick={() => setSheet('photos')} />
                  <ActionButtons groups={['history']} />
                </>
              )}
              <BarButton icon={Maximize} label={t('board.fit')} onClick={() => fitBoard(canvas, { duration: 160 })} />
            </nav>
          </>
        )}
      </div>
      {sheet === 'add' && (
        <AddSheet
          onClose={close}
          onLink={() => setSheet('link')}
          onOnline={() => setSheet('online')}
          onTool={(chosen) => setSheet({ tool: chosen })}
        />
      )}
      {sheet === 'link' && <LinkSheet onClose={close} />}
      {sheet === 'online' && (
        <Suspense fallback={null}>
          <OnlineSheet onClose={close} />
        </Suspense>
      )}
      {sheet === 'photos' && <PhotoSheet onClose={close} />}
      {sheet !== null && typeof sheet === 'object' && <ToolSheet tool={sheet.tool} onClose={close} />}
    </>
  );
}

/** Shows the active tool until the user ends it. */
function ChosenTool({ tool: { label, create, Options } }: { tool: BoardTool }) {
  const { t } = useTranslation('phone');
  const canvas = useCanvas();
  // Settings appear here only for tools without create. For those with create, ToolSheet has
  // already shown them before placing.
  const isEditable = useBoardView(({ editable }) => editable);
  // This reads the state without subscribing to it. That is enough, because MobileBoardBar
  // subscribes to the active tool and renders this component again when it changes. The pen gets
  // undo and redo instead of the hint to tap, since it draws and doesn't place anything.
  const isPen = canvas.state.getState().tool === 'pen';
  return (
    <div className={styles.chosen} role="toolbar" aria-label={textOf(label)}>
      {Options && !create && isEditable && <Options />}
      <p>{isPen ? null : t('board.tapToPlace')}</p>
      {isPen && <ActionButtons groups={['history']} />}
      <Button variant="primary" onClick={() => canvas.setTool(SELECT_TOOL)}>
        {t('board.done')}
      </Button>
    </div>
  );
}

/**
 * The className comes after the other props, so a caller can't replace the look of the bar. The
 * type comes before them and can be changed.
 */
function BarButton({ icon: Icon, label, ...rest }: { icon: LucideIcon; label: string } & ComponentProps<'button'>) {
  return (
    <button type="button" {...rest} className={styles.button}>
      <Icon size={20} strokeWidth={1.6} aria-hidden />
      <span>{label}</span>
    </button>
  );
}
