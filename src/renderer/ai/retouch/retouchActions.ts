/** Copies the adjustments of one picture to others on the board. */
import { ClipboardCopy, ClipboardPaste } from 'lucide-react';
import { createStore } from 'zustand/vanilla';
import { codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import type { ActionContext, BoardAction } from '../../board/actions/boardAction.ts';
import { finishOnBoard } from '../../board/assets/finishOnBoard.ts';
import type { SceneItem } from '../../board/canvas/scene.ts';
import { captureAccountScope, isAccountScopeCurrent } from '../../bridge/index.ts';
import { textOf } from '../../locales/index.ts';
import { addToast } from '../../ui/index.ts';
import { isImageToolSourceNode } from '../board/generateDock.ts';
import { canGenerateOn } from '../run/teamScope.ts';
import { readGeneration } from '../run/waitingNode.ts';
import { retouchOnBoard } from './applyOnBoard.ts';
import { type RetouchSettings, readRetouchSettings } from './settings.ts';

/**
 * Holds the copied settings for as long as the window is loaded, separate from the system
 * clipboard. The copy action fills this store from a picture made by the retouch tool, and its
 * content decides whether pasting is offered. `paste` then hands the selected pictures to
 * `pasteRetouchSettings`, which works through them and counts the results for the messages.
 */
const copied = createStore<{ settings: RetouchSettings | null }>(() => ({ settings: null }));

/**
 * Returns null for a missing item and for pictures made by another tool, which have no adjustments
 * to copy.
 */
function settingsOf(item: SceneItem | undefined): RetouchSettings | null {
  const made = item && readGeneration(item.node.data);
  return made?.tool === 'retouch' ? readRetouchSettings(made.settings) : null;
}

/**
 * The check of the length is needed, because `every` is true for an empty selection.
 */
const canPaste = ({ canvas, items, editable }: ActionContext) =>
  editable &&
  copied.getState().settings !== null &&
  items.length > 0 &&
  canGenerateOn(canvas.board.boardId) &&
  items.every(({ node }) => isImageToolSourceNode(node));

export const RETOUCH_ACTIONS: readonly BoardAction[] = [
  {
    id: 'copyAdjustments',
    group: 'ai',
    section: 'tools:ai.sections.result',
    icon: ClipboardCopy,
    label: 'tools:adjust.copy',
    visible: ({ items }) => items.length === 1 && settingsOf(items[0]) !== null,
    run({ items }) {
      copied.setState({ settings: settingsOf(items[0]) });
      addToast({ type: 'success', message: textOf('tools:adjust.copied') });
    },
  },
  {
    id: 'pasteAdjustments',
    group: 'ai',
    section: 'tools:ai.sections.adjust',
    icon: ClipboardPaste,
    label: 'tools:adjust.paste',
    visible: canPaste,
    run: (context) => void paste(context),
  },
];

async function paste({ canvas, items }: ActionContext): Promise<void> {
  // Read once at the start, so copying from another picture in the meantime doesn't affect the
  // remaining ones.
  const { settings } = copied.getState();
  if (!settings) return;
  // Captured before the first wait. Later, it would already describe the account that was changed
  // to.
  const scope = captureAccountScope();
  const pasting = () =>
    pasteRetouchSettings({
      targets: items,
      run: (item) => retouchOnBoard(canvas, item, settings),
      isCurrent: () => isAccountScopeCurrent(scope),
    });
  // If the board closed between two pictures, the remaining ones could not be added.
  const outcome = await finishOnBoard(canvas, pasting);
  const count = outcome.failed;
  if (outcome.saved) addToast({ type: 'success', message: textOf('tools:adjust.pasted', { count: outcome.saved }) });
  if (count) addToast({ type: 'error', message: textOf('tools:adjust.notPasted', { count }) });
}

/**
 * `saved` and `failed` add up to `total` unless the work stopped early: a cancellation at the
 * third of five pictures gives 2 saved, 0 failed and `stopped`.
 */
export interface PasteOutcome {
  total: number;
  saved: number;
  failed: number;
  stopped: boolean;
}

interface PasteWork<Target> {
  targets: readonly Target[];
  run: (target: Target) => Promise<void>;
  /** Returns false after the account has changed. */
  isCurrent: () => boolean;
}

/** The pictures are processed one after another, because several large ones at once would need too much memory. */
export async function pasteRetouchSettings<Target>(work: PasteWork<Target>): Promise<PasteOutcome> {
  const { targets, run, isCurrent } = work;
  const outcome: PasteOutcome = { total: targets.length, saved: 0, failed: 0, stopped: false };
  for (const target of targets) {
    // Checked before each picture, so nothing more is started for the previous account.
    if (!isCurrent()) return { ...outcome, stopped: true };
    try {
      await run(target);
      outcome.saved += 1;
    } catch (error) {
      // Cancelling ends the whole run and doesn't count as a failure. After other errors, the next
      // picture is still tried.
      if (codeOf(error) === 'cancelled') return { ...outcome, stopped: true };
      console.warn('[Retouch] adjustments could not be pasted:', messageOf(error));
      outcome.failed += 1;
    }
  }
  // The account can also change during the last picture, after the final check in the loop.
  return { ...outcome, stopped: !isCurrent() };
}
