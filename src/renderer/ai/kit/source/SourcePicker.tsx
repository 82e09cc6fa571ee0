/** Lets the user choose a picture from a board, the history, the library or this computer. */

import { FolderOpen, ImageUp } from 'lucide-react';
import { useId, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { messageOf } from '../../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { textOf } from '../../../locales/index.ts';
import { useIsMounted } from '../../../platform/useIsMounted.ts';
import { addToast, Button, Dialog, Message, SegmentedControl } from '../../../ui/index.ts';
import { BoardPictures } from './BoardPictures.tsx';
import { HistoryPictures } from './HistoryPictures.tsx';
import { LibraryPictures } from './LibraryPictures.tsx';
import styles from './Source.module.css';
import { referencePicture, SOURCE_FAILURES, type SourcePicture, sourceFailureText } from './sourcePicture.ts';
import { useSourceFile } from './useSourceFile.ts';

const PLACES = ['board', 'history', 'library', 'file'] as const;
type Place = (typeof PLACES)[number];

interface SourcePickerProps {
  boardId: ProjectId | null;
  /**
   * For pictures in the settings, such as a reference. Settings only store the id, so pictures of other users are
   * copied to the account.
   */
  isForSettings?: true;
  onPick: (picture: SourcePicture) => void;
  onClose: () => void;
}

/** Remembered, because users often choose several pictures from the same place. */
let lastPlace: Place = 'board';

export function SourcePicker({ boardId, isForSettings, onPick, onClose }: SourcePickerProps) {
  const { t } = useTranslation('aiTools');
  const [place, setPlace] = useState<Place>(lastPlace);
  const isOpen = useIsMounted();
  async function pick(picture: SourcePicture): Promise<void> {
    try {
      const picked = isForSettings ? await referencePicture(picture) : picture;
      // Storing a large file takes a while. The user may have canceled, and may even have chosen another picture.
      if (!isOpen.current) return;
      onPick(picked);
    } catch (error) {
      if (!isOpen.current) return;
      console.warn('[ai] a picture of somebody else could not be copied:', messageOf(error));
      addToast({ type: 'error', message: sourceFailureText(error) });
    }
    onClose();
  }
  return (
    <Dialog open onClose={onClose} title={t('source.title')} width={720}>
      <div className={styles.picker}>
        <SegmentedControl
          fullWidth
          value={place}
          onChange={(next) => {
            lastPlace = next as Place;
            setPlace(lastPlace);
          }}
          data={PLACES.map((value) => ({ value, label: t(`source.places.${value}`) }))}
        />
        <div className={styles.place}>
          {place === 'board' && <BoardPictures firstBoardId={boardId} onPick={(picture) => void pick(picture)} />}
          {place === 'history' && <HistoryPictures boardId={boardId} onPick={(picture) => void pick(picture)} />}
          {place === 'library' && <LibraryPictures onPick={(picture) => void pick(picture)} />}
          {place === 'file' && <FileChoice onPick={(picture) => void pick(picture)} />}
        </div>
      </div>
    </Dialog>
  );
}

function FileChoice({ onPick }: { onPick: (picture: SourcePicture) => void }) {
  const { t } = useTranslation('aiTools');
  const id = useId();
  const file = useSourceFile(onPick);
  return (
    <div className={styles.drop} {...file.handlers}>
      <Message
        icon={ImageUp}
        title={t(file.isSaving ? 'source.saving' : 'source.drop')}
        detail={
          file.failure && (
            <span className={styles.failure} role="alert">
              {textOf(SOURCE_FAILURES[file.failure])}
            </span>
          )
        }
      >
        <Button icon={FolderOpen} busy={file.isSaving} onClick={() => document.getElementById(id)?.click()}>
          {t('source.browse')}
        </Button>
      </Message>
      <input
        id={id}
        type="file"
        accept="image/*"
        hidden
        onChange={({ currentTarget }) => {
          void file.take(currentTarget.files?.[0]);
          // Reset the field, so that the same file can be chosen again after a failure.
          currentTarget.value = '';
        }}
      />
    </div>
  );
}
