/** The settings for a new picture, used by both the dock and the page. */

import { ChevronDown, ImagePlus, X } from 'lucide-react';
import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import type { ProjectId } from '../../../shared/ids.ts';
import type { BoardAssets } from '../../board/assets/boardAssets.ts';
import { ActionMenu, Popover, TextArea } from '../../ui/index.ts';
import { Thumbnail } from '../kit/source/PictureGrid.tsx';
import { assetsOfBoard } from '../kit/source/sourceAssets.ts';
import {
  CREATE_MODELS,
  type CreateReference,
  type CreateSettings,
  createModelsOn,
  MOST_REFERENCES,
} from '../tools/create.ts';
import styles from './CreateFields.module.css';

/**
 * Shared by the three exported fields below, so that the dock and the page can hand the same props
 * to each of them.
 */
export interface CreateFieldProps {
  /** The board determines which models are available. Without a board, all models are offered. */
  boardId?: ProjectId | null;
  settings: CreateSettings;
  /**
   * Receives only the fields that changed, such as { model: id }. The owner must merge them into
   * its settings, because the fields keep no copy and show whatever comes back in settings.
   */
  onChange: (changes: Partial<CreateSettings>) => void;
}

/**
 * Lists the models that createModelsOn gives for this board and reports the picked one through
 * onChange. It changes the model alone, and leaves the aspect ratio and the references as they
 * are.
 */
export function ModelChoice({ boardId, settings, onChange }: CreateFieldProps) {
  const { t } = useTranslation('textToImage');
  const models = createModelsOn(boardId);
  // Undefined if the settings name a model that this board doesn't offer. The button then has no
  // model name in it, but keeps its label for screen readers.
  const chosen = models.find(({ id }) => id === settings.model);
  const entries = models.map(({ id, label }) => ({
    label,
    checked: id === settings.model,
    run: () => onChange({ model: id }),
  }));
  return (
    <ActionMenu align="start" groups={() => [{ heading: t('model'), entries }]}>
      <Choice label={t('model')}>{chosen?.label}</Choice>
    </ActionMenu>
  );
}

/**
 * Offers the aspect ratios of the chosen model, and disappears if that model lists none.
 */
export function AspectChoice({ settings, onChange }: CreateFieldProps) {
  const { t } = useTranslation('textToImage');
  // Searches the full list instead of the models of the board, so the ratios are found even if the
  // board doesn't offer the chosen model. An unknown model gives an empty list.
  const aspects = CREATE_MODELS.find(({ id }) => id === settings.model)?.aspects ?? [];
  if (!aspects.length) return null;
  const entries = aspects.map((aspect) => ({
    label: aspect,
    checked: aspect === settings.aspectRatio,
    run: () => onChange({ aspectRatio: aspect }),
  }));
  return (
    <ActionMenu align="start" groups={() => [{ heading: t('aspect'), entries }]}>
      <Choice label={t('aspect')}>
        <AspectShape aspect={settings.aspectRatio} />
        {settings.aspectRatio}
      </Choice>
    </ActionMenu>
  );
}

/**
 * The button that opens a menu. Props beyond label and children, such as handlers that a menu puts
 * on its trigger, go on to the real button. The class and the label come after them and therefore
 * win.
 */
function Choice({ label, children, ...rest }: { label: string; children: ReactNode }) {
  return (
    <button type="button" {...rest} className={styles.choice} aria-label={label} title={label}>
      {children}
      <ChevronDown size={14} strokeWidth={1.6} aria-hidden />
    </button>
  );
}

const SHAPE_SIDE = 12;

/**
 * Draws a small outline with the proportions of the ratio. The longer side always fills
 * SHAPE_SIDE: "16:9" has the scale 12 / 16 = 0.75 and becomes 12 by 6.75 pixels, while "1:1"
 * becomes 12 by 12.
 */
export function AspectShape({ aspect }: { aspect: string }) {
  const [width = 1, height = 1] = aspect.split(':').map(Number);
  const scale = SHAPE_SIDE / Math.max(width, height);
  return <span className={styles.shape} style={{ width: width * scale, height: height * scale }} aria-hidden />;
}

interface ReferencesProps extends CreateFieldProps {
  /**
   * Used for references from the current board, and for those that name no board.
   */
  assets: Pick<BoardAssets, 'loadAsset'>;
  /** Adds the picture that is selected on the board; null if there is none. */
  addSelected: (() => void) | null;
}

/** The reference pictures, each with its purpose. */
export function References({ boardId, assets, addSelected, settings, onChange }: ReferencesProps) {
  const { t } = useTranslation('textToImage');
  // A model that is unknown or doesn't declare references hides this part. The references stay in
  // the settings, so they show up again after a change back to a model that takes them.
  const takes = CREATE_MODELS.find(({ id }) => id === settings.model)?.takesReferences === true;
  if (!takes) return null;
  // Below MOST_REFERENCES, the button for the selected picture is offered; from that number on, a
  // note about the limit replaces it. Without addSelected, neither appears.
  const { references } = settings;
  // Sends the whole list each time. Callers build a new one with map or filter and find the entry
  // by object identity, so they must compare with an object from this same list.
  const change = (next: readonly CreateReference[]) => onChange({ references: [...next] });
  // A reference may come from another board than the open one. Its thumbnail must then be loaded
  // from the assets of that board.
  const assetsFor = (reference: CreateReference) =>
    reference.boardId && reference.boardId !== boardId ? assetsOfBoard(reference.boardId) : assets;
  return (
    <>
      {references.map((reference) => (
        <Popover key={reference.assetId} position="top" width={260} trapFocus returnFocus>
          <Popover.Target>
            <button type="button" className={styles.reference} aria-label={t('reference', { name: reference.label })}>
              <Thumbnail assets={assetsFor(reference)} assetId={reference.assetId} />
              {reference.refPrompt && <span className={styles.dot} />}
            </button>
          </Popover.Target>
          <Popover.Dropdown aria-modal>
            <div className={styles.referencePanel} data-own-pointer>
              <TextArea
                label={t('referencePrompt')}
                placeholder={t('referencePromptHint')}
                minRows={2}
                maxRows={5}
                value={reference.refPrompt}
                onChange={(refPrompt) =>
                  change(references.map((other) => (other === reference ? { ...reference, refPrompt } : other)))
                }
              />
              <button
                type="button"
                className={styles.choice}
                onClick={() => change(references.filter((other) => other !== reference))}
              >
                <X size={14} strokeWidth={1.6} aria-hidden />
                {t('removeReference')}
              </button>
            </div>
          </Popover.Dropdown>
        </Popover>
      ))}
      {addSelected && references.length < MOST_REFERENCES && (
        <button type="button" className={styles.offered} onClick={addSelected}>
          <ImagePlus size={14} strokeWidth={1.6} aria-hidden />
          {t('addSelected')}
        </button>
      )}
      {addSelected && references.length >= MOST_REFERENCES && (
        <span className={styles.limit}>{t('mostReferences', { count: MOST_REFERENCES })}</span>
      )}
    </>
  );
}
