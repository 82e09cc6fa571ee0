/** The public host of the 3D models that rooms are furnished with: a manifest, and one file for each item of the catalog. */
import { createHash } from 'node:crypto';
import type { Cloud, MissingObject } from '../../contract.ts';
import { PIECES } from '../ai/drawing/furniture3d/pieces.ts';
import { catalogItems, type Drawing } from './catalog.ts';

export const FURNITURE_PREFIX = 'models/furniture-3d/';
const MANIFEST = `${FURNITURE_PREFIX}manifest.json`;
const GLB = 'model/gltf-binary';

export function createFurnitureHost(modelOf: (drawing: Drawing) => Promise<Uint8Array | null>) {
  return {
    /** The models may have changed with the program, so each start of the cloud writes a new manifest. */
    forgetManifest: ({ objects, buckets }: Cloud) => objects.remove(buckets.public, MANIFEST),

    /** Writes all models together with the manifest, so that their digests are always true. */
    async make({ objects, buckets }: Cloud, key: string): Promise<MissingObject | null> {
      if (key !== MANIFEST) return null;
      const models = new Map<string, { bytes: Uint8Array; drawing: Extract<Drawing, { kind: 'furniture' }> }>();
      for (const { id, drawing } of catalogItems()) {
        const bytes = drawing.kind === 'furniture' ? await modelOf(drawing) : null;
        if (bytes && drawing.kind === 'furniture') models.set(id, { bytes, drawing });
      }
      const digests = new Map([...models].map(([id, { bytes }]) => [id, digestOf(bytes)]));
      const version = `v${digestOf(Buffer.from([...digests.values()].join())).slice(0, 12)}`;
      for (const [id, { bytes }] of models) {
        await objects.write(buckets.public, `${FURNITURE_PREFIX}${version}/${id}.glb`, bytes, GLB);
      }
      const items = Object.fromEntries(
        [...models].map(([id, { bytes, drawing }]) => {
          const size = sizeOf(bytes);
          const piece = PIECES[drawing.piece];
          return [
            id,
            {
              file: `${id}.glb`,
              sha256: digests.get(id),
              bytes: bytes.length,
              size,
              sizeMm: size.map((side) => Math.max(5, Math.round(side * 1000))),
              ...('lamp' in piece && { lamp: piece.lamp }),
            },
          ];
        }),
      );
      return { bytes: Buffer.from(JSON.stringify({ version, items })), contentType: 'application/json' };
    },
  };
}

function digestOf(bytes: Uint8Array): string {
  return createHash('sha256').update(bytes).digest('hex');
}

/** Width, depth and height, as the model itself says. */
function sizeOf(glb: Uint8Array): [number, number, number] {
  const file = Buffer.from(glb.buffer, glb.byteOffset, glb.byteLength);
  const { accessors } = JSON.parse(file.toString('utf8', 20, 20 + file.readUInt32LE(12)));
  const [x, y, z] = accessors[0].max.map((most: number, axis: number) => most - accessors[0].min[axis]);
  return [x, z, y];
}
