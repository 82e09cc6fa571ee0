/**
 * Creates slides from a PDF in the library. New PDFs are added to the board instead, but the library can still contain
 * older ones.
 */
import { Suspense, useEffect, useState } from 'react';
import type { LibraryFile } from '../../../shared/fileLibrary/libraryFiles.ts';
import { openSlides } from '../../documents/slides/list/slideCommands.ts';
import { loadOnDemand } from '../../platform/pages/loadOnDemand.tsx';
import { callFileLibrary, libraryScope, notifyOnFailure } from './libraryCalls.ts';

const ImportDialog = loadOnDemand(async () => ({
  default: (await import('../../documents/slides/import/ImportDialog.tsx')).ImportDialog,
}));

export const canBecomeSlides = ({ name }: Pick<LibraryFile, 'name'>): boolean => /\.pdf$/i.test(name);

export function SlidesFromFile({ file, onClose }: { file: LibraryFile; onClose: () => void }) {
  const { boardId } = file;
  const [content, setContent] = useState<readonly File[] | null>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each file must only be read once
  useEffect(() => {
    void notifyOnFailure(readPdf(file)).then((pdf) => (pdf ? setContent([pdf]) : onClose()));
  }, [file.id]);
  if (!content) return null;
  return (
    <Suspense fallback={null}>
      <ImportDialog
        files={content}
        boardId={boardId}
        session={null}
        onClose={onClose}
        onDone={(documentId) => openSlides(boardId, documentId)}
      />
    </Suspense>
  );
}

async function readPdf({ id, boardId, name }: LibraryFile): Promise<File> {
  const scope = await libraryScope();
  const { bytes } = await callFileLibrary('file-library:read-for-markup', { scope, boardId, id, kind: 'pdf' });
  return new File([Uint8Array.from(bytes)], name, { type: 'application/pdf' });
}
