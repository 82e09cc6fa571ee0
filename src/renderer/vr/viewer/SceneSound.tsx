import { useEffect, useRef } from 'react';
import type { VrAssetRef } from '../../../shared/vr/model.ts';
import { useVrAssetUrl } from './assets.tsx';

export interface SceneSoundProps {
  asset: VrAssetRef | null | undefined;
  isMuted: boolean;
}

/**
 * Plays the sound of a scene in a loop while the page is visible. If the next scene has the same sound, it continues without a
 * break.
 */
export function SceneSound({ asset, isMuted }: SceneSoundProps) {
  const url = useVrAssetUrl(asset);
  const audio = useRef<HTMLAudioElement>(null);

  useEffect(() => {
    const element = audio.current;
    if (!element || !url) return;
    const [silent, open] = [new AbortController(), new AbortController()];
    const update = () => {
      if (document.hidden) return element.pause();
      element.play().then(
        () => silent.abort(),
        () => undefined,
      );
    };
    // Browsers refuse to play sound before the visitor's first click or key press, so try again then.
    for (const event of ['click', 'keydown']) addEventListener(event, update, { signal: silent.signal });
    addEventListener('visibilitychange', update, { signal: open.signal });
    update();
    return () => {
      silent.abort();
      open.abort();
    };
  }, [url]);

  return url && <audio ref={audio} src={url} loop muted={isMuted} />;
}
