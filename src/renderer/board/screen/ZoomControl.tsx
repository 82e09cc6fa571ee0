/*
 * Renders the history buttons, the zoom buttons and a menu with the view actions. Labels,
 * shortcuts and behavior come from VIEW_ACTIONS, and each action runs on the canvas from the
 * context. Only the button that fits the board calls its function directly, to pass its own
 * duration. The percentage subscribes to the viewport by itself, apart from the buttons.
 */
import { Maximize, Minus, Plus } from 'lucide-react';
import { useSyncExternalStore } from 'react';
import { textOf } from '../../locales/index.ts';
import { ActionMenu, IconButton } from '../../ui/index.ts';
import { fitBoard, VIEW_ACTIONS } from '../actions/viewActions.ts';
import { useCanvas } from '../canvas/CanvasContext.ts';
import { ActionButtons } from '../toolbar/ActionButtons.tsx';
import styles from './BoardScreen.module.css';

/** The undo and zoom buttons at the bottom of the board. */
export function ZoomControl() {
  const canvas = useCanvas();
  const action = (id: string) => VIEW_ACTIONS.find((candidate) => candidate.id === id);
  // Builds a button from the action with this id. An unknown id leaves `label` undefined, and then
  // nothing is rendered.
  const button = (id: string, icon: typeof Plus) => {
    const { label, shortcut, run } = action(id) ?? {};
    return (
      label && (
        <IconButton
          icon={icon}
          size="sm"
          label={textOf(label)}
          shortcut={shortcut ?? ''}
          tipSide="top"
          onClick={() => run?.(canvas)}
        />
      )
    );
  };
  return (
    <div className={styles.zoom} data-own-pointer data-zoom-control>
      <ActionButtons groups={['history']} />
      <span className={styles.line} />
      {button('zoomOut', Minus)}
      <ActionMenu
        groups={() => [
          {
            entries: VIEW_ACTIONS.map(({ label, shortcut, run }) => ({
              label: textOf(label),
              shortcut,
              // Wrapped so that the action gets the current canvas, and not whatever the menu
              // might pass.
              run: () => run(canvas),
            })),
          },
        ]}
      >
        <button type="button" className={styles.level} aria-label={textOf('canvas:zoom.level')}>
          <ZoomLevel />
        </button>
      </ActionMenu>
      {button('zoomIn', Plus)}
      <IconButton
        icon={Maximize}
        size="sm"
        label={textOf('canvas:zoom.fit')}
        shortcut="Shift+1"
        tipSide="top"
        onClick={() => fitBoard(canvas, { duration: 160 })}
      />
    </div>
  );
}

/** A separate component, because it rerenders at every frame of a moving view. */
function ZoomLevel() {
  const { viewport } = useCanvas();
  // The snapshot is the rounded percentage, not the viewport object. Zooms of 0.498 and 0.504 both
  // give 50, and React skips the render when the snapshot is equal.
  return `${useSyncExternalStore(viewport.subscribe, () => Math.round(viewport.get().zoom * 100))}%`;
}
