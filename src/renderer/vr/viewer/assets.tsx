/** How the viewer gets at a tour's files: the builder asks the main process, an exported tour has them at hand. */
import { createContext, type ReactNode, useContext, useEffect, useState } from 'react';
import type { VrAssetRef } from '../../../shared/vr/model.ts';

export interface VrAssets {
  /** Every address is released exactly once. */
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

/** Null until the address has come, and when there is none. */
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
      () => undefined, // The placeholder stays.
    );
    return () => {
      isShown = false;
      if (address) assets.releaseAssetUrl(address);
    };
  }, [assets, assetId]);

  return held && held.assetId === assetId ? held.url : null;
}
