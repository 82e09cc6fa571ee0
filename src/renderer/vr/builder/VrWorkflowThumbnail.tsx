import { Image } from 'lucide-react';
import { useVrAssetUrl } from '../viewer/assets.tsx';

/** The thumbnail of a scene, or a placeholder if it has none. */
export function VrWorkflowThumbnail({ assetId }: { assetId: string | null | undefined }) {
  const url = useVrAssetUrl(assetId);
  return (
    <span className="vr-workflow-thumbnail">
      {url ? <img src={url} alt="" draggable={false} /> : <Image size={18} strokeWidth={1.4} aria-hidden />}
    </span>
  );
}
