import { Suspense } from 'react';
import { useStore } from 'zustand';
import { loadOnDemand } from '../../../platform/pages/loadOnDemand.tsx';
import { useCanvas } from '../../canvas/CanvasContext.ts';
import { LoadingStage } from '../../stage/LoadingStage.tsx';
import { cropRequest } from './cropRequest.ts';

const CropStage = loadOnDemand(async () => ({ default: (await import('./CropStage.tsx')).CropStage }), LoadingStage);

export function CropLayer() {
  const canvas = useCanvas();
  const requested = useStore(cropRequest, ({ cropRequested }) => cropRequested);
  if (requested?.canvas !== canvas) return null;
  return (
    <Suspense fallback={null}>
      <CropStage key={requested.nodeId} nodeId={requested.nodeId} />
    </Suspense>
  );
}
