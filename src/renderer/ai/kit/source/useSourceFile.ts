import { useState } from 'react';
import { fileDropPasteHandlers } from '../../../project/pictures/reviewPhotos.ts';
import { failureOfSource, type SourceFailure, type SourcePicture, sourceOfFile } from './sourcePicture.ts';

/** Accepts chosen, dropped and pasted files. An invalid file leaves the source unchanged and returns the reason. */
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
    /** Properties of the element on which files, and items of the library, can be dropped. */
    handlers: { ...fileDropPasteHandlers(([file]) => void take(file), !isSaving), 'data-source-drop': true },
  };
}
