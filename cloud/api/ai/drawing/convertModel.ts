/*
 * Turns a GLB file into the requested format. GLB passes through unchanged, while FBX and OBJ are
 * both written from the mesh that `readGlb` returns.
 */
import { zipSync } from 'fflate';
import { writeFbx } from './fbx.ts';
import { readGlb, type TexturedMesh } from './glb.ts';

export type ConvertedFormat = 'glb' | 'fbx' | 'obj';

/** Converts a model that the cloud generated. An OBJ file comes in an archive with its material and texture. */
export function convertModel(glb: Uint8Array, format: ConvertedFormat): Uint8Array {
  if (format === 'glb') return glb;
  return format === 'fbx' ? writeFbx(readGlb(glb)) : writeObjArchive(readGlb(glb));
}

function writeObjArchive(mesh: TexturedMesh): Uint8Array {
  const text = new TextEncoder();
  const material = ['newmtl surface', 'Ka 1 1 1', 'Kd 1 1 1', 'Ks 0 0 0', 'illum 1', 'map_Kd texture.jpg', ''];
  // The names must match those in the texts, which refer to model.mtl and texture.jpg. The JPEG is
  // already compressed, so it is stored as it is.
  return zipSync({
    'model.obj': text.encode(objOf(mesh)),
    'model.mtl': text.encode(material.join('\n')),
    'texture.jpg': [mesh.texture, { level: 0 }],
  });
}

function objOf({ positions, normals, places, triangles }: TexturedMesh): string {
  const lines = ['mtllib model.mtl', 'o model'];
  const rows = (word: string, values: readonly number[], size: number) => {
    for (let at = 0; at < values.length; at += size) lines.push(`${word} ${values.slice(at, at + size).join(' ')}`);
  };
  rows('v', positions, 3);
  // Flips the vertical coordinate, which is at the odd indexes: 0.25 becomes 0.75.
  rows(
    'vt',
    places.map((value, index) => (index % 2 ? 1 - value : value)),
    2,
  );
  rows('vn', normals, 3);
  lines.push('usemtl surface');
  for (let at = 0; at < triangles.length; at += 3) {
    // OBJ counts from 1, so the corners 0, 1, 2 become "1/1/1 2/2/2 3/3/3".
    const corners = triangles.slice(at, at + 3).map((corner) => `${corner + 1}/${corner + 1}/${corner + 1}`);
    lines.push(`f ${corners.join(' ')}`);
  }
  return `${lines.join('\n')}\n`;
}
