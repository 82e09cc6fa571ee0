import { ArrowLeft } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { Button } from '../../../ui/index.ts';
import styles from './support.module.css';

export function BackButton({ onClick }: { onClick: () => void }) {
  const { t } = useTranslation('account');
  return (
    <Button variant="quiet" icon={ArrowLeft} className={styles.back} onClick={onClick}>
      {t('support.back')}
    </Button>
  );
}
