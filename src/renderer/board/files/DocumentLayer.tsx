import { Suspense } from 'react';
import { useStore } from 'zustand';
import { loadOnDemand } from '../../platform/pages/loadOnDemand.tsx';
import { useCanvas } from '../canvas/CanvasContext.ts';
import { LoadingStage } from '../stage/LoadingStage.tsx';
import { documentViewer } from './documentViewer.ts';

const DocumentViewer = loadOnDemand(
  async () => ({ default: (await import('./DocumentViewer.tsx')).DocumentViewer }),
  LoadingStage,
);

/** Shows the document that is open on this board. */
export function DocumentLayer() {
  const canvas = useCanvas();
  const open = useStore(documentViewer, (state) => state.open);
  if (open?.canvas !== canvas) return null;
  return (
    <Suspense fallback={null}>
      <DocumentViewer key={open.node.id} {...open} />
    </Suspense>
  );
}
