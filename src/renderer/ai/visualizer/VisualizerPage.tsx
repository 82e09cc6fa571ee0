/** Applies new materials to the walls and the floor in a photo of a room. */
import { CircleAlert } from 'lucide-react';
import { useState, useSyncExternalStore } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import { memberOf } from '../../../shared/records/memberOf.ts';
import type { PageProps } from '../../platform/pages/pageRegistry.ts';
import { Message, Progress, SegmentedControl, Skeleton } from '../../ui/index.ts';
import { SettingSection } from '../kit/page/SettingFields.tsx';
import { ToolPage } from '../kit/page/ToolPage.tsx';
import { type ToolSession, useTool } from '../kit/page/useTool.ts';
import { layerNodeOf } from '../layers/toolLayer.ts';
import { useCurrentSource } from '../regions/useCurrentSource.ts';
import { useNode } from '../regions/useNode.ts';
import { usableQuality } from '../tools/quality.ts';
import { MaterialFields } from './MaterialFields.tsx';
import { OutputFields } from './OutputFields.tsx';
import { SelectionTools } from './SelectionTools.tsx';
import { SurfaceList } from './SurfaceList.tsx';
import { replacedLayerOf, saveVisualization } from './saveVisualization.ts';
import { photoOf, useVisualizerWork } from './useVisualizerWork.ts';
import styles from './Visualizer.module.css';
import { VisualizerStage, type VisualizerView } from './VisualizerStage.tsx';
import { laidSurfaces } from './visualizerDrawing.ts';
import { readOutput, VISUALIZER_TOOL } from './visualizerSettings.ts';
import { hasSelections, type VisualizerWork } from './visualizerWork.ts';

/**
 * A subscription for the time without `work`: it never calls back, and its cleanup does nothing.
 * It is defined outside the component because React subscribes again whenever the function
 * changes.
 */
const neverChanges = () => () => undefined;
/**
 * A constant, because `useSyncExternalStore` compares snapshots by identity and would render
 * endlessly with a new array each time.
 */
const NO_LAYERS: readonly string[] = [];

const VIEWS: readonly VisualizerView[] = ['area', 'perspective', 'result'];

/**
 * Connects the session, which holds the source picture and the settings, with `work`, which holds
 * the surfaces and their selections. `work` is null as long as there is no picture to work on, so
 * the hooks here have to cope with null, and the rest is left to `OpenPicture`.
 */
export default function VisualizerPage({ params }: PageProps) {
  const session = useTool(VISUALIZER_TOOL, params);
  const work = useVisualizerWork(session);
  // The snapshot is a boolean, so the page renders again only when the answer flips and not on
  // each stroke.
  const hasMarks = useSyncExternalStore(
    work?.store.subscribe ?? neverChanges,
    () => work !== null && hasSelections(work),
  );
  const layerIds = useSyncExternalStore(
    work?.store.subscribe ?? neverChanges,
    () => work?.store.getState().layerIds ?? NO_LAYERS,
  );
  const node = useNode(session.board.session, session.source?.nodeId ?? null);
  // Waits until the session has started and there is either a picture to work on or a picture that
  // is known to be missing. `fitsMarks` compares photo keys: the selections still fit if the
  // changed node gives the same key as the current work.
  useCurrentSource(session, {
    changedLayerId: replacedLayerOf(node, layerIds),
    isEnabled: !session.isStarting && (work !== null || session.picture === 'missing'),
    hasMarks,
    // Selections would disappear if the picture was cropped, rotated or replaced on the board, maybe by somebody else.
    fitsMarks: (next) => photoOf(next, session.board.session).key === work?.key,
  });
  // Has to stay below the hooks, because React needs the same hooks in the same order on each
  // render.
  if (!work) return <NoPicture session={session} />;
  // The key gives each photo a fresh component, so the chosen view of the previous photo is not
  // carried over.
  return <OpenPicture key={work.key} session={session} work={work} />;
}

/**
 * Keeps the layout of the page while there is nothing to edit: a placeholder while the picture
 * loads, or a message if it is missing. The action is visible but cannot be used.
 */
function NoPicture({ session }: { session: ToolSession }) {
  const { t } = useTranslation(['materialVisualizer', 'aiTools']);
  return (
    <ToolPage
      session={session}
      settings={<p>{t('intro')}</p>}
      stage={
        session.picture === 'missing' ? (
          <Message icon={CircleAlert} title={t('aiTools:source.missing')} />
        ) : (
          <Skeleton width="100%" height="100%" />
        )
      }
      action={{ label: t('save'), isPossible: false, run: () => undefined }}
    />
  );
}

