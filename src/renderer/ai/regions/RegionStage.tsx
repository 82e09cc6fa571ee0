/*
 * Draws the picture with its marks and decides by the active id which of them can be edited. A
 * plain area is painted in the mask editor, while the sketch and the figures use a plain viewer
 * with their own tools. Changes go back to the shared areas under the session's key, and the next
 * render draws from those. Only the tool and color of the sketch are kept here, so they are lost
 * when the stage is removed.
 */
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Progress } from '../../ui/index.ts';
import { MaskEditor } from '../kit/mask/MaskEditor.tsx';
import { MaskUndo } from '../kit/mask/MaskTools.tsx';
import type { ToolSession } from '../kit/page/useTool.ts';
import { PictureViewer } from '../kit/viewer/PictureViewer.tsx';
import { usePictureView } from '../kit/viewer/pictureView.ts';
import { AnalysisPins, AreaNumbers, OtherAreas } from './AreaOverlay.tsx';
import type { AnalysisItem } from './analysis/analysisItems.ts';
import { type Areas, activeAreaOf, changeFigure, changeSketch, listAreas, SKETCH } from './areas.ts';
import { FigureLayer } from './figures/FigureLayer.tsx';
import styles from './Regions.module.css';
import { selectItem } from './selectItem.ts';
import { SketchLayer, type SketchTool } from './sketch/SketchLayer.tsx';
import { SketchTools } from './sketch/SketchTools.tsx';
import { SKETCH_COLORS } from './sketch/sketchMarks.ts';
import type { Analysis } from './useAnalysis.ts';
import { areasKey, changeAreas, useAreaMask } from './useAreas.ts';

interface RegionStageProps {
  session: ToolSession;
  picture: HTMLImageElement;
  areas: Areas;
  analysis: Analysis;
}

/** Shows the picture with its marks, and the tools for the active one: an area, a figure or the sketch. */
export function RegionStage({ session, picture, areas, analysis }: RegionStageProps) {
  const { t } = useTranslation('regions');
  const { source, assets } = session;
  const key = areasKey(session);
  // Needed in both modes, because the undo button beside the sketch and figure tools works on it
  // too.
  const mask = useAreaMask(key, areas);
  // Created outside the two branches below, so it outlives a switch between them, when React
  // replaces one viewer by the other.
  const view = usePictureView();
  const [tool, setTool] = useState<SketchTool>('line');
  const [color, setColor] = useState<string>(SKETCH_COLORS[0]);
  const list = listAreas(areas);
  const active = activeAreaOf(areas);
  const isSketching = areas.activeId === SKETCH;
  // Also true while no area is active. The mask editor is then shown, with the pins of the
  // analysis to choose from.
  const isPainting = !isSketching && !active?.figure;
  const size = { width: picture.naturalWidth, height: picture.naturalHeight };
  const label = source?.name || t('picture');
  // Items that already belong to an area, whose pins are left out below. An area without an item
  // adds an empty array, which `flatMap` drops.
  const chosenIds = list.flatMap(({ item }) => item?.id ?? []);
  // Like the other changes here, this starts from the newest areas instead of the props, which may
  // be out of date by the time of the event.
  const activate = (activeId: string) => changeAreas(key, (before) => ({ ...before, activeId }));
  const setSketch = (marks: Areas['sketch']) => changeAreas(key, (before) => changeSketch(before, marks));

  // An item that already has an area is not selected again; its area becomes the active one.
  // Otherwise the selection goes on in the background, and without a source nothing happens.
  function choose(item: AnalysisItem): void {
    const chosen = list.find((area) => area.item?.id === item.id);
    if (chosen) activate(chosen.id);
    else if (source) void selectItem(key, item, { assets, assetId: source.assetId });
  }

  // While the sketch is active, its id matches no area, so none is left out.
  const others = <OtherAreas areas={list.filter(({ id }) => id !== areas.activeId)} size={size} />;
  // Used by both branches. Figures are unlocked only if the active area is a figure itself; in the
  // other cases, one of the two flags is true.
  const figures = (
    <FigureLayer
      areas={list}
      size={size}
      activeId={areas.activeId}
      isLocked={isPainting || isSketching}
      onChoose={activate}
      onChange={(id, changes, isContinued) =>
        changeAreas(key, (before) => changeFigure(before, id, changes, isContinued))
      }
    />
  );
  const numbers = <AreaNumbers areas={list} size={size} activeId={areas.activeId} onChoose={activate} />;

  return (
    <div className={styles.result}>
      {isPainting ? (
        <MaskEditor
          picture={picture}
          label={label}
          view={view}
          mask={mask}
          stored={source ? { assets, assetId: source.assetId } : undefined}
          color={active?.color}
          below={others}
          above={
            <>
              {figures}
              <SketchLayer size={size} marks={areas.sketch} />
              <AnalysisPins
                items={analysis.items.filter(({ id }) => !chosenIds.includes(id))}
                size={size}
                chosenIds={chosenIds}
                onChoose={choose}
              />
              {numbers}
            </>
          }
        />
      ) : (
        <PictureViewer
          size={size}
          label={label}
          view={view}
          tools={
            <div className={styles.tools}>
              {isSketching && (
                <SketchTools
                  tool={tool}
                  color={color}
                  isEmpty={areas.sketch.length === 0}
                  onTool={setTool}
                  onColor={setColor}
                  onClear={() => setSketch([])}
                />
              )}
              <MaskUndo edit={mask} />
            </div>
          }
        >
          <img src={picture.src} alt={label} draggable={false} />
          {others}
          {figures}
          <SketchLayer
            size={size}
            marks={areas.sketch}
            {...(isSketching && { drawing: { tool, color, onChange: setSketch } })}
          />
          {numbers}
        </PictureViewer>
      )}
      {analysis.step && (
        <div className={styles.analyzing} role="status">
          <Progress label={t(`steps.${analysis.step}`)} percent={null} />
        </div>
      )}
    </div>
  );
}
