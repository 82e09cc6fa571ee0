import { lazy, Suspense } from 'react';
import { useStore } from 'zustand';
import { type Stage, stageStore } from './stage.ts';

const CompareStage = lazy(async () => ({ default: (await import('./CompareStage.tsx')).CompareStage }));
const EraseStage = lazy(async () => ({ default: (await import('./EraseStage.tsx')).EraseStage }));

const TextureStage = lazy(async () => ({ default: (await import('../textures/TextureStage.tsx')).TextureStage }));
const TilesStage = lazy(async () => ({ default: (await import('../textures/TilesStage.tsx')).TilesStage }));
const ModelStage = lazy(async () => ({ default: (await import('../models/ModelStage.tsx')).ModelStage }));

export function StageLayer() {
  const stage = useStore(stageStore, (state) => state.stage);
  return <Suspense fallback={null}>{stage && <OpenStage stage={stage} />}</Suspense>;
}

function OpenStage({ stage }: { stage: Stage }) {
  switch (stage.kind) {
    case 'compare':
      return <CompareStage {...stage} />;
    case 'erase':
      return <EraseStage {...stage} />;
    case 'texture':
      return <TextureStage {...stage} />;
    case 'tiles':
      return <TilesStage {...stage} />;
    case 'model':
      return <ModelStage {...stage} />;
  }
}
