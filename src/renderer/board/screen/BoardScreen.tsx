import type { ReactNode } from 'react';
import { BoardCanvas } from '../canvas/BoardCanvas.tsx';
import type { BoardCanvasCore } from '../canvas/canvas.ts';
import { BoardMenus } from '../menu/BoardMenus.tsx';
import { NodeToolbar } from '../toolbar/NodeToolbar.tsx';
import { ToolRail } from '../tools/ToolRail.tsx';
import styles from './BoardScreen.module.css';
import { ZoomControl } from './ZoomControl.tsx';

/** A board with everything that belongs around it. Fills the room that it is given. */
export function BoardScreen({ canvas, children }: { canvas: BoardCanvasCore; children?: ReactNode }) {
  return (
    <div className={styles.screen}>
      <BoardCanvas canvas={canvas}>
        {children}
        <ToolRail />
        <NodeToolbar />
        <ZoomControl />
        <BoardMenus />
      </BoardCanvas>
    </div>
  );
}
