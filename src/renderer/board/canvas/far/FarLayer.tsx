import { useLayoutEffect, useRef } from 'react';
import { themeSetting } from '../../../ui/appearance.ts';
import { useBoardView, useCanvas, useCanvasState } from '../CanvasContext.ts';
import { isFarViewOnTop } from '../mounting.ts';
import styles from './FarLayer.module.css';
import { createFarSheet, type FarSheet } from './farView.ts';

/** Paints the nodes that are not mounted. */
export function FarLayer() {
  const canvas = useCanvas();
  const still = useRef<HTMLCanvasElement>(null);
  const carried = useRef<HTMLCanvasElement>(null);
  const sheets = useRef<FarSheet[]>([]);
  const scene = useCanvasState((state) => state.scene);
  const mounted = useCanvasState((state) => state.mounted);
  const carriedIds = useCanvasState((state) => state.draft?.moving?.ids);
  const isOnTop = useCanvasState(isFarViewOnTop);
  const edges = useBoardView(({ content }) => content.edges);

  useLayoutEffect(() => {
    if (!still.current || !carried.current) return;
    const all = [
      createFarSheet({ canvas, surface: still.current, shows: 'still' }),
      createFarSheet({ canvas, surface: carried.current, shows: 'carried' }),
    ];
    sheets.current = all;
    // The CSS variables have their new values only after the next frame.
    const releaseTheme = themeSetting.subscribe(() =>
      requestAnimationFrame(() => {
        for (const sheet of all) sheet.readColors();
      }),
    );
    return () => {
      releaseTheme();
      for (const sheet of all) sheet.dispose();
      sheets.current = [];
    };
  }, [canvas]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: drawn again whenever one of these changes
  useLayoutEffect(() => {
    for (const sheet of sheets.current) sheet.redraw();
  }, [scene, mounted, carriedIds, edges]);

  return (
    <>
      <canvas ref={still} className={styles.sheet} data-on-top={isOnTop || undefined} aria-hidden />
      <canvas ref={carried} className={styles.sheet} data-on-top={isOnTop || undefined} aria-hidden />
    </>
  );
}
