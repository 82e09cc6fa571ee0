import { ReactFlow } from '@xyflow/react';
import '@xyflow/react/dist/base.css';
import { useEffect, useLayoutEffect, useMemo, useRef } from 'react';
import { useStore } from 'zustand';
import { themeSetting } from '../../ui/appearance.ts';
import { BoardNodeView } from '../nodes/BoardNodeView.tsx';
import { paintNode } from '../nodes/paintNode.ts';
import styles from './BoardCanvas.module.css';
import { CanvasContext } from './CanvasContext.ts';
import type { BoardCanvasCore } from './canvas.ts';
import { createFarView } from './far/farView.ts';
import { createFlowNodes } from './flowNodes.ts';
import { createMounting } from './mounting.ts';
import { MAX_ZOOM, MIN_ZOOM } from './viewportControl.ts';

const NODE_TYPES = { board: BoardNodeView };

export function BoardCanvas({ canvas }: { canvas: BoardCanvasCore }) {
  const frame = useRef<HTMLDivElement>(null);
  const surface = useRef<HTMLCanvasElement>(null);
  const flowNodes = useMemo(createFlowNodes, []);
  const { scene, mounted, draft } = useStore(canvas.state);
  const nodes = useMemo(() => flowNodes({ scene, mounted, draft }), [flowNodes, scene, mounted, draft]);
  const farView = useRef<ReturnType<typeof createFarView>>(null);

  useLayoutEffect(() => {
    const element = frame.current;
    if (!element || !surface.current) return;
    const measure = () => {
      const { x, y, width, height } = element.getBoundingClientRect();
      canvas.viewport.setFrame({ x, y, width, height });
    };
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    const far = createFarView({ surface: surface.current, canvas, pictures: canvas.pictures, paintNode });
    farView.current = far;
    const mounting = createMounting(canvas);
    mounting.onMoving((moving) => {
      element.toggleAttribute('data-moving', moving);
      if (!moving) far.rest();
    });
    const releaseTheme = themeSetting.subscribe(() => requestAnimationFrame(far.readColours));
    return () => {
      observer.disconnect();
      mounting.dispose();
      far.dispose();
      releaseTheme();
      farView.current = null;
    };
  }, [canvas]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: drawn again whenever one of these changes
  useLayoutEffect(() => farView.current?.redraw(), [scene, mounted, draft?.moving?.ids]);

  useEffect(() => () => canvas.viewport.attach(null), [canvas]);

  return (
    <CanvasContext value={canvas}>
      <div ref={frame} className={styles.canvas}>
        <canvas ref={surface} className={styles.far} aria-hidden />
        <ReactFlow
          nodes={nodes}
          nodeTypes={NODE_TYPES}
          onInit={(flow) => canvas.viewport.attach(flow)}
          onViewportChange={canvas.viewport.follow}
          defaultViewport={canvas.viewport.get()}
          minZoom={MIN_ZOOM}
          maxZoom={MAX_ZOOM}
          nodesDraggable={false}
          nodesConnectable={false}
          nodesFocusable={false}
          elementsSelectable={false}
          elevateNodesOnSelect={false}
          zIndexMode="manual"
          deleteKeyCode={null}
          selectionKeyCode={null}
          multiSelectionKeyCode={null}
          zoomOnDoubleClick={false}
          proOptions={{ hideAttribution: true }}
        />
      </div>
    </CanvasContext>
  );
}
