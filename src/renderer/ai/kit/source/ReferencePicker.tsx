import { type ReactNode, useState } from 'react';
import type { ProjectId } from '../../../../shared/ids.ts';
import { SourcePicker } from './SourcePicker.tsx';
import type { SourcePicture } from './sourcePicture.ts';

interface ReferencePickerProps {
  boardId: ProjectId | null;
  onPick: (picture: SourcePicture) => void;
  /** Returns the button for adding a reference image. */
  children: (choose: () => void) => ReactNode;
}

export function ReferencePicker({ boardId, onPick, children }: ReferencePickerProps) {
  const [isPicking, setPicking] = useState(false);
  return (
    <>
      {children(() => setPicking(true))}
      {isPicking && <SourcePicker isForSettings boardId={boardId} onPick={onPick} onClose={() => setPicking(false)} />}
    </>
  );
}
