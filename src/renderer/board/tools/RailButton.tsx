import type { LucideIcon } from 'lucide-react';
import type { ComponentProps } from 'react';
import { Tip } from '../../ui/index.ts';
import styles from './ToolRail.module.css';

interface RailButtonProps extends ComponentProps<'button'> {
  id: string;
  label: string;
  icon: LucideIcon;
  shortcut?: string | undefined;
  /** Shows only the icon, with the label as a tooltip. */
  compact: boolean;
}

export function RailButton({ id, label, icon: Icon, shortcut, compact, ...rest }: RailButtonProps) {
  // The options of the tool appear in the same place.
  const hasOptions = rest['aria-expanded'] === true || rest['aria-pressed'] === true;
  return (
    <Tip label={label} shortcut={shortcut} side="right" quiet={hasOptions}>
      <button type="button" {...rest} className={`board-global-tool ${styles.tool}`} data-cell={id} aria-label={label}>
        <Icon size={18} strokeWidth={1.6} aria-hidden />
        {!compact && <span className="board-global-tool-label">{label}</span>}
      </button>
    </Tip>
  );
}
