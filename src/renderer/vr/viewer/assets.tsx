/**
 * How the viewer loads the files of a tour. The builder, exported tours and published pages each have their own
 * implementation.
 */
import { createContext, type ReactNode, useContext, useEffect, useState } from 'react';
import type { VrAssetRef } from '../../../shared/vr/model.ts';

export interface VrAssets {
  /** The caller must release each URL exactly once. */
  resolveAssetUrl(asset: VrAssetRef): Promise<string>;
  releaseAssetUrl(url: string): void;
}

const AssetsContext = createContext<VrAssets | null>(null);

export function VrAssetsProvider({ assets, children }: { assets: VrAssets; children: ReactNode }) {
  return <AssetsContext value={assets}>{children}</AssetsContext>;
}

export function useVrAssets(): VrAssets {
  const assets = useContext(AssetsContext);
  if (!assets) throw new Error('The viewer stands outside of its VrAssetsProvider');
  return assets;
}

/** Returns null while the URL is being loaded, and if there is no asset. */
export function useVrAssetUrl(reference: string | VrAssetRef | null | undefined): string | null {
  const assets = useVrAssets();
  const assetId = (typeof reference === 'string' ? reference : reference?.assetId) || null;
  const [held, setHeld] = useState<{ assetId: string; url: string } | null>(null);

  useEffect(() => {
    if (!assetId) return;
    let isShown = true;
    let address: string | null = null;
    assets.resolveAssetUrl({ assetId }).then(
      (url) => {
        if (!isShown) return assets.releaseAssetUrl(url);
        address = url;
        setHeld({ assetId, url });
      },
      () => undefined, // The placeholder stays visible.
    );
    return () => {
      isShown = false;
      if (address) assets.releaseAssetUrl(address);
    };
  }, [assets, assetId]);

  return held && held.assetId === assetId ? held.url : null;
}
