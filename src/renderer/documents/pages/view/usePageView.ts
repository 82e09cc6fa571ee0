import { type RefObject, useEffect, useRef, useState } from 'react';
import { bindZoomShortcuts } from './pageZoom.ts';
import { usePersistedFlag } from './viewSettings.ts';

export type PageView = ReturnType<typeof usePageView>;

/** The view settings of the open page. They don't change the page itself. */
export function usePageView(surface: RefObject<HTMLElement | null>) {
  const [hasRibbon, showRibbon] = usePersistedFlag('tarvexbrd.pageRibbon', true);
  const [hasRuler, showRuler] = usePersistedFlag('tarvexbrd.pageRuler', false);
  const [zoom, setZoom] = useState(1);
  const current = useRef(zoom);
  current.current = zoom;
  // Runs after every render, because the page is only shown once it could be loaded.
  useEffect(() => bindZoomShortcuts(surface.current, { getZoom: () => current.current, setZoom }));
  return { hasRibbon, showRibbon, hasRuler, showRuler, zoom, setZoom };
}
