/** The look of slides on a board. It doesn't load the slides, because guests get their preview in another way. */
import { Presentation } from 'lucide-react';
import type { ComponentProps, Ref } from 'react';
import styles from './SlideCard.module.css';

interface SlideCardProps extends ComponentProps<'div'> {
  title: string;
  detail: string | null | undefined;
  /** The address of an image. */
  preview: string | null | undefined;
  previewRef?: Ref<HTMLDivElement>;
}

export function SlideCard({ title, detail, preview, previewRef, ...rest }: SlideCardProps) {
  return (
    <div className={styles.card} {...rest}>
      <div ref={previewRef} className={styles.preview}>
        {preview ? (
          <img src={preview} alt="" draggable={false} />
        ) : (
          <Presentation size={28} strokeWidth={1.4} aria-hidden />
        )}
      </div>
      <div className={styles.caption}>
        <h3 title={title}>{title}</h3>
        <span>{detail}</span>
      </div>
    </div>
  );
}
