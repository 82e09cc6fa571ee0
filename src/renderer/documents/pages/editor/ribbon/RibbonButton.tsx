import { useComponentsContext } from '@blocknote/react';
import type { LucideIcon } from 'lucide-react';

interface RibbonButtonProps {
  label: string;
  icon: LucideIcon;
  disabled?: boolean;
  /** Set for toggle buttons. */
  pressed?: boolean;
  onClick: () => void;
}

export function RibbonButton({ label, icon: Icon, disabled = false, pressed, onClick }: RibbonButtonProps) {
  const { FormattingToolbar } = useComponentsContext() ?? {};
  if (!FormattingToolbar) return null;
  const button = (
    <FormattingToolbar.Button
      className="bn-button"
      label={label}
      mainTooltip={label}
      isDisabled={disabled}
      isSelected={pressed === true}
      icon={<Icon size={16} strokeWidth="var(--sorn-icon-stroke-width)" />}
      onClick={onClick}
    />
  );
  return pressed === undefined ? (
    button
  ) : (
    <span className="page-ribbon__toggle" data-on={pressed}>
      {button}
    </span>
  );
}
