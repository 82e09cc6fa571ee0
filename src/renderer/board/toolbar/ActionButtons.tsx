import { AlignStartVertical } from 'lucide-react';
import { useEffect, useReducer } from 'react';
import { useTranslation } from 'react-i18next';
import { textOf } from '../../locales/index.ts';
import { type ActionGroup, actionContextOf, isActionPossible } from '../actions/boardAction.ts';
import { useBoardView, useCanvas, useCanvasState } from '../canvas/CanvasContext.ts';
import { firstShortcut } from '../keyboard/shortcuts.ts';
import { offeredActions } from '../menu/ActionEntries.tsx';
import styles from './ActionButtons.module.css';
import { PanelButton } from './controls.tsx';
import { NodeDangerButton, NodeIconButton } from './nodeButtons.tsx';

interface ActionButtonsProps {
  groups: readonly ActionGroup[];
  tipSide?: 'top' | 'right' | 'bottom' | 'left';
}

/** Buttons for the available actions of these groups. */
export function ActionButtons({ groups, tipSide = 'top' }: ActionButtonsProps) {
  const canvas = useCanvas();
  // Rerender when one of these or the board changes, because the actions depend on them.
  useCanvasState(({ selection }) => selection);
  useCanvasState(({ arriving }) => arriving);
  useBoardView((view) => view);
  const [, rerender] = useReducer((count: number) => count + 1, 0);
  useEffect(() => canvas.features.followActions(rerender), [canvas]);
  const context = actionContextOf(canvas);
  return groups
    .flatMap((group) => offeredActions(group, context))
    .map((action) => {
      const { id, icon, label, shortcut, pressed, reason, danger } = action;
      const why = reason?.(context);
      const keys = firstShortcut(shortcut);
      const ActionButton = danger ? NodeDangerButton : NodeIconButton;
      return (
        <ActionButton
          key={id}
          icon={icon}
          label={textOf(why ?? (typeof label === 'function' ? label(context) : label))}
          {...(keys && !why && { shortcut: keys })}
          {...(pressed && { pressed: pressed(context) })}
          tipSide={tipSide}
          aria-disabled={!isActionPossible(action, context)}
          onClick={() => isActionPossible(action, context) && action.run(context)}
        />
      );
    });
}

export function AlignButtons() {
  const { t } = useTranslation('canvas');
  return (
    <PanelButton icon={AlignStartVertical} label={t('align.label')}>
      <div className={styles.align} data-own-pointer>
        <ActionButtons groups={['align']} tipSide="bottom" />
      </div>
    </PanelButton>
  );
}
