import { useState } from 'react';
import { fileDropPasteHandlers } from '../../../project/pictures/reviewPhotos.ts';
import { failureOfSource, type SourceFailure, type SourcePicture, sourceOfFile } from './sourcePicture.ts';

/**
 * Accepts chosen, dropped and pasted files. An invalid file leaves the source unchanged and returns the reason. If the file
 * replaces another source, `whileSaving` must disable the button of the page: the user would pay for a result of the old one.
 */
export function useSourceFile(
  onPick: (picture: SourcePicture) => void,
  whileSaving = (save: () => Promise<void>): Promise<void> => save(),
) {
  const [isSaving, setSaving] = useState(false);
  const [failure, setFailure] = useState<SourceFailure | null>(null);

  async function take(file: File | undefined): Promise<void> {
    if (!file) return;
    setSaving(true);
    setFailure(null);
    try {
      await whileSaving(async () => onPick(await sourceOfFile(file)));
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
