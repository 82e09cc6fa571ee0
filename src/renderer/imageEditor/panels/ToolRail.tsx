/*
 * Shows the tool bar at the side: a button for each group of tools, a button to load a picture,
 * and the two colors. Tools, picture loading and the color actions run through
 * `runToolbarCommand`, which gets callbacks in `inputs` to open a color or the picture picker.
 * Picked colors go directly to the editor. `ToolRail` holds the state for the open menu, the open
 * color and the last tool of each group, and passes the color state down to `Colors` and
 * `ColorWell`.
 */
import { ArrowLeftRight, ImagePlus, RotateCcw } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { IconButton, type MenuAnchor, PointMenu, Tip } from '../../ui/index.ts';
import { runToolbarCommand, type ToolbarInputs } from '../editor/toolbarCommands.ts';
import { useEditorDocument, useEditorUi, useImageEditor } from '../page/editorContext.ts';
import { type EditorTool, TOOL_GROUPS, type ToolId } from '../tools/toolList.ts';
import { ColorPopover } from './ColorPopover.tsx';
import styles from './ToolRail.module.css';

type ColorName = 'foreground' | 'background';

export function ToolRail({ onPickPicture }: { onPickPicture: () => void }) {
  const { t } = useTranslation('imageEditor');
  const { editor } = useImageEditor();
  const tool = useEditorUi((state) => state.tool);
  // Maps the index of a group to the tool last chosen in it here. The button of a group thus keeps
  // its icon after the user changes to a tool of another group. A group without an entry shows its
  // first tool.
  const [lastTools, setLastTools] = useState<Readonly<Record<number, ToolId>>>({});
  // Null while the menu is closed. `group` is an index into `TOOL_GROUPS`.
  const [menu, setMenu] = useState<{ anchor: MenuAnchor; group: number } | null>(null);
  // Kept here and not in `Colors`, because toolbar commands can also open a color through
  // `inputs`. One value for both colors means that at most one popover is open.
  const [openColor, setOpenColor] = useState<ColorName | null>(null);
  const inputs: ToolbarInputs = { openColor: setOpenColor, pickPicture: onPickPicture };

  // Used by the buttons and by the menu entries. It passes null where the other buttons pass their
  // click event.
  function choose(group: number, id: ToolId): void {
    setLastTools({ ...lastTools, [group]: id });
    runToolbarCommand(editor, id, null, inputs);
  }

  // Places the menu next to the button, 4 pixels to the right and 4 pixels above its top edge. A
  // button with its right edge at 48 and its top at 100 gives the anchor 52, 96. The button is
  // passed along as the element for `returnFocus`.
  const openMenu = (group: number, { currentTarget }: { currentTarget: HTMLElement }) => {
    const { right, top } = currentTarget.getBoundingClientRect();
    setMenu({ group, anchor: { x: right + 4, y: top - 4, returnFocus: currentTarget } });
  };

  return (
    <nav className={styles.rail} aria-label={t('tools.label')}>
      {TOOL_GROUPS.map((group, index) => {
        // Undefined if the active tool belongs to another group. The button is then not pressed,
        // and a click selects the shown tool instead of opening the menu.
        const current = group.find(({ id }) => id === tool);
        // The active tool comes first, then the remembered one, then the first of the group. The
        // cast relies on every group having at least one tool.
        const shown = current ?? group.find(({ id }) => id === lastTools[index]) ?? (group[0] as EditorTool);
        const hasMore = group.length > 1;
        return (
          <IconButton
            key={group[0]?.id}
            icon={shown.icon}
            label={t(`tools.${shown.id}`)}
            shortcut={shown.shortcut}
            tipSide="right"
            pressed={current !== undefined}
            className={hasMore ? styles.group : undefined}
            data-tool={shown.id}
            // A click on the selected tool opens the menu with the other tools of its group.
            onClick={(event) => (current && hasMore ? openMenu(index, event) : choose(index, shown.id))}
            onContextMenu={(event) => {
              // Also suppresses the browser's context menu for a group with a single tool, which
              // has no menu of its own.
              event.preventDefault();
              if (hasMore) openMenu(index, event);
            }}
          />
        );
      })}
      <IconButton
        icon={ImagePlus}
        label={t('tools.imageLoad')}
        tipSide="right"
        disabled={editor.isReadOnly}
        onClick={(event) => runToolbarCommand(editor, 'imageLoad', event, inputs)}
      />
      <div className={styles.gap} />
      <Colors open={openColor} onOpen={setOpenColor} inputs={inputs} />
      <PointMenu
        anchor={menu?.anchor ?? null}
        onClose={() => setMenu(null)}
        groups={() => [
          {
            entries: (TOOL_GROUPS[menu?.group ?? 0] ?? []).map(({ id, shortcut }) => ({
              label: t(`tools.${id}`),
              shortcut,
              checked: id === tool,
              // Goes through `choose`, so that the button of the group takes over the icon of the
              // picked tool.
              run: () => choose(menu?.group ?? 0, id),
            })),
          },
        ]}
      />
    </nav>
  );
}

interface ColorsProps {
  open: ColorName | null;
  onOpen: (which: ColorName | null) => void;
  inputs: ToolbarInputs;
}

/**
 * The background well comes first in the markup, and the foreground well follows it. The two
 * buttons below swap or reset the colors.
 */
function Colors({ open, onOpen, inputs }: ColorsProps) {
  const { t } = useTranslation('imageEditor');
  const { editor } = useImageEditor();
  return (
    <div className={styles.colors}>
      <div className={styles.pair}>
        {(['background', 'foreground'] as const).map((which) => (
          <ColorWell key={which} which={which} isOpen={open === which} onOpen={onOpen} />
        ))}
      </div>
      <div className={styles.colorActions}>
        {(
          [
            ['swapColors', ArrowLeftRight, 'X'],
            ['resetColors', RotateCcw, 'D'],
          ] as const
        ).map(([id, icon, shortcut]) => (
          <IconButton
            key={id}
            icon={icon}
            size="sm"
            tipSide="right"
            label={t(`tools.${id}`)}
            shortcut={shortcut}
            onClick={(event) => runToolbarCommand(editor, id, event, inputs)}
          />
        ))}
      </div>
    </div>
  );
}

/**
 * Its open state belongs to the parent: a click reports this color, or null if it is already open.
 * Opening one well therefore closes the other.
 */
function ColorWell({ which, isOpen, onOpen }: Pick<ColorsProps, 'onOpen'> & { which: ColorName; isOpen: boolean }) {
  const { t } = useTranslation('imageEditor');
  const { editor } = useImageEditor();
  // `which` is also the name of the document's field, so reading and setting use the same key.
  const color = useEditorDocument(({ doc }) => doc[which]);
  const label = t(`tools.${which}`);
  return (
    <ColorPopover
      color={color}
      isOpen={isOpen}
      position="right-end"
      onClose={() => onOpen(null)}
      onPick={(next) => editor.setColors({ [which]: next })}
    >
      <Tip label={label} side="right" quiet={isOpen}>
        <button
          type="button"
          className={styles.well}
          data-which={which}
          aria-label={`${label} ${color}`}
          aria-pressed={isOpen}
          style={{ background: color }}
          onClick={() => onOpen(isOpen ? null : which)}
        />
      </Tip>
    </ColorPopover>
  );
}
