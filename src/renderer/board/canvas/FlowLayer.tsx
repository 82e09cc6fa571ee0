import { ReactFlow, ViewportPortal } from '@xyflow/react';
import '@xyflow/react/dist/base.css';
import { useMemo } from 'react';
import { PastePreview } from '../clipboard/PastePreview.tsx';
import { BoardEdgeView } from '../edges/BoardEdgeView.tsx';
import { ArrivingDocuments } from '../files/ArrivingDocuments.tsx';
import { BoardNodeView } from '../nodes/BoardNodeView.tsx';
import { StrokeLayer } from '../strokes/StrokeLayer.tsx';
import { useBoardView, useCanvas, useCanvasState } from './CanvasContext.ts';
import { createFlowNodes, flowEdgesOf } from './flowNodes.ts';
import { MAX_ZOOM, MIN_ZOOM } from './viewportControl.ts';

const NODE_TYPES = { board: BoardNodeView };
const EDGE_TYPES = { board: BoardEdgeView };
/** The middle button pans the board with every tool, and so does the left one while Space is held. */
const MIDDLE_BUTTON = [1];
const ANY_BUTTON = [0, 1];
const PRO_OPTIONS = { hideAttribution: true };

/**
 * Renders the nodes near the visible area as React elements. The flow library positions them; the board handles pointer
 * and keyboard events itself.
 */
export function FlowLayer() {
  const canvas = useCanvas();
  const flowNodes = useMemo(createFlowNodes, []);
  const scene = useCanvasState((state) => state.scene);
  const mounted = useCanvasState((state) => state.mounted);
  const moving = useCanvasState((state) => state.draft?.moving);
  const rects = useCanvasState((state) => state.draft?.rects);
  const selection = useCanvasState((state) => state.selection);
  const isHand = useCanvasState((state) => state.tool === 'hand');
  const boardEdges = useBoardView(({ content }) => content.edges);
  const nodes = useMemo(
    () =>
      flowNodes({
        scene,
        mounted,
        draft: { ...(moving && { moving }), ...(rects && { rects }) },
      }),
    [flowNodes, scene, mounted, moving, rects],
  );
  const edges = useMemo(
    () => flowEdgesOf(boardEdges, { scene, mounted, selection }),
    [boardEdges, scene, mounted, selection],
  );
  return (
    <ReactFlow
      nodes={nodes}
      edges={edges}
      nodeTypes={NODE_TYPES}
      edgeTypes={EDGE_TYPES}
      onInit={(flow) => canvas.viewport.attach(flow)}
      onViewportChange={canvas.viewport.follow}
      defaultViewport={canvas.viewport.get()}
      minZoom={MIN_ZOOM}
      maxZoom={MAX_ZOOM}
      panOnDrag={isHand ? ANY_BUTTON : MIDDLE_BUTTON}
      nodesDraggable={false}
      nodesConnectable={false}
      nodesFocusable={false}
      edgesFocusable={false}
      elementsSelectable={false}
      elevateNodesOnSelect={false}
      elevateEdgesOnSelect={false}
      zIndexMode="manual"
      disableKeyboardA11y
      deleteKeyCode={null}
      selectionKeyCode={null}
      multiSelectionKeyCode={null}
      panActivationKeyCode={null}
      zoomActivationKeyCode={null}
      zoomOnDoubleClick={false}
      zoomOnScroll={false}
      preventScrolling={false}
      proOptions={PRO_OPTIONS}
    >
      <ViewportPortal>
        <PastePreview />
        <ArrivingDocuments />
        <StrokeLayer />
      </ViewportPortal>
    </ReactFlow>
  );
}
