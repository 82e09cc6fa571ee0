import { LayoutGrid } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { ProjectId } from '../../../../shared/ids.ts';
import type { PresetDetail, PresetSummary } from '../../../../shared/presets/presetCatalog.ts';
import { Button, Message, SegmentedControl, SkeletonTiles } from '../../../ui/index.ts';
import type { SavedStyle } from '../../tools/savedStyle.ts';
import { BUILT_IN_STYLES } from '../../tools/stylePresets.ts';
import type { StyleDomain } from '../../tools/stylize.ts';
import { NO_BUTTONS } from '../../tools/videoButtons.ts';
import { openTool } from '../page/openTool.ts';
import { PresetCard, titleOf, translated } from './PresetCard.tsx';
import { PresetDialog } from './PresetDialog.tsx';
import { PresetGallery } from './PresetGallery.tsx';
import styles from './Presets.module.css';
import { usePresetGroups } from './presetGroups.ts';

interface StyleChoiceProps {
  /** The project for the results of other tools that are opened with a prompt of the gallery. */
  boardId: ProjectId | null;
  domain: StyleDomain;
  /** The id of the selected style. */
  chosenId: string | null;
  onDomain: (domain: StyleDomain) => void;
  onChoose: (style: SavedStyle) => void;
}

/** Shows the styles of the catalog by category. Offline, it shows a few built-in styles. */
export function StyleChoice({ boardId, domain, chosenId, onDomain, onChoose }: StyleChoiceProps) {
  const { t } = useTranslation(['img2style', 'aiTools']);
  const [loaded, retry] = usePresetGroups('img2style');
  const [open, setOpen] = useState<PresetSummary | null>(null);
  const [isBrowsing, setBrowsing] = useState(false);
  const groups = loaded.status === 'ready' ? loaded.value.filter(({ category }) => category.domain === domain) : [];
  return (
    <div className={styles.groups}>
      <SegmentedControl
        fullWidth
        value={domain}
        onChange={(next) => onDomain(next as StyleDomain)}
        data={[
          { value: 'interior', label: t('domains.interior') },
          { value: 'architecture', label: t('domains.architecture') },
        ]}
      />
      {loaded.status === 'loading' && <SkeletonTiles count={6} minWidth={120} />}
      {loaded.status === 'failed' && (
        <>
          <Message title={t('aiTools:presets.failed')} detail={t('aiTools:presets.builtIn')}>
            <Button onClick={() => void retry()}>{t('aiTools:result.again')}</Button>
          </Message>
          <BuiltInStyles chosenId={chosenId} onChoose={onChoose} />
        </>
      )}
      {groups.map(({ category, presets }) => {
        const name = translated(category.nameI18n, category.name);
        return (
          <section key={category.id} className={styles.group} aria-label={name}>
            <h3>{name}</h3>
            {presets.map((preset) => (
              <PresetCard
                key={preset.id}
                preset={preset}
                isChosen={preset.id === chosenId}
                onChoose={() => onChoose(styleOf(preset))}
                onExpand={() => setOpen(preset)}
              />
            ))}
          </section>
        );
      })}
      {loaded.status === 'ready' && (
        <Button variant="quiet" icon={LayoutGrid} onClick={() => setBrowsing(true)}>
          {t('aiTools:presets.browse')}
        </Button>
      )}
      {isBrowsing && (
        <PresetGallery
          firstDomain={domain}
          onApply={(preset) => applyPreset(preset, boardId, () => onChoose(styleOf(preset)))}
          onClose={() => setBrowsing(false)}
        />
      )}
      {open && (
        <PresetDialog
          preset={open}
          isApplied={open.id === chosenId}
          onApply={(preset) => onChoose(styleOf(preset))}
          onClose={() => setOpen(null)}
        />
      )}
    </div>
  );
}

/** The gallery also contains prompts for new pictures and videos, which are opened in their own tools. */
function applyPreset({ type, promptText }: PresetDetail, boardId: ProjectId | null, applyStyle: () => void): void {
  const place = boardId ? { boardId } : {};
  if (type === 1) openTool('create', { ...place, settings: { prompt: promptText } });
  else if (type === 3) openTool('video', { ...place, settings: { wishes: promptText, buttons: NO_BUTTONS } });
  else applyStyle();
}

/** Lists don't contain the prompt. It is read when the style is applied. */
function styleOf(preset: PresetSummary | PresetDetail): SavedStyle {
  const { id, category } = preset;
  return {
    id,
    label: titleOf(preset),
    category: category.name,
    promptText: 'promptText' in preset ? preset.promptText : '',
  };
}

function BuiltInStyles({ chosenId, onChoose }: Pick<StyleChoiceProps, 'chosenId' | 'onChoose'>) {
  const { i18n } = useTranslation();
  return (
    <div className={styles.group}>
      {BUILT_IN_STYLES.map(({ name, colors, ...style }) => (
        <button
          key={style.id}
          type="button"
          className={styles.choice}
          aria-pressed={style.id === chosenId}
          onClick={() => onChoose(style)}
        >
          <span className={styles.colours} aria-hidden>
            {colors.map((color) => (
              <i key={color} style={{ backgroundColor: color }} />
            ))}
          </span>
          <span>{i18n.language === 'ko' ? name.ko : name.en}</span>
        </button>
      ))}
    </div>
  );
}
