/*
 * Shows the settings of the open page and of the whole document: page size, background, scale and
 * the parts of the title block. Values are read from the slides state on each render, and changes
 * go out through the session, so the panel has no state of its own. Size and title block go
 * through asynchronous calls whose failures become a toast, while a background is also painted on
 * the surface directly. With the master open, the settings that belong to a single page are left
 * out.
 */
import { useTranslation } from 'react-i18next';
import type { MasterBinding } from '../../../../shared/drawing/defaultMasterPage.ts';
import type { DrawingBackground } from '../../../../shared/drawing/drawingDocumentRepository.ts';
import {
  type NamedPagePreset,
  PAGE_PRESETS,
  type PagePreset,
  paperMmPerPx,
} from '../../../../shared/drawing/pageSetup.ts';
import { customSizeOf } from '../../../../shared/drawing/pageSetupTransform.ts';
import { addToast, Button, Select, Switch } from '../../../ui/index.ts';
import { isShownOnEveryPage, withBinding } from '../canvas/titleBlock.ts';
import { describeSlideError } from '../errorTexts.ts';
import { lengthText } from '../objects/measures.ts';
import { useSlides, useWorkspace } from '../workspaceContext.ts';
import { ColorField, Field } from './LookFields.tsx';
import styles from './PropertyPanel.module.css';

/**
 * A page can also have the preset "none", which isn't offered here. The selection shows it as
 * "solid".
 */
const BACKGROUNDS = ['solid', 'grid-light', 'grid-dark', 'dot-light', 'dot-dark'] as const;
/**
 * Texts, because the selection compares its value as a text: a pattern scale of 1.5 becomes "1.5"
 * and matches. The label is the percentage, here 150%.
 */
const DENSITIES = ['0.5', '1', '1.5', '2'];
const BINDINGS = [
  { id: 'document-title', label: 'page.documentTitle' },
  { id: 'page-title', label: 'page.pageTitle' },
  { id: 'page-number', label: 'page.pageNumber' },
] as const satisfies readonly { id: MasterBinding; label: string }[];

