import { createReactBlockSpec } from '@blocknote/react';
import { FileText } from 'lucide-react';
import { createContext, useContext } from 'react';
import { useTranslation } from 'react-i18next';
import { PAGE_OFFICE_LINK_TYPE, type PageOfficeLinkProps } from '../../../../../shared/pages/pageOfficeLinkContract.ts';
import { openOfficeFile } from '../../../office/openFiles.ts';
import styles from './OfficeLinkBlock.module.css';

/** The project of the page. */
export const PageBoardId = createContext('');

/** A link to a Hangul document of the board. */
export const officeLinkBlock = createReactBlockSpec(
  {
    type: PAGE_OFFICE_LINK_TYPE,
    propSchema: { fileId: { default: '' }, name: { default: '' }, kind: { default: 'hwpx' } },
    content: 'none',
  },
  { render: ({ block }) => <OfficeLink {...block.props} /> },
);

function OfficeLink({ fileId, name, kind }: Record<keyof PageOfficeLinkProps, string>) {
  const { t } = useTranslation('pages');
  const boardId = useContext(PageBoardId);
  const title = name || t('officeLink.untitled');
  return (
    <button type="button" className={styles.link} onClick={() => void openOfficeFile({ id: fileId, title, boardId })}>
      <FileText size={18} strokeWidth={1.6} aria-hidden />
      <span>{title}</span>
      <small>{kind.toUpperCase()}</small>
    </button>
  );
}
