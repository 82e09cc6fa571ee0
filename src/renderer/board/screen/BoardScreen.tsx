import { type ReactNode, Suspense } from 'react';
import { useTranslation } from 'react-i18next';
import { BoardCanvas } from '../canvas/BoardCanvas.tsx';
import type { BoardCanvasCore } from '../canvas/canvas.ts';
import { DocumentLayer } from '../files/DocumentLayer.tsx';
import { FrameExportLayer } from '../frames/FrameExportLayer.tsx';
import { BoardMenus } from '../menu/BoardMenus.tsx';
import { CropLayer } from '../nodes/picture/CropLayer.tsx';
import { NodeToolbar } from '../toolbar/NodeToolbar.tsx';
import { ToolRail } from '../tools/ToolRail.tsx';
import styles from './BoardScreen.module.css';
import { ZoomControl } from './ZoomControl.tsx';

interface BoardScreenProps {
  canvas: BoardCanvasCore;
  /** Replaces the tool rail, the selection toolbar and the zoom controls. */
  controls?: ReactNode;
  children?: ReactNode;
}

/**
 * The board with its toolbars, menus and dialogs. It fills its parent. Parts that still load their texts suspend
 * separately, so that the board itself never disappears.
 */
export function BoardScreen({ canvas, controls, children }: BoardScreenProps) {
  useTranslation(canvas.features.texts);
  return (
    <div className={styles.screen}>
      <BoardCanvas canvas={canvas}>
        <Suspense fallback={null}>{children}</Suspense>
        {controls || (
          <>
            <ToolRail />
            <Suspense fallback={null}>
              <NodeToolbar />
            </Suspense>
            <ZoomControl />
          </>
        )}
        <BoardMenus />
        <DocumentLayer />
        <CropLayer />
        <FrameExportLayer />
      </BoardCanvas>
    </div>
  );
}
