/*
 * Shows the view that is open over the current board, if there is one. The open view is kept in
 * stageStore together with the canvas it was opened on, and is passed on only if that canvas is
 * the one here. The kind of the view then selects a component, whose code is loaded when it is
 * first needed.
 */
import { Suspense } from 'react';
import { useStore } from 'zustand';
import { useCanvas } from '../../board/canvas/CanvasContext.ts';
import { LoadingStage } from '../../board/stage/LoadingStage.tsx';
import { loadOnDemand } from '../../platform/pages/loadOnDemand.tsx';
import { type Stage, stageStore } from './stage.ts';

/**
 * These modules export their views by name, so each loader wraps the view in an object with a
 * default export.
 */
const CompareStage = loadOnDemand(
  async () => ({ default: (await import('./CompareStage.tsx')).CompareStage }),
  LoadingStage,
);
const EraseStage = loadOnDemand(async () => ({ default: (await import('./EraseStage.tsx')).EraseStage }), LoadingStage);
const ViewerStage = loadOnDemand(
  async () => ({ default: (await import('./ViewerStage.tsx')).ViewerStage }),
  LoadingStage,
);

const ModelStage = loadOnDemand(
  async () => ({ default: (await import('../models/ModelStage.tsx')).ModelStage }),
  LoadingStage,
);

export function StageLayer() {
  const canvas = useCanvas();
  // Compares the canvas by identity. A view of another board stays in the store and can be seen
  // again when its own board is shown.
  const stage = useStore(stageStore, ({ open }) => (open?.canvas === canvas ? open.stage : null));
  return <Suspense fallback={null}>{stage && <OpenStage stage={stage} />}</Suspense>;
}

/**
 * Each kind carries the props of its view, which is why the stage is spread. A new kind needs its
 * own case, because without one nothing is shown.
 */
function OpenStage({ stage }: { stage: Stage }) {
  switch (stage.kind) {
    case 'compare':
      return <CompareStage {...stage} />;
    case 'viewer':
      return <ViewerStage {...stage} />;
    case 'erase':
      // Another picture starts with a new view. Otherwise, its button would stay busy with the previous request.
      return <EraseStage key={`${stage.nodeId} ${stage.assetId}`} {...stage} />;
    case 'model':
      return <ModelStage {...stage} />;
  }
}
