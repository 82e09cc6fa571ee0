/*
 * Collects the options and extra side pictures for a 3D model, then starts the tool with them.
 * What the user has chosen lives in a store outside the component, with one draft for each
 * combination of board, item and front picture, so it outlasts the panel. Choosing a file uploads
 * it and writes the id of the stored picture into the draft, even if the panel has been closed by
 * then. While an upload runs, `saving` blocks the file inputs and the main button. The draft stays
 * after a run, so the next opening shows the same choices.
 */
import { ImagePlus, Maximize2, X } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import { createStore } from 'zustand/vanilla';
import type { ThreeDView } from '../../../shared/channels/ai.ts';
import { codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import { useCanvas } from '../../board/canvas/CanvasContext.ts';
import { pictureOf } from '../../board/nodes/picture/pictureOf.ts';
import type { ActionSettingsProps } from '../../board/toolbar/actionSettings.ts';
import { currentExpectedUserId } from '../../bridge/index.ts';
import { commonFailureTextOr } from '../../platform/errors/commonFailures.ts';
import { uploadReviewPhoto } from '../../project/pictures/reviewPhotos.ts';
import { addToast, Button, Checkbox, IconButton } from '../../ui/index.ts';
import panels from '../board/panels.module.css';
import { storedSizeOf } from '../board/pictureFacts.ts';
import { runTool } from '../board/runTool.ts';
import { shownSize } from '../board/shownPicture.ts';
import { openToolWith } from '../kit/page/openToolWith.ts';
import { Thumbnail } from '../kit/source/PictureGrid.tsx';
import { settingsPictureFor } from '../kit/source/sourcePicture.ts';
import { MODEL_VIEWS, type ModelSettings, readModelSettings } from '../tools/model.ts';
import styles from './ModelPanel.module.css';

/** `saving` is the side whose picture is being stored. */
type Draft = ModelSettings & { saving: ThreeDView | null };

/**
 * One shared object serves as the default, because the store selector below has to return the same
 * reference each time. A new object for each call would look like a change of state and make React
 * render again.
 */
const NEW_DRAFT: Draft = { ...readModelSettings({}), saving: null };
/** The settings by picture. A click on the board closes the panel, which would otherwise discard the chosen pictures. */
const drafts = createStore<Readonly<Record<string, Draft>>>(() => ({}));

/** The settings for a new 3D model, and the pictures that it is made from. */
export function ModelPanel({ item, close }: ActionSettingsProps) {
  const { t } = useTranslation(['tools', 'aiTools']);
  const canvas = useCanvas();
  const { assets } = canvas;
  const front = pictureOf(item.node);
  const assetId = String(front.assetId);
  // The picture is part of the key, so a node whose picture is replaced starts with a new draft
  // instead of views that belong to the old one.
  const key = `${canvas.board.boardId} ${item.id} ${assetId}`;
  // `saving` is split off because `settings` is passed on to the tool and to its page, where
  // upload progress has no meaning.
  const { saving, ...settings } = useStore(drafts, (all) => all[key] ?? NEW_DRAFT);

  // The store merges the returned object into its state, so naming one key leaves the drafts of
  // other pictures alone. `before` is read at the time of the update, so a late upload builds on
  // the current draft. The key is that of the render in which the upload began, so the result
  // reaches the right picture.
  const change = (changes: Partial<Draft>) =>
    drafts.setState(({ [key]: before = NEW_DRAFT }) => ({ [key]: { ...before, ...changes } }));

  function setView(side: ThreeDView, id: string | null): void {
    // Reads the store instead of `settings`, because `choose` calls this after waiting. The
    // rendered settings could be old by then, and a view removed in the meantime would come back.
    const { [side]: _, ...others } = (drafts.getState()[key] ?? NEW_DRAFT).views;
    // Without an id, the side disappears from `views` altogether. With only `left` chosen,
    // `setView('left', null)` leaves an empty object.
    change({ views: id ? { ...others, [side]: { assetId: id } } : others });
  }

  /** The picture is stored at once, so that the request can be repeated later without this panel. */
  async function choose(side: ThreeDView, file: File | undefined): Promise<void> {
    // The user is read before the upload starts, so the picture is stored for the account that
    // chose it.
    const expectedUserId = currentExpectedUserId();
    if (!file || !expectedUserId) return;
    // Only one side can be marked at a time. This works because the inputs of all sides are
    // disabled while it is set.
    change({ saving: side });
    try {
      const { assetId: uploadedId } = await uploadReviewPhoto(file, { expectedUserId, assets });
      setView(side, await settingsPictureFor(uploadedId, canvas.board.boardId, 'threed'));
    } catch (error) {
      console.warn('[ai] a further view could not be stored:', messageOf(error));
      // A file that can't be used as a picture gets its own text. `commonFailureTextOr` receives
      // either text as the fallback.
      const isUnreadable = codeOf(error) === 'board_review_media_file_required';
      const text = t(isUnreadable ? 'project.review.photoUnreadable' : 'threed.viewFailed');
      addToast({ type: 'error', message: commonFailureTextOr(error, text) });
    }
    // Reached after success and failure alike, since the `catch` doesn't rethrow. The draft
    // outlives the panel, so a side left here would keep the controls disabled the next time it
    // opens.
    change({ saving: null });
  }

  return (
    <div className={panels.panel} data-own-pointer>
      <header className={panels.heading}>
        <h3>{t('ai.model')}</h3>
        <IconButton
          icon={Maximize2}
          size="sm"
          label={t('aiTools:openPage')}
          onClick={() => void openToolWith(canvas, item.node, 'model', settings)}
        />
      </header>
      <div className={styles.views}>
        <figure className={styles.view}>
          <span className={styles.picture}>
            <Thumbnail assets={assets} assetId={assetId} turns={front.turns} />
          </span>
          <figcaption>{t('threed.views.front')}</figcaption>
        </figure>
        {MODEL_VIEWS.map((side) => {
          const chosen = settings.views[side]?.assetId;
          return (
            <figure key={side} className={styles.view}>
              {chosen ? (
                <button
                  type="button"
                  className={styles.picture}
                  aria-label={t('threed.removeView', { side: t(`threed.views.${side}`) })}
                  onClick={() => setView(side, null)}
                >
                  <Thumbnail assets={assets} assetId={chosen} />
                  <X className={styles.remove} size={14} aria-hidden />
                </button>
              ) : (
                <label className={styles.picture} data-empty data-busy={saving === side || undefined}>
                  <ImagePlus size={16} strokeWidth={1.6} aria-hidden />
                  <input
                    type="file"
                    accept="image/*"
                    aria-label={t('threed.addView', { side: t(`threed.views.${side}`) })}
                    disabled={saving !== null}
                    onChange={({ currentTarget }) => void choose(side, currentTarget.files?.[0])}
                  />
                </label>
              )}
              <figcaption>{t(`threed.views.${side}`)}</figcaption>
            </figure>
          );
        })}
      </div>
      <p className={panels.note}>{t('threed.viewsDetail')}</p>
      <div className={styles.options}>
        <Checkbox
          label={t('threed.autoScale')}
          checked={settings.autoScale}
          onChange={({ currentTarget: { checked } }) => change({ autoScale: checked })}
        />
        <Checkbox
          label={t('threed.quadMesh')}
          checked={settings.quadMesh}
          onChange={({ currentTarget: { checked } }) => change({ quadMesh: checked })}
        />
      </div>
      <Button
        variant="primary"
        fullWidth
        disabled={saving !== null}
        onClick={() => {
          // The run doesn't need the panel: `item` and `settings` are values of this render and
          // stay available after closing.
          close();
          const size = storedSizeOf(item.node);
          // If no size is known, the spread adds nothing. Otherwise the shown size is added last
          // and wins over settings of the same name.
          runTool(canvas, item, 'model', { ...settings, ...(size && shownSize(item.node, size)) });
        }}
      >
        {t('threed.make')}
      </Button>
    </div>
  );
}
