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
  /** In place of the tools, the toolbar of the selection and the zoom. */
  controls?: ReactNode;
  children?: ReactNode;
}

/**
 * A board with everything that belongs around it. Fills the room that it is given. Tools that are still loading their
 * texts wait by themselves: the board must never vanish under the hand.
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
