import { Suspense } from 'react';
import { useStore } from 'zustand';
import { loadOnDemand } from '../../platform/pages/loadOnDemand.tsx';
import { unopenedFile } from './openFiles.ts';

const UnopenedFileDialog = loadOnDemand(() => import('./UnopenedFileDialog.tsx'));

/** Render it once in every window that opens office files. */
export function UnopenedFile() {
  const file = useStore(unopenedFile, (state) => state.file);
  return (
    file && (
      <Suspense fallback={null}>
        <UnopenedFileDialog key={file.id} file={file} />
      </Suspense>
    )
  );
}
