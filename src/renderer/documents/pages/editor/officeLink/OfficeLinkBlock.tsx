import { createReactBlockSpec } from '@blocknote/react';
import { FileText } from 'lucide-react';
import { createContext, useContext } from 'react';
import { useTranslation } from 'react-i18next';
import { OFFICE_DESKTOP_FLAG } from '../../../../../shared/office/officeDesktopSwitch.ts';
import { PAGE_OFFICE_LINK_TYPE, type PageOfficeLinkProps } from '../../../../../shared/pages/pageOfficeLinkContract.ts';
import { isFlagOn } from '../../../../bridge/index.ts';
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
  const canOpen = isFlagOn(OFFICE_DESKTOP_FLAG);
  return (
    <button
      type="button"
      className={styles.link}
      disabled={!canOpen}
      title={canOpen ? undefined : t('officeLink.unavailable')}
      onClick={() => void openOfficeFile({ id: fileId, title, boardId })}
    >
      <FileText size={18} strokeWidth={1.6} aria-hidden />
      <span>{title}</span>
      <small>{kind.toUpperCase()}</small>
    </button>
  );
}
