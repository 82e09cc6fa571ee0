import { ImageUp } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import type { BoardCanvasCore } from '../../board/canvas/canvas.ts';
import { selectedItems } from '../../board/canvas/selection.ts';
import { pictureOf } from '../../board/nodes/picture/pictureOf.ts';
import { showPanel, useIsPanelOpen } from '../../board/screen/sidePanel.ts';
import { Button, Message, SegmentedControl, SidePanel, TextField } from '../../ui/index.ts';
import { Thumbnail } from '../kit/source/PictureGrid.tsx';
import { IMG2STYLE_STYLE_CATEGORIES, STYLE_PRESETS } from '../tools/stylePresets.ts';
import type { StyliseSettings } from '../tools/stylise.ts';
import { isImageToolSourceNode } from './generateDock.ts';
import styles from './panels.module.css';
import { runTool } from './runTool.ts';
import { useSelectionInView } from './useSelectionInView.ts';

/** Stays open beside the board, so that one style after the other can be tried on the selected picture. */
export function StylePanel({ canvas }: { canvas: BoardCanvasCore }) {
  const isOpen = useIsPanelOpen('styles');
  useSelectionInView(canvas, isOpen);
  return isOpen && <Styles canvas={canvas} />;
}

function Styles({ canvas }: { canvas: BoardCanvasCore }) {
  const { t } = useTranslation(['img2style', 'tools']);
  const scene = useStore(canvas.state, (state) => state.scene);
  const selection = useStore(canvas.state, (state) => state.selection);
  const [chosen, setChosen] = useState<Omit<StyliseSettings, 'presetId'> & { presetId: string | null }>({
    presetId: null,
    domain: 'interior',
    wishes: '',
    size: '1K',
  });
  const selected = selectedItems(scene, selection);
  const [item] = selected.length === 1 ? selected.filter(({ node }) => isImageToolSourceNode(node)) : [];
  const assetId = item && pictureOf(item.node).assetId;

  function apply(): void {
    const { presetId, wishes } = chosen;
    if (item && presetId) runTool(canvas, item, 'stylise', { ...chosen, presetId, wishes: wishes.trim() });
  }

  return (
    <SidePanel
      open
      onClose={() => showPanel(null)}
      title={t('tools:ai.stylise')}
      footer={
        <form
          className={styles.footer}
          onSubmit={(event) => {
            event.preventDefault();
            apply();
          }}
        >
          <TextField
            aria-label={t('wishes')}
            placeholder={t('wishes')}
            maxLength={500}
            value={chosen.wishes}
            onChange={(wishes) => setChosen({ ...chosen, wishes })}
          />
          <Button type="submit" variant="primary" disabled={!chosen.presetId || !item}>
            {t('run')}
          </Button>
        </form>
      }
    >
      <div className={styles.stylePanel}>
        {assetId ? (
          <div className={styles.source} key={assetId}>
            <Thumbnail assets={canvas.assets} assetId={assetId} />
          </div>
        ) : (
          <Message icon={ImageUp} title={t('selectPicture')} />
        )}
        <SegmentedControl
          fullWidth
          value={chosen.domain}
          onChange={(domain) => setChosen({ ...chosen, domain })}
          data={[
            { value: 'interior', label: t('domains.interior') },
            { value: 'architecture', label: t('domains.architecture') },
          ]}
        />
        {IMG2STYLE_STYLE_CATEGORIES.map((category) => (
          <section key={category} className={styles.styles} aria-label={t(`categories.${category}`)}>
            <h3>{t(`categories.${category}`)}</h3>
            {STYLE_PRESETS.filter((preset) => preset.category === category).map((preset) => (
              <StyleTile
                key={preset.id}
                preset={preset}
                isChosen={preset.id === chosen.presetId}
                onChoose={() => setChosen({ ...chosen, presetId: preset.id })}
              />
            ))}
          </section>
        ))}
      </div>
    </SidePanel>
  );
}

interface StyleTileProps {
  preset: (typeof STYLE_PRESETS)[number];
  isChosen: boolean;
  onChoose: () => void;
}

function StyleTile({ preset: { name, colours }, isChosen, onChoose }: StyleTileProps) {
  const { i18n } = useTranslation();
  return (
    <button type="button" className={styles.style} aria-pressed={isChosen} onClick={onChoose}>
      <span className={styles.colours} aria-hidden>
        {colours.map((colour) => (
          <i key={colour} style={{ backgroundColor: colour }} />
        ))}
      </span>
      {i18n.language === 'ko' ? name.ko : name.en}
    </button>
  );
}
