/** The look of a page on a board. It doesn't load the page, because guests get its content in another way. */
import { FileText } from 'lucide-react';
import type { ComponentProps, ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import type { ExcerptLine } from '../../../../shared/pages/pageExcerpt.ts';
import styles from './PageCard.module.css';

interface PageCardProps extends Omit<ComponentProps<'div'>, 'title'> {
  icon: string | null | undefined;
  /** A text, or the field to enter it. */
  title: ReactNode;
}

export function PageCard({ icon, title, children, ...rest }: PageCardProps) {
  return (
    <div className={styles.card} {...rest}>
      <header className={styles.header}>
        {icon ? <span>{icon}</span> : <FileText size={18} strokeWidth={1.6} aria-hidden />}
        {typeof title === 'string' ? <h3>{title}</h3> : title}
      </header>
      {children}
    </div>
  );
}

/** Pass null while the lines are unknown. */
export function PageLines({ lines }: { lines: readonly ExcerptLine[] | null }) {
  const { t } = useTranslation('pages');
  return (
    <div className={styles.lines}>
      {lines?.length === 0 && <p className={styles.empty}>{t('card.empty')}</p>}
      {lines?.map(({ kind, words, isWithoutVat }, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: lines have no id
        <p key={index} data-kind={kind}>
          {kind === 'picture' || kind === 'estimate'
            ? [t(`card.${kind}`), words, isWithoutVat && t('card.withoutVat')].filter(Boolean).join(' · ')
            : words}
        </p>
      ))}
    </div>
  );
}
