import { useTranslation } from 'react-i18next';
import type { NodeView } from '../../board/nodes/nodeView.ts';
import { pictureView } from '../../board/nodes/picture/PictureNode.tsx';
import styles from './GuestPage.module.css';

/** An image that is being generated. Its progress is only known to the account that generates it. */
export const unfinishedImageView: NodeView = { ...pictureView, View: UnfinishedImage };

function UnfinishedImage() {
  const { t } = useTranslation('guest');
  return <div className={styles.unfinished}>{t('unfinishedImage')}</div>;
}
