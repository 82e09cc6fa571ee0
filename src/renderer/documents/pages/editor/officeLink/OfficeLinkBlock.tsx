import { createReactBlockSpec } from '@blocknote/react';
import { FileText } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { PAGE_OFFICE_LINK_TYPE } from '../../../../../shared/pages/pageOfficeLinkContract.ts';
import styles from './OfficeLinkBlock.module.css';

/** Points at a Hangul document of the board. */
export const officeLinkBlock = createReactBlockSpec(
  {
    type: PAGE_OFFICE_LINK_TYPE,
    propSchema: { fileId: { default: '' }, name: { default: '' }, kind: { default: 'hwpx' } },
    content: 'none',
  },
  { render: ({ block }) => <OfficeLink name={block.props.name} kind={block.props.kind} /> },
);

function OfficeLink({ name, kind }: { name: string; kind: string }) {
  const { t } = useTranslation('pages');
  return (
    <div className={styles.link}>
      <FileText size={18} strokeWidth={1.6} aria-hidden />
      <span>{name || t('officeLink.untitled')}</span>
      <small>{kind.toUpperCase()}</small>
    </div>
  );
}
