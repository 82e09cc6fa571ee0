/** The toolbar settings of the built-in node kinds. */
import { Ratio } from 'lucide-react';
import type { ComponentType } from 'react';
import { useTranslation } from 'react-i18next';
import { FREE_FRAME, framePresetIdFromLegacyLabel } from '../../../shared/board/nodes/framePresets.ts';
import type { BoardNodeType } from '../../../shared/board/nodes/nodeKinds.ts';
import { CALLOUT_TONES, type CalloutTone, PAPER_STICKERS } from '../../../shared/board/nodes/stickers.ts';
import { changeData, changeFramePreset, changeStickerShape } from '../actions/selectionEdits.ts';
import { useCanvas } from '../canvas/CanvasContext.ts';
import type { SettingsProps } from '../features.ts';
import { FRAME_COLORS, type FrameData, frameColorOf, frameOf } from '../nodes/frame/frameOf.ts';
import { type FillData, fillOf } from '../nodes/nodeData.ts';
import { NOTE_COLORS } from '../nodes/sticker/noteColors.ts';
import { calloutColorOf, type StickerData, stickerOf } from '../nodes/sticker/stickerOf.ts';
import { symbolLanguageOf } from '../symbols/SymbolView.tsx';
import { FramePresets } from '../tools/FramePresets.tsx';
import { Choices } from './Choices.tsx';
import { ColorButton, OpacityButton, PanelButton } from './controls.tsx';
import { ShapeSettings } from './ShapeSettings.tsx';
import { SymbolLanguageToggles } from './SymbolLanguageToggles.tsx';
import { TextSettings } from './TextSettings.tsx';

export const CORE_SETTINGS: Partial<Record<BoardNodeType, ComponentType<SettingsProps>>> = {
  textNode: TextNodeSettings,
  stickerNode: StickerSettings,
  shapeNode: ShapeSettings,
  frameNode: FrameSettings,
};

function TextNodeSettings({ items }: SettingsProps) {
  const { t } = useTranslation('canvas');
  const canvas = useCanvas();
  const [first] = items;
  return (
    <>
      <TextSettings items={items} />
      <ColorButton
        label={t('style.background')}
        value={first ? fillOf(first.node).bgColor : ''}
        none={t('style.noColour')}
        onPick={(color) => changeData<FillData>(canvas, { bgColor: color || 'transparent' })}
      />
      <OpacityButton items={items} />
    </>
  );
}

function StickerSettings({ items }: SettingsProps) {
  const { t } = useTranslation('canvas');
  const canvas = useCanvas();
  const [first] = items;
  if (!first) return null;
  const sticker = stickerOf(first.node);
  const shape = sticker.stickerShape;
  if (shape === 'symbol') {
    return (
      <>
        <ColorButton
          label={t('style.colour')}
          value={sticker.color}
          none={t('style.themeColour')}
          shownWithout="var(--sorn-ink)"
          onPick={(color) => changeData<StickerData>(canvas, { color })}
        />
        <SymbolLanguageToggles
          current={symbolLanguageOf(sticker)}
          onChange={(symbolLang) => changeData<StickerData>(canvas, { symbolLang })}
        />
        <OpacityButton items={items} />
      </>
    );
  }
  return (
    <>
      <Choices
        label={t('tools.sticker')}
        value={shape}
        choices={PAPER_STICKERS.map((kind) => [kind, t(`sticker.shapes.${kind}`)])}
        onChange={(next) => next !== shape && changeStickerShape(canvas, next)}
      />
      {shape === 'note' && (
        <ColorButton
          label={t('style.colour')}
          value={sticker.bgColor}
          colors={NOTE_COLORS}
          onPick={(bgColor) => changeData<StickerData>(canvas, { bgColor })}
        />
      )}
      {shape === 'callout' && (
        <ColorButton
          label={t('sticker.tone')}
          value={calloutColorOf(sticker.calloutTone)}
          colors={CALLOUT_TONES.map(calloutColorOf)}
          nameOf={(color) => t(`sticker.tones.${toneOf(color)}`)}
          onPick={(color) => changeData<StickerData>(canvas, { calloutTone: toneOf(color) })}
        />
      )}
      <TextSettings items={items} />
    </>
  );
}

function toneOf(color: string): CalloutTone {
  return CALLOUT_TONES.find((tone) => calloutColorOf(tone) === color) ?? 'neutral';
}

function FrameSettings({ items }: SettingsProps) {
  const { t } = useTranslation('canvas');
  const canvas = useCanvas();
  const [first] = items;
  if (!first) return null;
  const { label, presetId } = frameOf(first.node);
  return (
    <>
      <PanelButton icon={Ratio} label={t('frame.format')}>
        <FramePresets
          chosen={presetId || (framePresetIdFromLegacyLabel(label, first) ?? FREE_FRAME)}
          onChoose={(preset) => changeFramePreset(canvas, preset)}
        />
      </PanelButton>
      <ColorButton
        label={t('style.colour')}
        value={frameColorOf(first.node)}
        colors={FRAME_COLORS.filter(Boolean)}
        none={t('style.noColour')}
        onPick={(picked) =>
          changeData<FrameData>(canvas, { colorIdx: Math.max(0, FRAME_COLORS.indexOf(picked as '')) })
        }
      />
    </>
  );
}
