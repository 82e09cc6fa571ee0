/*
 * Collects everything the user wants changed in a picture (marked areas, a sketch, wishes,
 * references) and sends it as one edit. The settings live in the tool session, while the areas are
 * kept apart under a key derived from that session; `run` joins the two when the edit is sent.
 * Afterwards the areas are marked as sent and the session shows the run, until the node turns out
 * to hold the finished edit and the page is prepared for the next one. The stage and the fields
 * work on the same key, so both sides see the same areas.
 */
import { useEffect } from 'react';
import { useTranslation } from 'react-i18next';
import { cloneBoardRecord, isSameValue } from '../../../shared/board/content/plainValues.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import type { PageProps } from '../../platform/pages/pageRegistry.ts';
import { addToast, Button, TextArea } from '../../ui/index.ts';
import { isMaskEmpty } from '../kit/mask/maskShapes.ts';
import { QualityChoice } from '../kit/page/QualityChoice.tsx';
import { SettingSection } from '../kit/page/SettingFields.tsx';
import { useShownResult } from '../kit/page/shownResult.ts';
import { ToolPage } from '../kit/page/ToolPage.tsx';
import { showToolResult } from '../kit/page/toolState.ts';
import { useRestoredMarks } from '../kit/page/useRestoredMarks.ts';
import { useTool } from '../kit/page/useTool.ts';
import { assetsOfBoard } from '../kit/source/sourceAssets.ts';
import { usableQuality } from '../tools/quality.ts';
import { AreaFields, ReferenceField } from './AreaFields.tsx';
import { classifySceneFromAnalysisItems } from './analysis/analysisItems.ts';
import { areaName } from './areaName.ts';
import { type Area, fitToPhoto, listAreas } from './areas.ts';
import { areasOfResult } from './areasOfResult.ts';
import { AtmosphereFields } from './atmospheres/AtmosphereFields.tsx';
import { LayerResult, PictureLayers } from './LayerResult.tsx';
import { RegionStage } from './RegionStage.tsx';
import styles from './Regions.module.css';
import {
  MOST_REFERENCES,
  REGION_TOOL,
  type RegionSettings,
  readRegionSettings,
  wholePictureRequests,
} from './regionSettings.ts';
import { untilOutlined } from './selectItem.ts';
import { findChangedLayer, isEditFinished, startFailureText, startRegionEdit } from './startRegionEdit.ts';
import { useAnalysis } from './useAnalysis.ts';
import { areasKey, areasOf, changeAreas, markSent, reopenAreas, startNextEdit, useAreas } from './useAreas.ts';
import { useCurrentSource } from './useCurrentSource.ts';
import { useNode } from './useNode.ts';
import { useRunningEdit } from './useRunningEdit.ts';

