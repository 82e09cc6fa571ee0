import { Suspense } from 'react';
import { useStore } from 'zustand';
import { loadOnDemand } from '../../platform/pages/loadOnDemand.tsx';
import { useCanvas } from '../canvas/CanvasContext.ts';
import { LoadingStage } from '../stage/LoadingStage.tsx';
import { frameExport } from './frameExportState.ts';

const FrameExportDialog = loadOnDemand(
  async () => ({
    default: (await import('./FrameExportDialog.tsx')).FrameExportDialog,
  }),
  LoadingStage,
);

export function FrameExportLayer() {
  const canvas = useCanvas();
  const open = useStore(frameExport, (state) => state.open);
  if (open?.canvas !== canvas) return null;
  return (
    <Suspense fallback={null}>
      <FrameExportDialog {...open} />
    </Suspense>
  );
}
