/** Loads the files of an exported or published tour. */
import { codedError } from '../../../shared/errors/codedError.ts';
import { buildVrExportManifest } from '../../../shared/vr/exports/vrExportManifest.ts';
import { buildVrAssetDataEntryPath, VR_ASSETS_GLOBAL_NAME } from '../../../shared/vr/exports/vrExportZipPlanner.ts';
import type { VrProject } from '../../../shared/vr/model.ts';
import type { VrAssets } from '../viewer/assets.tsx';

/**
 * A page that is opened from a disk may only load scripts, not other files. So an export stores each file as a script
 * that contains its data.
 */
export const scriptAssets: VrAssets = {
  async resolveAssetUrl({ assetId }) {
    const id = assetId ?? '';
    const data = await loadAssetData(id);
    return URL.createObjectURL(await (await fetch(data)).blob());
  },
  releaseAssetUrl: (url) => URL.revokeObjectURL(url),
};

function loadAssetData(assetId: string): Promise<string> {
  return new Promise((resolve, reject) => {
    const script = document.createElement('script');
    const fail = () => {
      script.remove();
      reject(codedError('vr_asset_not_loaded'));
    };
    script.onerror = fail;
    script.onload = () => {
      const assets = (globalThis as unknown as Record<string, Record<string, string> | undefined>)[
        VR_ASSETS_GLOBAL_NAME
      ];
      const data = assets?.[assetId];
      if (!assets || !data) return fail();
      // Frees the data, because a tour may be larger than the memory of a phone. If the file is needed again, the
      // script is loaded again.
      delete assets[assetId];
      script.remove();
      resolve(data);
    };
    script.src = `./${buildVrAssetDataEntryPath(assetId)}`;
    document.head.append(script);
  });
}

export function servedAssets(tour: VrProject, baseAddress: string): VrAssets {
  const base = new URL(baseAddress, document.baseURI);
  const paths = new Map(buildVrExportManifest(tour).assets.map(({ assetId, path }) => [assetId, path]));
  return {
    async resolveAssetUrl({ assetId }) {
      const path = paths.get(assetId ?? '');
      if (!path) throw codedError('vr_asset_not_loaded');
      return new URL(path, base).href;
    },
    releaseAssetUrl: () => undefined,
  };
}

/**
 * Reloads the page if the server has deleted the files of this version, a day after it was replaced. On a tablet in a
 * showroom, the page stays open longer.
 */
export async function reloadIfReplaced(tour: VrProject, assets: VrAssets): Promise<void> {
  const [file] = buildVrExportManifest(tour).assets;
  const url = await assets.resolveAssetUrl({ assetId: file?.assetId ?? '' });
  const answer = await fetch(url, { method: 'HEAD', cache: 'no-store' }).catch(() => null); // There is no connection.
  if (answer?.status === 404) location.reload();
}
