import { X } from 'lucide-react';
import { type CSSProperties, useMemo } from 'react';
import {
  VR_VIEWER_NOTICE_BG_ALPHA,
  type VrNoticeDesign,
  type VrProjectNotice,
} from '../../../../shared/vr/vrProjectSchema.ts';
import { sanitizeVrInfoHtml } from '../sanitizeVrHtml.ts';
import styles from './Notice.module.css';

export interface NoticeProps {
  notice: VrProjectNotice;
  design: VrNoticeDesign;
  closeLabel: string;
  onClose: () => void;
}

export function isNoticeShown({ enabled, text, html }: VrProjectNotice): boolean {
  return enabled && (text.trim() !== '' || html.trim() !== '');
}

export function Notice({ notice, design, closeLabel, onClose }: NoticeProps) {
  const html = useMemo(() => sanitizeVrInfoHtml(notice.html), [notice.html]);
  const looks = {
    '--notice-scale': design.scale,
    background: `color-mix(in srgb, ${design.bgColor} ${VR_VIEWER_NOTICE_BG_ALPHA * 100}%, transparent)`,
    color: design.textColor,
  } as CSSProperties;
  return (
    <aside className={styles.notice} style={looks}>
      {html ? <RichText html={html} /> : <div className={styles.rich}>{notice.text}</div>}
      <button type="button" aria-label={closeLabel} onClick={onClose}>
        <X size={16} aria-hidden />
      </button>
    </aside>
  );
}

/** `html` must have passed `sanitizeVrInfoHtml`. */
export function RichText({ html }: { html: string }) {
  // biome-ignore lint/security/noDangerouslySetInnerHtml: both callers sanitize it
  return <div className={styles.rich} dangerouslySetInnerHTML={{ __html: html }} />;
}