/** Changes selected areas of a picture. Each edit becomes a layer. */
export default function RegionEditPage({ params }: PageProps) {
  const { t } = useTranslation(['regions', 'aiTools']);
  const session = useTool(REGION_TOOL, params);
  const { source, picture, shown } = session;
  const board = session.board.session;
  const settings = readRegionSettings(session.settings);
  const key = areasKey(session);
  const areas = useAreas(key);
  // Areas with a job id belong to an edit that was already sent, so they are reopened before a
  // setting changes. The new record is built from the settings of this render: two calls in the
  // same render would not see each other's changes, and the second would win.
  const change = (changes: Partial<RegionSettings>) => {
    if (areas.jobId) reopenAreas(key);
    session.change({ settings: cloneBoardRecord({ ...settings, ...changes }) });
  };
  const node = useNode(board, source?.nodeId ?? null);
  const isFinished = isEditFinished(node, areas.jobId);
  const analysis = useAnalysis(board, source);
  // What the analysis found in the picture outweighs the saved domain, which only counts while the
  // items name neither kind of scene. An item labeled "Roof" gives `exterior`, whatever was saved.
  const domain = classifySceneFromAnalysisItems(analysis.items) ?? settings.domain;
  const image = picture instanceof HTMLImageElement ? picture : null;
  // The picture's own size in pixels, not the size at which it is displayed. It is null until the
  // picture is an image element, and `run` does nothing without it.
  const size = image && { width: image.naturalWidth, height: image.naturalHeight };
  // Prepares the page for the next edit. The last edit is already a layer and must not be requested again. The user may
  // have left the page or quit before it was finished, or have looked at an earlier result since.
  // biome-ignore lint/correctness/useExhaustiveDependencies: must only run when an edit is found to be finished
  useEffect(() => {
    if (!shown && isFinished) startNextEdit(session);
  }, [isFinished, key, !shown]);
  useRunningEdit(session, isFinished ? null : areas.jobId);
  const changedLayer = findChangedLayer(node, settings.changedJobId);
  // Marks stop counting as soon as their edit is finished. This can't wait for the effect above,
  // which only runs after this render.
  const isMarked = !isFinished && (areas.selections.length > 0 || areas.sketch.length > 0);
  useCurrentSource(session, {
    changedLayerId: changedLayer?.layerId ?? null,
    hasMarks: isMarked,
    // If somebody crops, replaces or rotates the photo, the areas only fit the previous picture.
    fitsMarks: ({ photo }) => !source?.photo || isSameValue(photo, source.photo),
  });
  const photo = source?.photo;
  useEffect(() => {
    // `fitToPhoto` must return the same object if nothing has to change. This comparison then ends
    // the cycle, because `areas` is a dependency of the effect and every change runs it again. The
    // update is applied to the newest areas, which may differ from those of this render.
    if (fitToPhoto(areas, photo) !== areas) changeAreas(key, (newest) => fitToPhoto(newest, photo));
  }, [areas, key, photo]);
  useRestoredMarks(session.restoreId, async () => {
    changeAreas(key, await areasOfResult(settings, assetsOfBoard(session.boardId)));
  });

  const isResultShown = useShownResult(session) !== null;
  // The first area without a selection or without a request. It blocks the run and is named in the
  // hint. With no areas at all this is undefined, so a sketch or wishes alone can be sent.
  const incomplete = listAreas(areas).find((area) => !isSelected(area) || !hasRequest(area));

  // A result on display comes before missing input, because the button stays disabled while
  // `shown` is set. For an area that lacks both, the selection is asked for first and the request
  // afterwards.
  function nextStep(): string | undefined {
    if (isResultShown) {
      return t('resultShown', { button: t(shown?.kind === 'run' ? 'changeRequest' : 'aiTools:result.back') });
    }
    if (!incomplete || shown) return undefined;
    return t(isSelected(incomplete) ? 'requestMissing' : 'areaMissing', { name: areaName(incomplete) });
  }

  // Errors are logged and shown as a toast instead of being passed on, so the button can call this
  // without waiting for it.
  async function run(): Promise<void> {
    if (!source || !size || !board) return;
    try {
      // Replaced below by the areas that the request is built from. `markSent` must get exactly
      // those, not the ones of this render.
      let sent = areas;
      const started = await session.whileStarting(async () => {
        // The areas are read only after this wait, because they can change while it lasts. The
        // variable `areas` still holds those of the render in which the button was pressed.
        await untilOutlined();
        sent = areasOf(key);
        const marked = { areas: listAreas(sent), sketch: sent.sketch, domain, pictureSize: size };
        // The order matters: what `usableQuality` returns for this picture size and the domain
        // derived above replace the values saved in the settings.
        const edit = { ...settings, ...usableQuality(settings, size), ...marked, isUnseen: true };
        return startRegionEdit(board, source, edit);
      });
      // Without a started job there is no node or job id to show, so the areas are not marked as
      // sent.
      if (!started) return;
      const { nodeId } = started;
      // Another node shows the picture as it was sent, without the crop and rotation of the photo that it came from.
      const { photo: _, ...withoutPhoto } = source;
      const edited = { ...(nodeId === source.nodeId ? source : withoutPhoto), nodeId, boardId: board.boardId };
      // Areas are found by the source they belong to. If the edit went to another node, they have
      // to be reachable from there too, so both keys are passed on.
      const editedKey = areasKey({ source: edited });
      markSent(sent, started.jobId, { from: key, to: editedKey });
      // If another picture is open by now, `useRunningEdit` shows the run once the user returns to this one.
      showToolResult(REGION_TOOL, session, {
        settings: session.settings,
        source: edited,
        shown: { kind: 'run', jobId: started.jobId, boardId: board.boardId, source },
      });
    } catch (error) {
      console.warn('[ai] a region edit could not be started:', messageOf(error));
      addToast({ type: 'error', message: startFailureText(error) });
    }
  }

  return (
    <ToolPage
      session={session}
      settings={
        <>
          {changedLayer && (
            <div className={styles.changing}>
              <p className={styles.hint}>{t('changing')}</p>
              <Button size="sm" onClick={() => startNextEdit(session)}>
                {t('newEdit')}
              </Button>
            </div>
          )}
          {/* Areas belong to a picture. Without one, they would be lost as soon as the user chooses it. */}
          {source && (
            <AreaFields
              areasKey={key}
              areas={areas}
              boardId={session.boardId}
              analysis={analysis}
              sketchPrompt={settings.sketchPrompt}
              onSketchPrompt={(sketchPrompt) => change({ sketchPrompt })}
            />
          )}
          <SettingSection title={t('whole')}>
            <TextArea
              aria-label={t('whole')}
              placeholder={t(isMarked ? 'besideAreasPlaceholder' : 'wholePlaceholder')}
              minRows={2}
              maxRows={6}
              value={settings.wishes}
              onChange={(wishes) => change({ wishes })}
            />
            <AtmosphereFields
              value={settings.atmosphere}
              domain={domain}
              onChange={(atmosphere) => change({ atmosphere })}
            />
            {[...settings.references, null].slice(0, MOST_REFERENCES).map((reference, index) => (
              <ReferenceField
                key={reference?.assetId ?? 'next'}
                boardId={session.boardId}
                reference={reference}
                onChange={(next) => {
                  // Removes the slot's own reference and adds the new one at the end, so a
                  // replaced reference moves to the last place: with A and B, replacing A by C
                  // gives B, C. The empty slot comes after all references, so its index matches
                  // none and nothing is removed.
                  const others = settings.references.filter((_, at) => at !== index);
                  change({ references: next ? [...others, next] : others });
                }}
              />
            ))}
          </SettingSection>
          <QualityChoice value={settings} source={size} onChange={change} />
          {board && source && <PictureLayers board={board} source={source} />}
        </>
      }
      stage={image && source && <RegionStage session={session} picture={image} areas={areas} analysis={analysis} />}
      result={(result) => <LayerResult {...result} session={session} />}
      action={{
        label: t('run'),
        isPossible:
          image !== null &&
          board !== null &&
          !board.viewOnly &&
          !shown &&
          !incomplete &&
          (isMarked || wholePictureRequests(settings).length > 0 || settings.references.length > 0),
        run: () => void run(),
        hint: nextStep(),
      }}
    />
  );
}

/**
 * Any one of the three is enough. An area with a chosen item counts as selected even while its
 * mask is still empty.
 */
const isSelected = ({ shapes, item, figure }: Area) => figure !== null || item !== null || !isMaskEmpty(shapes);

/** People and vehicles need no description. */
const hasRequest = ({ prompt, reference, figure }: Area) =>
  figure !== null || reference !== null || prompt.trim() !== '';
