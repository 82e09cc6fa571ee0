/*
 * Lets the user choose a style, a domain and wishes for the one selected picture, and applies
 * them. The selection on the canvas determines the picture, and its key selects the settings in a
 * store that belongs to the module and not to the panel. Every change is written to that store, so
 * switching between pictures switches the settings too. Submitting the form passes the picture and
 * its current settings to applyStyle.
 */
import { ImageUp, Maximize2 } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import { createStore } from 'zustand/vanilla';
import type { BoardCanvasCore } from '../../board/canvas/canvas.ts';
import { selectedItems } from '../../board/canvas/selection.ts';
import { pictureOf } from '../../board/nodes/picture/pictureOf.ts';
import { showPanel, useIsPanelOpen } from '../../board/screen/sidePanel.ts';
import { Button, IconButton, Message, SidePanel, TextField } from '../../ui/index.ts';
import { openToolWith } from '../kit/page/openToolWith.ts';
import { StyleChoice } from '../kit/presets/StyleChoice.tsx';
import { Thumbnail } from '../kit/source/PictureGrid.tsx';
import { readStylizeSettings, type StylizeSettings } from '../tools/stylize.ts';
import { isImageToolSourceNode } from './generateDock.ts';
import styles from './panels.module.css';
import { useSelectionInView } from './useSelectionInView.ts';
import { useStyleRun } from './useStyleRun.ts';

/**
 * The defaults for pictures that have no entry in the store yet. An entry is created with the
 * first change.
 */
const NO_SETTINGS = readStylizeSettings({});
/** The settings by picture. They outlive the panel. Otherwise, opening another panel would discard the typed wishes. */
const styleSettings = createStore<Readonly<Record<string, StylizeSettings>>>(() => ({}));

/** Stays open beside the board, so that the user can try several styles on the selected picture. */
export function StylePanel({ canvas }: { canvas: BoardCanvasCore }) {
  const isOpen = useIsPanelOpen('styles');
  // Hooks can't be called conditionally, so it runs while the panel is closed too and is told so.
  useSelectionInView(canvas, isOpen);
  // Mounted only while open, so a closed panel doesn't render again with each change of the scene
  // or the selection.
  return isOpen && <Styles canvas={canvas} />;
}

function Styles({ canvas }: { canvas: BoardCanvasCore }) {
  const { t } = useTranslation(['img2style', 'tools', 'aiTools']);
  const scene = useStore(canvas.state, (state) => state.scene);
  const selection = useStore(canvas.state, (state) => state.selection);
  const selected = selectedItems(scene, selection);
  // Undefined unless exactly one suitable picture is selected. With two pictures, the panel asks
  // the user to select one instead of picking the first.
  const [item] = selected.length === 1 ? selected.filter(({ node }) => isImageToolSourceNode(node)) : [];
  const picture = item && pictureOf(item.node);
  // The board is part of the key, because the store serves all boards. The empty key never gets an
  // entry: without an item, the field is disabled and the styles are hidden.
  const key = item ? `${canvas.board.boardId} ${item.id}` : '';
  const settings = useStore(styleSettings, (all) => all[key]) ?? NO_SETTINGS;
  // setState merges at the top level only. The entries of other pictures survive, but the fields
  // of this one must be copied.
  const change = (changes: Partial<StylizeSettings>) => styleSettings.setState({ [key]: { ...settings, ...changes } });
  const { style, domain, wishes } = settings;
  // The button is busy whenever startingId is set, even if another picture has been selected
  // since.
  const { startingId, applyStyle } = useStyleRun(canvas);

  return (
    <SidePanel
      open
      onClose={() => showPanel(null)}
      title={t('tools:ai.stylise')}
      tools={
        <IconButton
          icon={Maximize2}
          size="sm"
          label={t('aiTools:openPage')}
          onClick={() => void openToolWith(canvas, item?.node ?? null, 'stylise', settings)}
        />
      }
      footer={
        <form
          className={styles.footer}
          onSubmit={(event) => {
            // Otherwise, the browser would submit the form itself and reload the page.
            event.preventDefault();
            if (item) void applyStyle(item, settings);
          }}
        >
          <TextField
            aria-label={t('wishes')}
            placeholder={t('wishes')}
            maxLength={500}
            disabled={!item}
            value={wishes}
            onChange={(next) => change({ wishes: next })}
          />
          <Button type="submit" variant="primary" busy={startingId !== null} disabled={!style || !item}>
            {t('run')}
          </Button>
        </form>
      }
    >
      <div className={styles.stylePanel}>
        {picture?.assetId ? (
          <div className={styles.source} key={picture.assetId}>
            <Thumbnail assets={canvas.assets} assetId={picture.assetId} turns={picture.turns} />
          </div>
        ) : (
          <Message icon={ImageUp} title={t('selectPicture')} />
        )}
        {item && (
          <StyleChoice
            boardId={canvas.board.boardId}
            domain={domain}
            chosenId={style?.id ?? null}
            onDomain={(next) => change({ domain: next })}
            onChoose={(next) => change({ style: next })}
          />
        )}
      </div>
    </SidePanel>
  );
}
