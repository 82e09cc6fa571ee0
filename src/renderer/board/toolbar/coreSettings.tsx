/** What the toolbar offers for each kind of node that every board has. */
import { Ratio } from 'lucide-react';
import type { ComponentType } from 'react';
import { useTranslation } from 'react-i18next';
import type { PlainRecord } from '../../../shared/board/model.ts';
import { FREE_FRAME, framePresetIdFromLegacyLabel } from '../../../shared/board/nodes/framePresets.ts';
import type { BoardNodeType } from '../../../shared/board/nodes/nodeKinds.ts';
import {
  CALLOUT_TONES,
  type CalloutTone,
  normalizeCalloutTone,
  normalizeStickerShape,
  PAPER_STICKERS,
} from '../../../shared/board/nodes/stickers.ts';
import { changeData, changeFramePreset, changeStickerShape } from '../actions/selectionEdits.ts';
import { useCanvas } from '../canvas/CanvasContext.ts';
import type { SettingsProps } from '../features.ts';
import { colourOf } from '../nodes/colours.ts';
import { FRAME_COLOURS, frameColourOf } from '../nodes/frame/frameColours.ts';
import { NOTE_COLOURS, noteColourOf } from '../nodes/sticker/noteColours.ts';
import { symbolLanguageOf } from '../symbols/SymbolView.tsx';
import { FramePresets } from '../tools/FramePresets.tsx';
import { Choices } from './Choices.tsx';
import { ColourButton, OpacityButton, PanelButton } from './controls.tsx';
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
  return (
    <>
      <TextSettings items={items} />
      <ColourButton
        label={t('style.background')}
        value={colourOf(items[0]?.node.data.bgColor)}
        none={t('style.noColour')}
        onPick={(colour) => changeData(canvas, () => ({ bgColor: colour || 'transparent' }))}
      />
      <OpacityButton items={items} />
    </>
  );
}

function StickerSettings({ items }: SettingsProps) {
  const { t } = useTranslation('canvas');
  const canvas = useCanvas();
  const data: PlainRecord = items[0]?.node.data ?? {};
  const shape = normalizeStickerShape(data.stickerShape);
  if (shape === 'symbol') {
    return (
      <>
        <ColourButton
          label={t('style.colour')}
          value={colourOf(data.color)}
          none={t('style.themeColour')}
          shownWithout="var(--sorn-ink)"
          onPick={(color) => changeData(canvas, () => ({ color }))}
        />
        <SymbolLanguageToggles
          current={symbolLanguageOf(data)}
          onChange={(symbolLang) => changeData(canvas, () => ({ symbolLang }))}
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
        <ColourButton
          label={t('style.colour')}
          value={noteColourOf(data)}
          colours={NOTE_COLOURS}
          onPick={(bgColor) => changeData(canvas, () => ({ bgColor }))}
        />
      )}
      {shape === 'callout' && (
        <ColourButton
          label={t('sticker.tone')}
          value={TONE_COLOURS[normalizeCalloutTone(data.calloutTone)]}
          colours={Object.values(TONE_COLOURS)}
          nameOf={(colour) => t(`sticker.tones.${toneOf(colour)}`)}
          onPick={(colour) => changeData(canvas, () => ({ calloutTone: toneOf(colour) }))}
        />
      )}
      <TextSettings items={items} />
    </>
  );
}

const TONE_COLOURS: Readonly<Record<CalloutTone, string>> = {
  neutral: 'var(--sorn-ink-muted)',
  info: 'var(--sorn-tarvex)',
  success: 'var(--sorn-success)',
  warning: 'var(--sorn-warning)',
  danger: 'var(--sorn-danger)',
};

function toneOf(colour: string): CalloutTone {
  return CALLOUT_TONES.find((tone) => TONE_COLOURS[tone] === colour) ?? 'neutral';
}

function FrameSettings({ items }: SettingsProps) {
  const { t } = useTranslation('canvas');
  const canvas = useCanvas();
  const { data }: { data: PlainRecord } = items[0]?.node ?? { data: {} };
  const colour = frameColourOf(data);
  const presetId = data.presetId ?? framePresetIdFromLegacyLabel(data.label, items[0]) ?? FREE_FRAME;
  return (
    <>
      <PanelButton icon={Ratio} label={t('frame.format')}>
        <FramePresets chosen={presetId} onChoose={(preset) => changeFramePreset(canvas, preset)} />
      </PanelButton>
      <ColourButton
        label={t('style.colour')}
        value={colour}
        colours={FRAME_COLOURS.filter(Boolean)}
        none={t('style.noColour')}
        onPick={(picked) => changeData(canvas, () => ({ colorIdx: Math.max(0, FRAME_COLOURS.indexOf(picked as '')) }))}
      />
    </>
  );
}
