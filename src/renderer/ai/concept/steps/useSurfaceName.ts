import { useTranslation } from 'react-i18next';
import type { Domain, SurfaceId } from '../room/roomShape.ts';

/** A building has the same surfaces as a room, but with other names. */
export function useSurfaceName(): (domain: Domain, id: SurfaceId) => string {
  const { t } = useTranslation('common');
  return (domain, id) =>
    t(domain === 'interior' ? `conceptToImage.steps.${id}` : `conceptToImage.buildingSurfaces.${id}`);
}
