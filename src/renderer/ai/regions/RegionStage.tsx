import { useTranslation } from 'react-i18next';
import { Progress } from '../../ui/index.ts';
import { MaskEditor } from '../kit/mask/MaskEditor.tsx';
import type { ToolSession } from '../kit/page/useTool.ts';
import { AnalysisPins, AreaNumbers, OtherAreas } from './AreaOverlay.tsx';
import type { AnalysisItem } from './analysis/analysisItems.ts';
import { type Areas, activeAreaOf, listAreas } from './areas.ts';
import styles from './Regions.module.css';
import { selectItem } from './selectItem.ts';
import type { Analysis } from './useAnalysis.ts';
import { areasKey, changeAreas, useAreaMask } from './useAreas.ts';

interface RegionStageProps {
  session: ToolSession;
  picture: HTMLImageElement;
  areas: Areas;
  analysis: Analysis;
}

/** Shows the picture with its areas and the selection tools. */
export function RegionStage({ session: { source, assets }, picture, areas, analysis }: RegionStageProps) {
  const { t } = useTranslation('regions');
  const key = areasKey(source);
  const mask = useAreaMask(key, areas);
  const list = listAreas(areas);
  const active = activeAreaOf(areas);
  const size = { width: picture.naturalWidth, height: picture.naturalHeight };
  const chosenIds = list.flatMap(({ item }) => item?.id ?? []);

  function choose(item: AnalysisItem): void {
    const chosen = list.find((area) => area.item?.id === item.id);
    if (chosen) changeAreas(key, (before) => ({ ...before, activeId: chosen.id }));
    else if (source) void selectItem(key, item, { assets, assetId: source.assetId });
  }

  return (
    <div className={styles.result}>
      <MaskEditor
        picture={picture}
        label={source?.name || t('picture')}
        mask={mask}
        stored={source ? { assets, assetId: source.assetId } : undefined}
        color={active?.color}
        below={<OtherAreas areas={list.filter(({ id }) => id !== areas.activeId)} size={size} />}
        above={
          <>
            <AnalysisPins
              items={analysis.items.filter(({ id }) => !chosenIds.includes(id))}
              size={size}
              chosenIds={chosenIds}
              onChoose={choose}
            />
            <AreaNumbers
              areas={list}
              size={size}
              activeId={areas.activeId}
              onChoose={(activeId) => changeAreas(key, (before) => ({ ...before, activeId }))}
            />
          </>
        }
      />
      {analysis.step && (
        <div className={styles.analyzing} role="status">
          <Progress label={t(`steps.${analysis.step}`)} percent={null} />
        </div>
      )}
    </div>
  );
}
