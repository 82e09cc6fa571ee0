import { Lightbulb } from 'lucide-react';
import { type RefObject, useCallback, useContext, useEffect, useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import { isSameValue } from '../../../shared/board/content/plainValues.ts';
import { Button } from '../../ui/index.ts';
import { HelpControllerContext } from './HelpGuideProvider.tsx';
import styles from './HelpTip.module.css';
import type { HelpGuideController } from './helpGuide.ts';
import {
  type HelpGuideState,
  type Platform,
  pickNextTip,
  resolveTourStep,
  type Surface,
  type Tip,
} from './helpRules.ts';
import { BUNDLES, FIRST_TOUR, type TipId } from './tips.ts';
import { measureTipTarget, OVERLAY_MARK, type TargetMeasurement } from './tipTargets.ts';

const POLL_MS = 600;

interface Shown {
  id: TipId;
  /** The index in the tour, or null for a separate tip. */
  step: number | null;
  target: string | null;
  rect: TargetMeasurement['rect'];
}

/**
 * Shows the tips of a screen. They have their own space and cover nothing. A ring marks the control that a tip
 * describes.
 */
export function HelpTip({ surface }: { surface: Surface }) {
  const controller = useContext(HelpControllerContext);
  return controller && <Tips controller={controller} surface={surface} />;
}

function Tips({ controller, surface }: { controller: HelpGuideController; surface: Surface }) {
  const { t } = useTranslation('help');
  const [shownCount, setShownCount] = useState(0);
  const words = useRef<HTMLElement>(null);
  const shown = useShownTip(controller, words, { surface, shownCount });

  const finish = useCallback(() => {
    if (!shown) return;
    if (shown.step !== null) return controller.finishStep(shown.step);
    controller.markSeen(shown.id);
    setShownCount((count) => count + 1);
  }, [controller, shown]);

  // Using the control finishes its tip.
  useEffect(() => {
    const onClick = ({ target }: MouseEvent) => {
      if (shown?.target && target instanceof Element && target.closest(`[data-help="${shown.target}"]`)) finish();
    };
    addEventListener('click', onClick, { capture: true });
    return () => removeEventListener('click', onClick, { capture: true });
  }, [shown, finish]);

  if (!shown) return null;
  return (
    <aside ref={words} className={styles.tip} data-surface={surface} {...{ [OVERLAY_MARK]: '' }}>
      <p>
        <Lightbulb size={14} strokeWidth={1.6} aria-hidden />
        {t(`tips.${shown.id}`)}
      </p>
      <div className={styles.actions}>
        <Button size="sm" onClick={finish}>
          {t('understood')}
        </Button>
        <Button size="sm" variant="quiet" onClick={() => controller.setOn(false)}>
          {t('noMore')}
        </Button>
      </div>
      {shown.rect &&
        createPortal(
          <span
            className={styles.ring}
            style={{
              left: shown.rect.left,
              top: shown.rect.top,
              width: shown.rect.width,
              height: shown.rect.height,
            }}
            {...{ [OVERLAY_MARK]: '' }}
          />,
          document.body,
        )}
    </aside>
  );
}

/** Checks the position of the control regularly, because dialogs, loading lists and resizing can move or cover it. */
function useShownTip(
  controller: HelpGuideController,
  words: RefObject<HTMLElement | null>,
  { surface, shownCount }: { surface: Surface; shownCount: number },
): Shown | null {
  const { state, leadsOnTo } = useStore(controller.store);
  const [shown, setShown] = useState<Shown | null>(null);

  useEffect(() => {
    if (!state?.on) return setShown(null);
    const update = () => {
      const chosen = chooseTip(state, { surface, shownCount, leadsOnTo });
      // Hide the ring while something covers the text of the tip.
      const next = chosen && isCovered(words.current) ? { ...chosen, rect: null } : chosen;
      setShown((held) => (isSameValue(held, next) ? held : next));
    };
    update();
    const timer = setInterval(update, POLL_MS);
    // Update quickly when the page changes, because a ring around the wrong control would be noticed at once.
    const updateSoon = () => requestAnimationFrame(update);
    addEventListener('hashchange', updateSoon);
    addEventListener('resize', updateSoon);
    addEventListener('scroll', updateSoon, { capture: true });
    return () => {
      clearInterval(timer);
      removeEventListener('hashchange', updateSoon);
      removeEventListener('resize', updateSoon);
      removeEventListener('scroll', updateSoon, { capture: true });
    };
  }, [state, words, surface, shownCount, leadsOnTo]);

  return shown;
}

function isCovered(words: HTMLElement | null): boolean {
  if (!words) return true;
  const { left, top, width, height } = words.getBoundingClientRect();
  return !words.contains(document.elementFromPoint(left + width / 2, top + height / 2));
}

function chooseTip(
  state: HelpGuideState,
  { surface, shownCount, leadsOnTo }: { surface: Surface; shownCount: number; leadsOnTo: number | null },
): Shown | null {
  const rules = { targetState: (target: string) => measureTipTarget(target).state, platform: platformOf(navigator) };
  const { startStep, seen } = state;
  const isSurfaceActive = (other: Surface) => other === surface;
  const found = resolveTourStep({ ...rules, tour: FIRST_TOUR, startStep, isSurfaceActive });
  const step = found?.fallback && leadsOnTo === startStep ? null : found;
  // Don't show other tips while a menu covers the next control of the tour.
  const next: Tip | undefined = FIRST_TOUR.tips[startStep];
  if (!step && next?.surface === surface && next.target && rules.targetState(next.target) === 'hidden') return null;
  const tip = step
    ? FIRST_TOUR.tips[step.index]
    : pickNextTip({ ...rules, bundles: BUNDLES, surface, seen, shownCount })?.tip;
  if (!tip) return null;
  const target = 'target' in tip ? (tip.target ?? null) : null;
  const rect = target === null ? null : measureTipTarget(target).rect;
  return { id: tip.id as TipId, step: step?.index ?? null, target, rect };
}

function platformOf({ userAgent }: Pick<Navigator, 'userAgent'>): Platform {
  if (/mac/i.test(userAgent)) return 'mac';
  return /windows/i.test(userAgent) ? 'windows' : 'linux';
}
