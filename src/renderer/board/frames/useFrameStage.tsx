import { type ReactNode, useEffect, useMemo, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { type BoardCanvasCore, createCanvas } from '../canvas/canvas.ts';
import type { SceneItem } from '../canvas/scene.ts';
import { FrameStage } from './FrameStage.tsx';

interface FrameStageControl {
  stage: ReactNode;
  /** Renders the content of a frame. `density` is the number of image pixels per board unit. */
  show: (frame: SceneItem, density: number) => HTMLElement;
}

export function useFrameStage({ board, assets, features }: BoardCanvasCore): FrameStageControl {
  const [frame, setFrame] = useState<SceneItem | null>(null);
  const content = useRef<HTMLDivElement>(null);
  const canvas = useMemo(() => createCanvas({ board, assets, features: features.list }), [board, assets, features]);
  useEffect(() => () => canvas.dispose(), [canvas]);
  return {
    stage: frame && <FrameStage key={frame.id} ref={content} canvas={canvas} frame={frame} />,
    show(next, density) {
      canvas.state.setState({ restZoom: density / devicePixelRatio });
      flushSync(() => setFrame(next));
      if (!content.current) throw new Error('The frame was not drawn');
      return content.current;
    },
  };
}
