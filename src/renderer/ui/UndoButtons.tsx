import { Redo2, Undo2 } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { IconButton, type IconButtonProps } from './Button.tsx';

interface UndoButtonsProps extends Pick<IconButtonProps, 'size' | 'tipSide'> {
  canUndo: boolean;
  canRedo: boolean;
  undo: () => void;
  redo: () => void;
}

/** The editor itself handles the shortcuts that the buttons show. */
export function UndoButtons({ canUndo, canRedo, undo, redo, ...look }: UndoButtonsProps) {
  const { t } = useTranslation();
  return (
    <>
      <IconButton
        {...look}
        icon={Undo2}
        label={t('actions.undo')}
        shortcut="Mod+Z"
        disabled={!canUndo}
        onClick={() => undo()}
      />
      <IconButton
        {...look}
        icon={Redo2}
        label={t('actions.redo')}
        shortcut="Mod+Shift+Z"
        disabled={!canRedo}
        onClick={() => redo()}
      />
    </>
  );
}
