import { lazy, Suspense } from 'react';
import { useStore } from 'zustand';
import { stageStore } from './stage.ts';

const CompareStage = lazy(async () => ({ default: (await import('./CompareStage.tsx')).CompareStage }));
const EraseStage = lazy(async () => ({ default: (await import('./EraseStage.tsx')).EraseStage }));

export function StageLayer() {
  const stage = useStore(stageStore, (state) => state.stage);
  if (!stage) return null;
  return (
    <Suspense fallback={null}>
      {stage.kind === 'compare' ? <CompareStage {...stage} /> : <EraseStage {...stage} />}
    </Suspense>
  );
}
