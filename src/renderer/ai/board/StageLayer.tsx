import { lazy, Suspense } from 'react';
import { useStore } from 'zustand';
import { type Stage, stageStore } from './stage.ts';

const CompareStage = lazy(async () => ({ default: (await import('./CompareStage.tsx')).CompareStage }));
const EraseStage = lazy(async () => ({ default: (await import('./EraseStage.tsx')).EraseStage }));
const ViewerStage = lazy(async () => ({ default: (await import('./ViewerStage.tsx')).ViewerStage }));

const ModelStage = lazy(async () => ({ default: (await import('../models/ModelStage.tsx')).ModelStage }));

export function StageLayer() {
  const stage = useStore(stageStore, (state) => state.stage);
  return <Suspense fallback={null}>{stage && <OpenStage stage={stage} />}</Suspense>;
}

function OpenStage({ stage }: { stage: Stage }) {
  switch (stage.kind) {
    case 'compare':
      return <CompareStage {...stage} />;
    case 'viewer':
      return <ViewerStage {...stage} />;
    case 'erase':
      return <EraseStage {...stage} />;
    case 'model':
      return <ModelStage {...stage} />;
  }
}
