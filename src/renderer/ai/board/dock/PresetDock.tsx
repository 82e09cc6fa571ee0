/*
 * Offers buttons that apply a style to the picture that PictureDock hands over. The list comes
 * from the loaded presets or, if there are none, from the built-in styles. A click gives the
 * picture and the style to `applyStyle`, and the `startingId` from the same hook then decides
 * which button is busy and which ones are disabled.
 */
import { useTranslation } from 'react-i18next';
import { useCanvas } from '../../../board/canvas/CanvasContext.ts';
import type { SceneItem } from '../../../board/canvas/scene.ts';
import { showPanel } from '../../../board/screen/sidePanel.ts';
import { Button } from '../../../ui/index.ts';
import { titleOf } from '../../kit/presets/PresetCard.tsx';
import { usePresetGroups } from '../../kit/presets/presetGroups.ts';
import type { DockPanelProps } from '../../tools/registry.ts';
import type { SavedStyle } from '../../tools/savedStyle.ts';
import { BUILT_IN_STYLES } from '../../tools/stylePresets.ts';
import { readStylizeSettings } from '../../tools/stylize.ts';
import { useStyleRun } from '../useStyleRun.ts';
import { PictureDock } from './PictureDock.tsx';

const SHOWN = 4;

/** Offers the first few styles. The panel beside the board contains all of them. */
export function PresetDock(props: DockPanelProps) {
  return (
    <PictureDock {...props} tool="stylise">
      {(item) => <Styles item={item} />}
    </PictureDock>
  );
}

function Styles({ item }: { item: SceneItem }) {
  const { t, i18n } = useTranslation('aiTools');
  const { startingId, applyStyle } = useStyleRun(useCanvas());
  const [loaded] = usePresetGroups('img2style');
  // Groups are joined in order before the list is cut to four. With groups of three and five
  // presets, the buttons show all three of the first group and one of the second.
  const listed = loaded.status === 'ready' ? loaded.value.flatMap(({ presets }) => presets) : [];
  // A failed load and an empty result both lead to the built-in styles. These bring their own
  // prompt text, while a loaded preset gets an empty one here.
  const styles: SavedStyle[] = listed.length
    ? listed.map((preset) => ({
        id: preset.id,
        label: titleOf(preset),
        category: preset.category.name,
        promptText: '',
      }))
    : BUILT_IN_STYLES.map(({ name, id, category, promptText }) => {
        // Every language except 'ko' gets the English name.
        return { id, category, promptText, label: i18n.language === 'ko' ? name.ko : name.en };
      });

  return (
    <>
      {loaded.status !== 'loading' &&
        styles.slice(0, SHOWN).map((style) => (
          <Button
            key={style.id}
            size="sm"
            busy={startingId === style.id}
            disabled={startingId !== null && startingId !== style.id}
            onClick={() => void applyStyle(item, { ...readStylizeSettings({}), style })}
          >
            {style.label}
          </Button>
        ))}
      <Button size="sm" variant="quiet" onClick={() => showPanel('styles')}>
        {t('presets.all')}
      </Button>
    </>
  );
}
