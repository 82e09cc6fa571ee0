import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { MAX_SLIDES_TITLE_LENGTH } from '../../../../shared/limits.ts';
import { Button, Dialog, Form, TextField } from '../../../ui/index.ts';
import { nameOfCopy } from '../list/slideCommands.ts';
import { useSlides } from '../workspaceContext.ts';

interface SaveAsDialogProps {
  onClose: () => void;
  /** Receives null if the user has accepted the suggested name, or entered none. */
  onSave: (name: string | null) => void;
}

/** Asks for the name before the copy is created. Otherwise, the typed name would choose tools on the open page. */
export function SaveAsDialog({ onClose, onSave }: SaveAsDialogProps) {
  const { t } = useTranslation(['markup', 'common']);
  const suggested = useSlides(({ document }) => nameOfCopy(document?.title ?? ''));
  const [name, setName] = useState(suggested);
  const save = () => {
    const entered = name.trim();
    onSave(entered && entered !== suggested ? entered : null);
  };
  return (
    <Dialog
      open
      onClose={onClose}
      title={t('documents.saveAs')}
      actions={
        <>
          <Button onClick={onClose}>{t('common:actions.cancel')}</Button>
          <Button variant="primary" onClick={save}>
            {t('documents.save')}
          </Button>
        </>
      }
    >
      <Form onSubmit={save}>
        <TextField
          label={t('documents.saveAsName')}
          value={name}
          maxLength={MAX_SLIDES_TITLE_LENGTH}
          data-autofocus
          onFocus={(event) => event.currentTarget.select()}
          onChange={setName}
        />
      </Form>
    </Dialog>
  );
}
