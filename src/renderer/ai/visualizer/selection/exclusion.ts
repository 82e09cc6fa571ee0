/** Decides which surfaces are left out of a selection that was found automatically. */
import type { Size } from '../../../../shared/board/model.ts';
import { clampNumber } from '../../../../shared/records/numbers.ts';
import type { SurfaceType } from '../../../../shared/vision/masks.ts';

export interface FoundSurface {
  surface: string;
  mask: Uint8Array<ArrayBuffer> | null;
  /** True if the surface has a mask that could not be created or downloaded this time. */
  hasFailed?: boolean;
}

interface ExclusionRequest {
  enabled?: boolean;
  /** The key of the picture. */
  sourceImage: string | null;
  analysis: { status: string; sourceImage: string; elements: readonly FoundSurface[] };
  surfaceType: SurfaceType;
  alpha: Uint8Array;
  size: Size;
}

type NoExclusion = 'off' | 'source' | 'analysis' | 'surface' | 'alignment' | 'masks';

export interface ExclusionContext {
  /** Null if surfaces are excluded. */
  reason: NoExclusion | null;
  /** In pixels. Neighboring surfaces may overlap by this much. Otherwise, there could be a gap between them. */
  radius: number;
  elements: readonly FoundSurface[];
}

const EXCLUDING: readonly SurfaceType[] = ['wall', 'floor', 'ceiling'];
const RADIUS = { at1024: 2, min: 1, max: 8 };

export function resolveExclusionContext(request: ExclusionRequest): ExclusionContext {
  const { surfaceType, analysis, size } = request;
  const reason = reasonAgainst(request);
  if (reason) return { reason, radius: 0, elements: [] };
  const radius = Math.round((RADIUS.at1024 * Math.max(size.width, size.height)) / 1024);
  return {
    reason: null,
    radius: clampNumber(radius, RADIUS.min, RADIUS.max),
    elements: analysis.elements.filter(({ surface }) => surface !== surfaceType),
  };
}

function reasonAgainst(request: ExclusionRequest): NoExclusion | null {
  const { enabled = true, sourceImage, analysis, surfaceType, alpha, size } = request;
  if (!enabled) return 'off';
  if (!sourceImage || analysis.sourceImage !== sourceImage) return 'source';
  if (analysis.status !== 'ready') return 'analysis';
  if (!EXCLUDING.includes(surfaceType)) return 'surface';
  if (alpha.length !== size.width * size.height) return 'alignment';
  const { elements } = analysis;
  return elements.length > 0 && elements.every(({ mask, hasFailed }) => mask && !hasFailed) ? null : 'masks';
}
