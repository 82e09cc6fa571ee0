/** The steps of the wizard. Only the current step shows its settings. */
import { Check } from 'lucide-react';
import { type ReactNode, useEffect, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { type ConceptBrief, hasSurfaceInput } from '../brief/conceptBrief.ts';
import { SURFACE_IDS } from '../room/roomShape.ts';
import { type ConceptEditor, type StepId, stepsOf } from '../useConceptEditor.ts';
import styles from './StepList.module.css';

export function StepList({ editor, children }: { editor: ConceptEditor; children: ReactNode }) {
  const { t } = useTranslation('common');
  const { domain } = editor.brief;
  const summaryOf = useSummaries(editor.brief);
  // Attached to the item of the current step alone. React moves it before effects run, so the
  // effect below already sees the new item.
  const current = useRef<HTMLLIElement>(null);
  // The previous step may have been scrolled far down.
  // biome-ignore lint/correctness/useExhaustiveDependencies: must run whenever the step changes
  useEffect(() => {
    // With 'nearest', the panel scrolls just as far as needed, and not at all if the item is
    // already in view. The order matters: the second call has the last word, so the button of the
    // step ends up visible.
    current.current?.scrollIntoView({ block: 'nearest' });
    // The settings may be taller than the panel, so this scrolls to their beginning.
    current.current?.firstElementChild?.scrollIntoView({ block: 'nearest' });
  }, [editor.step]);
  return (
    <ol className={styles.steps}>
      {stepsOf(domain).map((id, index) => {
        // In the architecture domain the room step is about a whole building, so it gets another
        // label while its id stays the same.
        const isBuilding = domain === 'architecture' && id === 'room';
        const label = t(isBuilding ? 'conceptToImage.steps.building' : `conceptToImage.steps.${id}`);
        // The state of a step affects its mark and not whether it can be opened: the buttons stay
        // enabled, so the steps can be visited in any order.
        const { text, isDone } = summaryOf[id];
        const isCurrent = id === editor.step;
        return (
          <li key={id} ref={isCurrent ? current : null}>
            <button
              type="button"
              aria-label={`${label} - ${text}`}
              aria-pressed={isCurrent}
              className={styles.step}
              onClick={() => editor.goTo(id)}
            >
              <span className={styles.mark} data-state={isCurrent ? 'current' : isDone && 'done'} aria-hidden>
                {isDone ? <Check size={12} strokeWidth={2.4} /> : index + 1}
              </span>
              {label}
              <span className={styles.summary}>{text}</span>
            </button>
            {isCurrent && <div className={styles.fields}>{children}</div>}
          </li>
        );
      })}
    </ol>
  );
}

/**
 * Derives the summary line and the check mark of each step from the brief, so they follow edits
 * and undo without any state of their own.
 */
function useSummaries(brief: ConceptBrief): Record<StepId, { text: string; isDone: boolean }> {
  const { t } = useTranslation('common');
  const { domain, dimensions, surfaces, furnitureMockups, aspectPresetId, cameraViewConfirmed, lightingPreset, style } =
    brief;
  const { widthM: width, depthM: depth, heightM: height } = dimensions;
  // Whether a surface counts depends on the domain too, so the same surfaces can give another
  // number after a change of domain.
  const covered = SURFACE_IDS.filter((id) => hasSurfaceInput(domain, surfaces[id])).length;
  // A space type, a style or notes make the wishes done, but notes made of spaces alone don't. The
  // lighting doesn't count either, although its name is the summary while no style is chosen.
  const isWished = Boolean(brief.spaceType || style || brief.notes.trim());
  // The room counts as done from the start, because a brief has dimensions even before the user
  // touches them. The camera needs an explicit confirmation, so showing an aspect ratio doesn't
  // mean that the step is done.
  return {
    room: { text: t('conceptToImage.dimensions.sides', { width, depth, height }), isDone: true },
    surfaceInput: {
      text: t('conceptToImage.summaries.surfaces', { count: covered, total: SURFACE_IDS.length }),
      isDone: covered > 0,
    },
    furniture: {
      text: furnitureMockups.length
        ? t('conceptToImage.summaries.furniture', { count: furnitureMockups.length })
        : t('conceptToImage.summaries.none'),
      isDone: furnitureMockups.length > 0,
    },
    camera: { text: aspectPresetId, isDone: cameraViewConfirmed },
    wishes: { text: style?.label || t(`conceptToImage.lighting.${lightingPreset}`), isDone: isWished },
  };
}
