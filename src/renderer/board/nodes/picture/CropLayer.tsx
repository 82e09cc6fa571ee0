import { lazy, Suspense } from 'react';
import { useStore } from 'zustand';
import { useCanvas } from '../../canvas/CanvasContext.ts';
import { cropRequest } from './cropRequest.ts';

const CropStage = lazy(async () => ({ default: (await import('./CropStage.tsx')).CropStage }));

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
