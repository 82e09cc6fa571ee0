import { useEffect } from 'react';
import { useTranslation } from 'react-i18next';
import { RoomDrawing } from '../frame/RoomDrawing.tsx';
import { markStartup } from '../session/startupReport.ts';
import styles from './EmptyHome.module.css';

/** Stands in until there are projects to show. */
export default function EmptyHome() {
  const { t } = useTranslation();
  useEffect(() => markStartup('homeListReady'), []);
  return (
    <div className={styles.home}>
      <div className={styles.picture}>
        <RoomDrawing />
      </div>
      <div>
        <h1>{t('emptyHome.title')}</h1>
        <p>{t('emptyHome.detail')}</p>
      </div>
    </div>
  );
}
