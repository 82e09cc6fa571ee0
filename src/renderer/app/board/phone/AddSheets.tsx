/*
 * Provides three sheets for adding things to a board on a phone: a grid of tools, the settings of
 * a single tool, and a form for a link. The grid adds simple tools by itself and hands the others
 * to its parent, which then shows the matching sheet. Each sheet closes before it changes the
 * canvas, so the user sees the result on the board.
 */
import { Link, type LucideIcon, SwatchBook } from 'lucide-react';
import { Suspense, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useBoardView, useCanvas } from '../../../board/canvas/CanvasContext.ts';
import { SELECT_TOOL } from '../../../board/canvas/canvas.ts';
import { placeInView } from '../../../board/gestures/placeGesture.ts';
import { addLinkCard, pastedLink } from '../../../board/links/linkCards.ts';
import type { BoardTool } from '../../../board/tools/boardTool.ts';
import { textOf } from '../../../locales/index.ts';
import { Button, Dialog, TextField } from '../../../ui/index.ts';
import styles from './MobileBoardBar.module.css';

/** These tools are in the bar, or they need a mouse. */
const NOT_LISTED = [SELECT_TOOL, 'hand', 'pen', 'connect'];
/** The windows and panels of these tools are too wide for a phone. */
const WIDE_GROUPS: readonly unknown[] = ['ai', 'library'];

/**
 * The parent decides which sheet is open. onLink, onOnline and onTool therefore replace this
 * sheet, and onClose isn't called along with them.
 */
interface AddSheetProps {
  onClose: () => void;
  onLink: () => void;
  onOnline: () => void;
  /** Called for a tool that has settings, to show them before adding the node. */
  onTool: (tool: BoardTool) => void;
}

export function AddSheet({ onClose, onLink, onOnline, onTool }: AddSheetProps) {
  const { t } = useTranslation('phone');
  const canvas = useCanvas();
  const isEditable = useBoardView(({ editable }) => editable);
  // A tool has to pass all four tests. On a board that can't be edited, only tools marked readOnly
  // remain, and a tool without isAllowed counts as allowed.
  const tools = canvas.features.tools.filter(
    (tool) =>
      !NOT_LISTED.includes(tool.id) &&
      !WIDE_GROUPS.includes(tool.group) &&
      (isEditable || tool.readOnly) &&
      (tool.isAllowed?.(canvas) ?? true),
  );

  function openAddMenuItem(tool: BoardTool): void {
    // Both parts are needed for the settings sheet. A tool with Options but without create is run
    // or activated below, and ChosenTool can show its settings while it is active.
    if (tool.create && tool.Options) {
      onTool(tool);
      return;
    }
    onClose();
    // A tool that can create its node is placed in the visible part at once, without a tap on the
    // board. One with an action of its own runs it, and the rest become the active tool.
    if (tool.create) placeInView(canvas, tool.create);
    else if (tool.run) tool.run(canvas);
    else canvas.setTool(tool.id);
  }

  return (
    <Dialog open onClose={onClose} title={t('board.add')}>
      <div className={styles.grid}>
        {tools.map((tool) => (
          <AddEntry key={tool.id} icon={tool.icon} label={textOf(tool.label)} onClick={() => openAddMenuItem(tool)} />
        ))}
        <AddEntry icon={SwatchBook} label={t('board.online')} onClick={onOnline} />
        {isEditable && <AddEntry icon={Link} label={t('board.link')} onClick={onLink} />}
      </div>
    </Dialog>
  );
}

function AddEntry({ icon: Icon, label, onClick }: { icon: LucideIcon; label: string; onClick: () => void }) {
  return (
    <button type="button" onClick={onClick}>
      <Icon size={22} strokeWidth={1.6} aria-hidden />
      <span>{label}</span>
    </button>
  );
}

/**
 * Shows the settings of a tool before its node is added. The settings may still be loading, so
 * they have their own Suspense and the button for placing is there from the start.
 */
export function ToolSheet({ tool: { label, create, Options }, onClose }: { tool: BoardTool; onClose: () => void }) {
  const { t } = useTranslation('phone');
  const canvas = useCanvas();
  const add = () => {
    onClose();
    // The type leaves create optional, but AddSheet passes on only tools that have it.
    if (create) placeInView(canvas, create);
  };
  return (
    <Dialog
      open
      onClose={onClose}
      title={textOf(label)}
      actions={
        <Button variant="primary" fullWidth onClick={add}>
          {t('board.place')}
        </Button>
      }
    >
      <div className={styles.options}>
        <Suspense fallback={null}>{Options && <Options />}</Suspense>
      </div>
    </Dialog>
  );
}

export function LinkSheet({ onClose }: { onClose: () => void }) {
  const { t } = useTranslation('phone');
  const canvas = useCanvas();
  const [address, setAddress] = useState('');
  const [isInvalid, setInvalid] = useState(false);

  function add(): void {
    const url = pastedLink(address);
    // Text that isn't accepted as a link keeps the sheet open with the error, so the user can
    // correct it.
    if (!url) {
      setInvalid(true);
      return;
    }
    onClose();
    const { x, y, width, height } = canvas.viewport.visible();
    // The card goes to the center of the visible area: with x 100, y 50, width 400 and height 600,
    // that is 300, 350.
    void addLinkCard(canvas, url, { x: x + width / 2, y: y + height / 2 });
  }

  return (
    <Dialog open onClose={onClose} title={t('board.link')}>
      <form
        className={styles.link}
        onSubmit={(event) => {
          // Without this, the browser would submit the form itself and load the page again.
          event.preventDefault();
          add();
        }}
      >
        <TextField
          label={t('board.linkAddress')}
          placeholder="https://"
          inputMode="url"
          value={address}
          error={isInvalid ? t('board.linkInvalid') : null}
          onChange={(value) => {
            setAddress(value);
            // The error belongs to the submitted text, so it disappears with the first change.
            setInvalid(false);
          }}
          data-autofocus
        />
        <Button type="submit" variant="primary" fullWidth disabled={!address.trim()}>
          {t('board.place')}
        </Button>
      </form>
    </Dialog>
  );
}
