import { createReactBlockSpec } from '@blocknote/react';
import { Puzzle } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import styles from './UnsupportedBlock.module.css';

export const UNSUPPORTED_BLOCK_TYPE = 'unsupportedBlock';

/** Takes the place of a block that the editor can't show. `stored` is that block as JSON text. */
export const unsupportedBlock = createReactBlockSpec(
  { type: UNSUPPORTED_BLOCK_TYPE, propSchema: { stored: { default: '' } }, content: 'none' },
  { render: () => <Placeholder /> },
);

function Placeholder() {
  const { t } = useTranslation('pages');
  return (
    <div className={styles.placeholder} contentEditable={false}>
      <Puzzle size={18} strokeWidth={1.6} aria-hidden />
      <span>{t('unsupportedBlock')}</span>
    </div>
  );
}
