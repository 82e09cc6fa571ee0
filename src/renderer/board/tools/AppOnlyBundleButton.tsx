import { MonitorDown } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { desktopPlatform } from '../../platform/desktopPlatform.ts';
import { addToast, Tip } from '../../ui/index.ts';
import { APP_ONLY_BUNDLE } from './appOnlyTools.ts';
import styles from './ToolRail.module.css';

const SYSTEMS = { windows: 'Windows', mac: 'macOS' } as const;

interface AppOnlyBundleButtonProps {
  compact: boolean;
  /** Explains to guests why only the owner of the board can use these tools. */
  ownerOnlyHint?: string | null;
}

/** A placeholder for tools that work only in the desktop program. */
export function AppOnlyBundleButton({ compact, ownerOnlyHint = null }: AppOnlyBundleButtonProps) {
  const { t } = useTranslation('common');
  const label = t('appOnly.bundle');
  const platform = desktopPlatform();
  const appHint = platform ? t('appOnly.hintFor', { system: SYSTEMS[platform] }) : t('appOnly.hint');
  const hint = ownerOnlyHint ?? appHint;
  return (
    <Tip label={hint} side="bottom">
      <button
        type="button"
        className={`board-global-tool board-global-tool-standalone ${styles.tool}`}
        data-cell={APP_ONLY_BUNDLE}
        aria-label={compact ? label : undefined}
        aria-disabled
        // Touch screens show no tooltips.
        onClick={() => addToast({ message: hint, replaceKey: APP_ONLY_BUNDLE })}
      >
        <MonitorDown size={18} strokeWidth={1.6} aria-hidden />
        {!compact && <span className="board-global-tool-label">{label}</span>}
      </button>
    </Tip>
  );
}
