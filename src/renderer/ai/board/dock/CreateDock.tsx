import { ArrowUp, History, Maximize2, X } from 'lucide-react';
import { useRef } from 'react';
import { useTranslation } from 'react-i18next';
import type { BoardNode } from '../../../../shared/board/model.ts';
import { finishOnBoard } from '../../../board/assets/finishOnBoard.ts';
import { useCanvas, useCanvasState } from '../../../board/canvas/CanvasContext.ts';
import { selectedItems } from '../../../board/canvas/selection.ts';
import { finalItemOf } from '../../../board/nodes/picture/finalPicture.ts';
import { togglePanel, useIsPanelOpen } from '../../../board/screen/sidePanel.ts';
import { IconButton } from '../../../ui/index.ts';
import { openTool } from '../../kit/page/openTool.ts';
import { useIsStarting, whileStarting } from '../../kit/page/toolState.ts';
import { startRun } from '../../run/runs.ts';
import type { DockPanelProps } from '../../tools/registry.ts';
import { AspectChoice, ModelChoice, References } from '../CreateFields.tsx';
import {
  addReference,
  changeSettings,
  generateDock,
  quickGenerateSlotsForSelection,
  useDockFocus,
  useIgnoresReferences,
  useSettingsOn,
  withOwnReferences,
} from '../generateDock.ts';
import { placeInView } from '../places.ts';
import { withShownPicture } from '../shownPicture.ts';
import styles from './Dock.module.css';

/** Creates new pictures on the board from a prompt. */
export function CreateDock({ menu, close }: DockPanelProps) {
  const { t } = useTranslation(['textToImage', 'common', 'aiTools']);
  const canvas = useCanvas();
  const { boardId } = canvas.board;
  const settings = useSettingsOn(boardId);
  const ignoresReferences = useIgnoresReferences(boardId);
  const isHistoryOpen = useIsPanelOpen('history');
  const scene = useCanvasState((state) => state.scene);
  const selection = useCanvasState((state) => state.selection);
  const field = useRef<HTMLTextAreaElement>(null);
  const selected = selectedItems(scene, selection).map(({ node }) => node);
  const isStarting = useIsStarting('create');
  const isReady = settings.prompt.trim() !== '' && !isStarting;
  const taken = settings.references.map(({ assetId }) => assetId);
  const offered = quickGenerateSlotsForSelection(selected, { open: ['reference'], taken })?.asset;
  const fields = { boardId, settings, onChange: changeSettings };

  useDockFocus(() => {
    field.current?.focus({ preventScroll: true });
    field.current?.select();
  });

  /** Adds the picture as the board shows it, including its rotation. */
  async function addPicture({ id }: BoardNode): Promise<void> {
    const item = scene.byId.get(id);
    if (!item) return;
    const { node } = await finalItemOf(canvas, item);
    const label = typeof node.data.label === 'string' ? node.data.label : '';
    await withShownPicture(canvas, node, (assetId) => addReference({ assetId, label, refPrompt: '', boardId }));
  }

  function generate(): void {
    if (!isReady) return;
    void finishOnBoard(canvas, start);
    // The prompt stays, so that Enter repeats it. Without the selection, the next prompt would be added to this one.
    field.current?.select();
  }

  async function start(): Promise<void> {
    const destination = placeInView(canvas, settings.aspectRatio);
    void startRun({ tool: 'create', settings, assets: canvas.assets, destination });
  }

  return (
    <form
      className={styles.panel}
      aria-label={t('title')}
      onSubmit={(event) => {
        event.preventDefault();
        generate();
      }}
    >
      <div className={styles.words}>
        <textarea
          ref={field}
          rows={1}
          value={settings.prompt}
          placeholder={t('placeholder')}
          aria-label={t('prompt')}
          onChange={({ currentTarget }) => changeSettings({ prompt: currentTarget.value })}
          onKeyDown={(event) => {
            if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return;
            event.preventDefault();
            // Every image is paid for, and a held key is repeated many times per second.
            if (!event.repeat) generate();
          }}
        />
        <IconButton icon={X} size="sm" label={t('common:actions.close')} tipSide="top" onClick={close} />
      </div>
      {ignoresReferences && (
        <p className={styles.warning} role="status">
          {t('aiTools:destination.noReferences')}
        </p>
      )}
      <div className={styles.settings}>
        {menu}
        <ModelChoice {...fields} />
        <AspectChoice {...fields} />
        <References
          {...fields}
          assets={canvas.assets}
          addSelected={offered ? () => void whileStarting('create', () => addPicture(offered)) : null}
        />
        <span className={styles.gap} />
        <IconButton
          icon={History}
          size="sm"
          label={t('history')}
          tipSide="top"
          pressed={isHistoryOpen}
          onClick={() => togglePanel('history')}
        />
        <IconButton
          icon={Maximize2}
          size="sm"
          label={t('openPage')}
          tipSide="top"
          // Not `settings`: on a team board, they have another model, which the page would keep for all projects.
          onClick={() =>
            openTool('create', { settings: withOwnReferences(generateDock.getState().settings, boardId), boardId })
          }
        />
        <button
          type="submit"
          className={styles.send}
          aria-label={t('generate')}
          title={t('generate')}
          disabled={!isReady}
        >
          <ArrowUp size={18} strokeWidth={2} aria-hidden />
        </button>
      </div>
    </form>
  );
}