interface OpenPictureProps {
  session: ToolSession;
  work: VisualizerWork;
}

/**
 * Derives everything shown from the store and the session. Its only own state is the view that the
 * user chose.
 */
function OpenPicture({ session, work }: OpenPictureProps) {
  const { t } = useTranslation('materialVisualizer');
  const { source, picture, assets, settings, boardId } = session;
  const state = useStore(work.store);
  const laid = laidSurfaces(state.surfaces, state.masks);
  // Saving and the automatic result view need both the perspective (`cage`) and at least one
  // surface that can be drawn.
  const hasResult = state.cage !== null && laid.length > 0;
  // Surfaces that have a material but are not among the drawn ones. They do not block saving, but
  // the hint at the button names them.
  const withoutArea = state.surfaces.filter(({ id, material }) => material && !laid.some((each) => each.id === id));
  // A set, so that two surfaces of the same type without an area are named once.
  const names = new Set(withoutArea.map(({ type }) => t(`surfaces.types.${type}`)));
  const [chosenView, setView] = useState<VisualizerView | null>(null);
  // Until the user picks a view, it follows the work: the area first, then the result as soon as
  // there is one. Once a view is set, it stays until the next explicit change.
  const view = chosenView ?? (hasResult ? 'result' : 'area');
  const output = readOutput(settings);
  // `picture` can also be a status such as "missing", so only a real image element gives a size
  // and a stage.
  const image = picture instanceof HTMLImageElement ? picture : null;
  const size = image && { width: image.naturalWidth, height: image.naturalHeight };
  const surface = state.surfaces.find(({ id }) => id === state.selectedId);
  const layerPlace = layerNodeOf(session);
  const canBeLayer = layerPlace !== null;
  // Null if the result cannot become a layer, so the note about replacing a layer cannot appear
  // without the choice itself.
  const savedLayerId = layerPlace && replacedLayerOf(layerPlace.node, state.layerIds);
  return (
    <ToolPage
      session={session}
      settings={
        <>
          <SurfaceList work={work} onAdd={() => setView('area')} />
          <SettingSection title={t('views.title')}>
            <SegmentedControl
              fullWidth
              aria-label={t('views.title')}
              value={view}
              data={VIEWS.map((value) => ({ value, label: t(`views.${value}`) }))}
              onChange={(next) => {
                setView(next);
                session.change({ shown: null });
              }}
            />
            {(view !== 'perspective' || !state.isEstimating) && (
              <p className={styles.note} role="status">
                {t(view === 'perspective' ? `hints.${state.cageOrigin}` : `hints.${view}`)}
              </p>
            )}
            {state.isEstimating && <Progress label={t('hints.estimating')} percent={state.modelPercent} />}
            {view === 'area' && source && surface && (
              <SelectionTools work={work} assets={assets} source={source} surface={surface} />
            )}
          </SettingSection>
          {surface && (
            <MaterialFields
              key={surface.id}
              surface={surface}
              boardId={boardId}
              onChange={(changes) => {
                // Only a change that brings a material switches the view. With no shapes for the
                // surface, or an empty list, it opens the area, and otherwise the result. Moving a
                // slider leaves the view alone.
                work.changeSurface(surface.id, changes);
                // Without an area, the preview would only show the photo.
                if (changes.material) setView(memberOf(state.masks, surface.id)?.length ? 'result' : 'area');
                session.change({ shown: null });
              }}
            />
          )}
          <OutputFields
            value={output}
            size={size}
            canBeLayer={canBeLayer}
            replacesLayer={savedLayerId !== null}
            onChange={(changes) => session.change({ settings: { ...settings, ...changes } })}
          />
        </>
      }
      stage={
        source &&
        image && (
          <VisualizerStage
            work={work}
            view={view}
            image={image}
            assets={assets}
            assetId={source.assetId}
            name={source.name || t('surfaces.title')}
          />
        )
      }
      action={{
        label: t(output.mode === 'rendered' ? 'render' : 'save'),
        isPossible: hasResult,
        hint: names.size > 0 ? t('areaMissing', { names: [...names].join(', ') }) : undefined,
        // The order of the spreads matters: the usable quality for this picture size overrides the
        // stored one, and `isLayer` comes last because the stored choice may be true for a picture
        // that cannot get a layer.
        run: () =>
          void saveVisualization(session, work, {
            ...output,
            ...usableQuality(output, size),
            isLayer: output.isLayer && canBeLayer,
          }),
      }}
    />
  );
}
