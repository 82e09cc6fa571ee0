/*
 * Edits the name of a page in place and passes it to the rename command only if it is not empty
 * and has changed.
 */
import { useTranslation } from 'react-i18next';
import type { PageRecord } from '../../../../shared/channels/pages.ts';
import { MAX_DOCUMENT_TITLE_LENGTH } from '../../../../shared/limits.ts';
import { InlineName } from '../../../ui/InlineName.tsx';
import { renamePage, titleOf } from '../pageCommands.ts';

export function PageNameField({ page, onDone }: { page: PageRecord; onDone: () => void }) {
  const { t } = useTranslation('pages');
  const title = titleOf(page);
  return (
    <InlineName
      name={title}
      maxLength={MAX_DOCUMENT_TITLE_LENGTH}
      label={t('newNameOf', { name: title })}
      onDone={(name) => {
        onDone();
        // For an untitled page, the field starts with the placeholder title. Leaving it as it is
        // sends nothing, so the placeholder is not stored as a real title.
        if (name && name !== title) void renamePage(page.id, name);
      }}
    />
  );
}
