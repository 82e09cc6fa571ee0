/** The look of an Office file on a board. It doesn't load the file, because guests get its preview in another way. */
import type { ComponentProps } from 'react';
import { useTranslation } from 'react-i18next';
import type { OfficeFileKind } from '../../../../shared/office/officeFiles.ts';
import card from '../../../board/files/DocumentCard.module.css';
import { OfficeIcon } from '../OfficeIcon.tsx';
import styles from './OfficeCard.module.css';

interface OfficeCardProps extends ComponentProps<'div'> {
  kind: OfficeFileKind;
  title: string;
  detail: string | null | undefined;
  /** The address of an image of the first page. */
  picture: string | null | undefined;
}

/** The children are shown over the preview. */
export function OfficeCard({ kind, title, detail, picture, children, ...rest }: OfficeCardProps) {
  const { t } = useTranslation('officeFiles');
  return (
    <div className={card.card} {...rest}>
      <div className={card.sheet}>
        {picture ? (
          <img className={styles.picture} src={picture} alt="" draggable={false} />
        ) : (
          <span className={card.icon}>
            <OfficeIcon kind={kind} size={40} />
            <span className={card.kind}>{t(`kinds.${kind}`)}</span>
          </span>
        )}
        {children}
      </div>
      <div className={card.facts}>
        <span className={card.name} title={title}>
          {title}
        </span>
        <span className={card.details}>{detail}</span>
      </div>
    </div>
  );
}