export function PageSetupPanel() {
  const { t } = useTranslation('markup');
  const { session, editor, surface } = useWorkspace();
  const { document, access, isMasterOpen } = useSlides((state) => state);
  // Must stay below the hooks, since React needs the same hooks in the same order on every render.
  if (!document) return null;
  const { pageSetup, page } = document;
  const { canvasBackground: background, chromeOverrides, measure } = page;
  const canEdit = access === 'editing';
  // Takes work that has already been started and shows its failure, so the handlers below need no
  // error handling themselves.
  const attempt = (work: Promise<unknown>) =>
    void work.catch((error: unknown) => {
      addToast({ type: 'error', title: t('pages.failed'), message: describeSlideError(error) });
    });
  const setBackground = (change: Partial<DrawingBackground>) => {
    // Merges the change into the present background. Choosing another density keeps the preset and
    // the color, and choosing a pattern keeps the color for a later return to "solid".
    const next = { ...background, ...change };
    // The surface is painted only if the session has accepted the change; otherwise the screen
    // would show a background that the document doesn't have.
    if (session.changeBackground(next)) surface.setBackground(next);
  };
  const presets = Object.keys(PAGE_PRESETS) as NamedPagePreset[];
  // The "legacy" size is listed only for a document that already uses it or has a custom size in
  // its master page. Others can't choose it, but without the entry such a document would have no
  // label for its size.
  const isCustom = pageSetup.preset === 'legacy' || customSizeOf(document.masterPage.overlayJson) !== null;
  const sizes = isCustom ? [...presets, 'legacy' as const] : presets;
  const onPaper = paperMmPerPx(pageSetup);
  /** The x of the scale 1:x. */
  const ratio = measure.mmPerPx !== null && onPaper && Math.max(1, Math.round(measure.mmPerPx / onPaper));
  // There are three results: no scale set, a ratio, or the real length of 100 units if the paper
  // size of a pixel isn't known. With 25 mm per pixel in reality and 0.25 mm on paper, the ratio
  // is 25 / 0.25 = 100, shown as "1 : 100". A drawing larger than reality, such as 0.4, would
  // round to 0 and is shown as "1 : 1".
  const scaleText =
    measure.mmPerPx === null
      ? t('scale.none')
      : ratio
        ? `1 : ${ratio.toLocaleString('en')}`
        : t('scale.perUnit', { length: lengthText(100, measure) });
  // Decides between two controls: a pattern gets the density, and a plain background gets the
  // color. "none" counts as plain, and picking a color then also sets the preset to "solid".
  const isPattern = background.preset !== 'solid' && background.preset !== 'none';

  // The title block switches change the master through a function, so the change is applied to the
  // master that the session passes in and not to the one from this render. The two "hide" switches
  // are the reverse of the stored values: switching one on stores false. Only an explicit false
  // counts as hidden, so a page without an override shows its title and number. They appear once
  // at least one binding is on.
  return (
    <section className={styles.section}>
      <h2>{t('page.title')}</h2>
      <Select
        label={t('page.size')}
        data={sizes.map((value) => ({ value, label: t(`page.sizes.${value}`) }))}
        value={pageSetup.preset}
        allowDeselect={false}
        disabled={!canEdit}
        onChange={(preset) =>
          preset &&
          preset !== pageSetup.preset &&
          attempt(session.changePages({ operation: 'change-page-setup', pageSetup: { preset: preset as PagePreset } }))
        }
      />
      {!isMasterOpen && (
        <>
          <Select
            label={t('page.background')}
            data={BACKGROUNDS.map((value) => ({ value, label: t(`page.backgrounds.${value}`) }))}
            value={background.preset === 'none' ? 'solid' : background.preset}
            allowDeselect={false}
            disabled={!canEdit}
            onChange={(preset) => preset && setBackground({ preset: preset as DrawingBackground['preset'] })}
          />
          {!isPattern && canEdit && (
            <ColorField
              label={t('page.backgroundColor')}
              color={background.color}
              onChange={(color) => setBackground({ preset: 'solid', color })}
            />
          )}
          {isPattern && (
            <Select
              label={t('page.density')}
              data={DENSITIES.map((value) => ({ value, label: `${Number(value) * 100}%` }))}
              value={String(background.patternScale)}
              allowDeselect={false}
              disabled={!canEdit}
              onChange={(scale) => scale && setBackground({ patternScale: Number(scale) })}
            />
          )}
          <Field label={t('scale.current')}>
            <div className={styles.scale}>
              <span>{scaleText}</span>
              {canEdit && (
                <Button size="sm" onClick={() => editor.chooseTool('calibrate')}>
                  {t('scale.set')}
                </Button>
              )}
            </div>
          </Field>
        </>
      )}
      <fieldset className={styles.switches} disabled={!canEdit}>
        <legend>{t('page.titleBlock')}</legend>
        {BINDINGS.map(({ id, label }) => (
          <Switch
            key={id}
            label={t(label)}
            checked={isShownOnEveryPage(document, id)}
            onChange={({ currentTarget: { checked } }) =>
              attempt(session.updateMaster((newest) => withBinding(newest, id, checked)))
            }
          />
        ))}
        {!isMasterOpen && BINDINGS.some(({ id }) => isShownOnEveryPage(document, id)) && (
          <>
            <Switch
              label={t('page.hideTitle')}
              checked={chromeOverrides.titleEnabled === false}
              onChange={({ currentTarget: { checked } }) =>
                attempt(session.updatePage({ chromeOverrides: { ...chromeOverrides, titleEnabled: !checked } }))
              }
            />
            <Switch
              label={t('page.hideNumber')}
              checked={chromeOverrides.pageNumberEnabled === false}
              onChange={({ currentTarget: { checked } }) =>
                attempt(session.updatePage({ chromeOverrides: { ...chromeOverrides, pageNumberEnabled: !checked } }))
              }
            />
          </>
        )}
      </fieldset>
    </section>
  );
}
