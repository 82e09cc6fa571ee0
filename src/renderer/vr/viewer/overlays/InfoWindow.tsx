import { X } from 'lucide-react';
import { useEffect, useMemo, useRef } from 'react';
import type { VrInfoHotspot } from '../../../../shared/vr/model.ts';
import { useVrAssetUrl } from '../assets.tsx';
import { sanitizeVrInfoHtml } from '../sanitizeVrHtml.ts';
import styles from './Card.module.css';
import { RichText } from './Notice.tsx';

export interface InfoWindowProps {
  hotspot: VrInfoHotspot;
  closeLabel: string;
  onClose: () => void;
}

/** Shows the content of an info hotspot over the panorama. */
export function InfoWindow({ hotspot, closeLabel, onClose }: InfoWindowProps) {
  const { title, description, mediaType, image, video } = hotspot;
  const html = useMemo(() => sanitizeVrInfoHtml(description), [description]);
  const imageUrl = useVrAssetUrl(mediaType === 'image' ? image : null);
  const videoUrl = useVrAssetUrl(mediaType === 'video' ? video : null);
  return (
    <Card label={title} closeLabel={closeLabel} onClose={onClose}>
      {imageUrl && <img src={imageUrl} alt={title} />}
      {/* biome-ignore lint/a11y/useMediaCaption: tours have no captions */}
      {videoUrl && <video src={videoUrl} controls autoPlay playsInline />}
      {title && <h2>{title}</h2>}
      {html && <RichText html={html} />}
    </Card>
  );
}

export interface CardProps {
  label: string;
  closeLabel: string;
  onClose: () => void;
  /** Only the close button closes the card while this returns true. */
  hasInput?: () => boolean;
  children: React.ReactNode;
}

/** A card that Escape and a click outside close. The focus then returns to the previous element. */
export function Card({ label, closeLabel, onClose, hasInput = () => false, children }: CardProps) {
  const card = useRef<HTMLDivElement>(null);
  const dismiss = () => hasInput() || onClose();
  useEffect(() => {
    const before = document.activeElement;
    card.current?.focus();
    return () => {
      if (before instanceof HTMLElement && before.isConnected) before.focus();
    };
  }, []);
  return (
    <div className={styles.cover} onPointerDown={(event) => event.target === event.currentTarget && dismiss()}>
      <div
        ref={card}
        className={styles.card}
        role="dialog"
        aria-modal="true"
        aria-label={label}
        tabIndex={-1}
        // Tells the page around the viewer not to handle Escape itself.
        data-own-escape
        onKeyDown={(event) => {
          if (event.key !== 'Escape') return;
          event.stopPropagation();
          dismiss();
        }}
      >
        <button type="button" className={styles.cardClose} aria-label={closeLabel} onClick={onClose}>
          <X size={18} aria-hidden />
        </button>
        {children}
      </div>
    </div>
  );
}
