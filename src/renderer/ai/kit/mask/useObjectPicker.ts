/**
 * Selects whole objects in a picture with a click or a box. The model is only loaded when the user selects this tool.
 */
import { useEffect, useRef, useState } from 'react';
import { messageOf } from '../../../../shared/errors/codedError.ts';
import type { SubjectPrompt } from '../../../../shared/vision/masks.ts';
import type { ReadableAssets } from '../../../board/nodes/picture/readPicture.ts';
import { textOf } from '../../../locales/index.ts';
import { useOnlineRetry } from '../../../platform/useOnlineRetry.ts';
import { addToast } from '../../../ui/index.ts';
import { percentOf } from '../../vision/modelProgress.ts';
import type { SubjectPicker } from '../../vision/subjectPicker.ts';
import { readLargePicture } from './largePicture.ts';
import { type MaskMode, type MaskShape, shapeOfAlpha } from './maskShapes.ts';

export interface ObjectPicker {
  status: 'loading' | 'ready' | 'selecting' | 'unavailable';
  /** The download progress of the model. */
  percent: number | null;
  /** True if the model is not available. Objects are then only detected by their color. */
  isStandIn: boolean;
  /** Returns null if no object was found there. */
  pick: (prompt: SubjectPrompt, mode: MaskMode) => Promise<MaskShape | null>;
}

const NO_PICKER = Promise.resolve(null);
const LOADING = { status: 'loading', percent: null, isStandIn: false } as const;

/** Pass null until the tool is selected, so that the model is not downloaded unnecessarily. */
export function useObjectPicker(
  assets: ReadableAssets,
  assetId: string | null,
  isWanted: boolean,
): ObjectPicker | null {
  const [state, setState] = useState<Omit<ObjectPicker, 'pick'>>(LOADING);
  /** A click while the model is still loading waits for this promise. */
  const picker = useRef<Promise<SubjectPicker | null>>(NO_PICKER);
  const running = useRef<AbortController | null>(null);
  // The model stays loaded for the next click, even if the user selects another tool in between.
  const [wantedId, setWantedId] = useState<string | null>(null);
  if (isWanted && wantedId !== assetId) setWantedId(assetId);
  const attempt = useOnlineRetry(state.status === 'unavailable');

  // biome-ignore lint/correctness/useExhaustiveDependencies: `attempt` repeats the download
  useEffect(() => {
    if (!wantedId) return;
    const closing = new AbortController();
    const { signal } = closing;
    const open = async () => {
      setState(LOADING);
      const { openSubjectPicker } = await import('../../vision/subjectPicker.ts');
      const opened = await openSubjectPicker(await readLargePicture(assets, wantedId), {
        signal,
        onModelProgress: (progress) => setState({ ...LOADING, percent: percentOf(progress) }),
      });
      if (signal.aborted) {
        opened.close();
        return null;
      }
      setState({ status: 'ready', percent: null, isStandIn: opened.isStandIn });
      return opened;
    };
    const opening = open().catch((error) => {
      if (signal.aborted) return null;
      console.warn('[ai] objects cannot be selected:', messageOf(error));
      setState({ ...LOADING, status: 'unavailable' });
      return null;
    });
    picker.current = opening;
    return () => {
      running.current?.abort();
      closing.abort();
      picker.current = NO_PICKER;
      void opening.then((opened) => opened?.close());
    };
  }, [assets, wantedId, attempt]);

  if (!isWanted) return null;
  return {
    ...state,
    async pick(prompt, mode) {
      running.current?.abort();
      const run = new AbortController();
      running.current = run;
      const opened = await picker.current;
      if (!opened || run.signal.aborted) return null;
      setState((before) => ({ ...before, status: 'selecting' }));
      const shape = await opened
        .select(prompt, { signal: run.signal })
        .then((found) => found && shapeOfAlpha(found, mode))
        .catch((error) => {
          if (!run.signal.aborted) console.warn('[ai] nothing could be selected:', messageOf(error));
          return null;
        });
      if (run.signal.aborted) return null;
      setState((before) => ({ ...before, status: 'ready' }));
      // Without a notice, the tool would seem to ignore the click.
      if (!shape)
        addToast({ type: 'warning', message: textOf('aiTools:mask.objectNotFound'), replaceKey: 'no-object' });
      return shape;
    },
  };
}
