import { useEffect, useRef } from 'react';
import { pixelsOf, type Region, WHOLE_PICTURE } from '../../board/stage/region.ts';
import { drawTiles } from './tiles.ts';

interface TilePreviewProps {
  picture: HTMLImageElement;
  region?: Region;
  /** How many lie beside each other. */
  across: number;
  /** Pixels on each side. */
  detail: number;
  label: string;
  className?: string | undefined;
}

export function TilePreview({ picture, region = WHOLE_PICTURE, across, detail, label, className }: TilePreviewProps) {
  const surface = useRef<HTMLCanvasElement>(null);
  useEffect(() => {
    const size = { width: picture.naturalWidth, height: picture.naturalHeight };
    if (surface.current) drawTiles(surface.current, picture, pixelsOf(region, size), across);
  }, [picture, region, across]);
  return <canvas ref={surface} className={className} width={detail} height={detail} role="img" aria-label={label} />;
}
