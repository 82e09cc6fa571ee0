/** Public files of the 3D furniture: a manifest, and one model for each item of the catalog. */
import { createHash } from 'node:crypto';
import type { Cloud, MissingObject } from '../../contract.ts';
import { PIECES } from '../ai/drawing/furniture3d/pieces.ts';
import { catalogItems } from './catalog.ts';
import type { createCatalogMedia } from './media.ts';

export const FURNITURE_PREFIX = 'models/furniture-3d/';
const MANIFEST = `${FURNITURE_PREFIX}manifest.json`;
const LEAST_MM = 5;

type Media = Pick<ReturnType<typeof createCatalogMedia>, 'modelOf' | 'describeFurniture'>;

export function createFurnitureHost({ modelOf, describeFurniture }: Media) {
  const looks = () =>
    catalogItems().flatMap(({ id, drawing }) => (drawing.kind === 'furniture' ? [{ id, drawing }] : []));

  async function writeManifest(): Promise<MissingObject> {
    const furniture = looks();
    const models = await describeFurniture(furniture.map(({ drawing }) => drawing));
    const items = models.map(({ sha256, bytes, size }, index) => {
      const { id = '', drawing } = furniture[index] ?? {};
      const piece = drawing ? PIECES[drawing.piece] : {};
      const sizeMm = size.map((side) => Math.max(LEAST_MM, Math.round(side * 1000)));
      return [id, { file: `${id}.glb`, sha256, bytes, size, sizeMm, ...('lamp' in piece && { lamp: piece.lamp }) }];
    });
    // Each version of the models gets its own folder.
    const digest = createHash('sha256')
      .update(models.map(({ sha256 }) => sha256).join())
      .digest('hex');
    const manifest = { version: `v${digest.slice(0, 12)}`, items: Object.fromEntries(items) };
    return { bytes: Buffer.from(JSON.stringify(manifest)), contentType: 'application/json' };
  }

  return {
    /** Deletes the manifest at every start of the cloud, because an update may have changed the models. */
    forgetManifest: ({ objects, buckets }: Cloud) => objects.remove(buckets.public, MANIFEST),

    async make(key: string): Promise<MissingObject | null> {
      if (key === MANIFEST) return writeManifest();
      const found = looks().find(({ id }) => key.endsWith(`/${id}.glb`));
      const bytes = found && (await modelOf(found.drawing));
      return bytes ? { bytes, contentType: 'model/gltf-binary' } : null;
    },
  };
}
