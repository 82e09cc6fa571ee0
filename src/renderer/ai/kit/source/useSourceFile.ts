import { useState } from 'react';
import { fileDropPasteHandlers } from '../../../project/pictures/reviewPhotos.ts';
import { failureOfSource, type SourceFailure, type SourcePicture, sourceOfFile } from './sourcePicture.ts';

/** Takes chosen, dropped and pasted files. A file that is no picture leaves the source as it is and gives a reason. */
export function useSourceFile(onPick: (picture: SourcePicture) => void) {
  const [isSaving, setSaving] = useState(false);
  const [failure, setFailure] = useState<SourceFailure | null>(null);

  async function take(file: File | undefined): Promise<void> {
    if (!file) return;
    setSaving(true);
    setFailure(null);
    try {
      onPick(await sourceOfFile(file));
    } catch (error) {
      setFailure(failureOfSource(error));
    }
    setSaving(false);
  }

  return {
    isSaving,
    failure,
    take,
    dismissFailure: () => setFailure(null),
    /** For the element that files can be dropped on. */
    handlers: fileDropPasteHandlers(([file]) => void take(file), !isSaving),
  };
}
