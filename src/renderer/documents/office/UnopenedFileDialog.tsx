import { Download, FileInput, Presentation } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useCanEditProjectItems } from '../../project/access/editRights.ts';
import { Button, Dialog } from '../../ui/index.ts';
import { importOfficeFile } from '../pages/import/importPages.ts';
import { DeckDialog } from '../slides/deck/DeckDialog.tsx';
import { openSlides } from '../slides/list/slideCommands.ts';
import { useOfficeList } from './list/useOfficeList.ts';
import { downloadOfficeFile, type NamedOfficeFile, readPresentation, unopenedFile } from './openFiles.ts';

const close = () => unopenedFile.setState({ file: null });

/** Shows what can be done with a file that no program on this computer can open. */
export default function UnopenedFileDialog({ file }: { file: NamedOfficeFile }) {
  const { t } = useTranslation(['officeFiles', 'common']);
  const { id, title, boardId } = file;
  const kind = useOfficeList(boardId).rows.find((row) => row.id === id)?.kind;
  const canEdit = useCanEditProjectItems(boardId);
  const [deck, setDeck] = useState<File | null>(null);

  async function makeSlides(): Promise<void> {
    const presentation = await readPresentation(file);
    if (presentation) setDeck(presentation);
    else close();
  }
  function closeAnd(run: () => unknown) {
    return () => {
      close();
      run();
    };
  }

  if (deck)
    return <DeckDialog files={[deck]} boardId={boardId} onOpen={(made) => openSlides(boardId, made)} onClose={close} />;
  return (
    <Dialog
      open
      onClose={close}
      title={t('openFailed', { name: title })}
      width={480}
      actions={
        <>
          <Button onClick={close}>{t('common:actions.close')}</Button>
          <Button icon={Download} onClick={closeAnd(() => downloadOfficeFile(id))}>
            {t('download')}
          </Button>
          {canEdit && (kind === 'docx' || kind === 'hwpx') && (
            <Button variant="primary" icon={FileInput} onClick={closeAnd(() => importOfficeFile(boardId, file))}>
              {t('makePage')}
            </Button>
          )}
          {canEdit && kind === 'pptx' && (
            <Button variant="primary" icon={Presentation} onClick={() => void makeSlides()}>
              {t('makeSlides')}
            </Button>
          )}
        </>
      }
    >
      {t('errors.office_not_built')}
    </Dialog>
  );
}
