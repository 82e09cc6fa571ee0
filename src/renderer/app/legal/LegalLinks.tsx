/*
 * Shows one button for each legal document, separated by dots, and opens the chosen one in a
 * dialog above the current page.
 */
import { Fragment, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { TextButton } from '../../ui/index.ts';
import { LEGAL_DOCUMENTS, LegalDocument, type LegalDocumentName } from './LegalDocument.tsx';

/** Opens the legal documents inside the program. */
export function LegalLinks() {
  const { t } = useTranslation();
  // The name of the open document, or null if none is open. A single value means that two dialogs
  // can't be open at once.
  const [open, setOpen] = useState<LegalDocumentName | null>(null);
  return (
    <>
      {LEGAL_DOCUMENTS.map((name, position) => (
        <Fragment key={name}>
          {position > 0 && ' · '}
          <TextButton onClick={() => setOpen(name)}>{t(`legal.${name}`)}</TextButton>
        </Fragment>
      ))}
      {open && <LegalDocument name={open} onClose={() => setOpen(null)} />}
    </>
  );
}
