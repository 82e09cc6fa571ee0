/** Chooses a picture from a board, the history, the library or this computer. */
import { FolderOpen, ImageUp } from 'lucide-react';
import { useId, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { textOf } from '../../../locales/index.ts';
import { Button, Dialog, Message, SegmentedControl } from '../../../ui/index.ts';
import { BoardPictures } from './BoardPictures.tsx';
import { HistoryPictures } from './HistoryPictures.tsx';
import { LibraryPictures } from './LibraryPictures.tsx';
import styles from './Source.module.css';
import { SOURCE_FAILURES, type SourcePicture } from './sourcePicture.ts';
import { useSourceFile } from './useSourceFile.ts';

const PLACES = ['board', 'history', 'library', 'file'] as const;
type Place = (typeof PLACES)[number];

interface SourcePickerProps {
  boardId: string | null;
  onPick: (picture: SourcePicture) => void;
  onClose: () => void;
}

/** People mostly pick several pictures from the same place. */
let lastPlace: Place = 'board';

export function SourcePicker({ boardId, onPick, onClose }: SourcePickerProps) {
  const { t } = useTranslation('aiTools');
  const [place, setPlace] = useState<Place>(lastPlace);
  const pick = (picture: SourcePicture) => {
    onPick(picture);
    onClose();
  };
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
          {place === 'board' && <BoardPictures firstBoardId={boardId} onPick={pick} />}
          {place === 'history' && <HistoryPictures onPick={pick} />}
          {place === 'library' && <LibraryPictures onPick={pick} />}
          {place === 'file' && <FileChoice onPick={pick} />}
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
          // The same file can be chosen again after a failure.
          currentTarget.value = '';
        }}
      />
    </div>
  );
}
