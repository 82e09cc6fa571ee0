/** Reads the GLB models that the cloud generated, to convert them to other formats. */
import type { Mesh } from './model.ts';

export interface TexturedMesh extends Mesh {
  /** JPEG file. */
  texture: Uint8Array;
}

interface Description {
  accessors: { bufferView: number; count: number }[];
  bufferViews: { byteOffset: number; byteLength: number }[];
}

/**
 * The 12-byte file header plus the 8-byte header of the JSON chunk.
 */
const HEADER = 20;

export function readGlb(bytes: Uint8Array): TexturedMesh {
  // Shares memory with `bytes`, so the returned `texture` is a view that changes if the input
  // does.
  const file = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  if (file.toString('latin1', 0, 4) !== 'glTF') throw new Error('This is no binary glTF file.');
  const length = file.readUInt32LE(12);
  const { bufferViews } = JSON.parse(file.toString('utf8', HEADER, HEADER + length)) as Description;
  // Skips the JSON and the 8-byte header of the binary chunk: 1000 bytes of JSON put the body at
  // 1028.
  const body = HEADER + length + 8;
  // Views are matched by order alone, so the writer must keep this sequence, with the texture
  // fifth.
  const [positions, normals, places, triangles, texture] = bufferViews.map(({ byteOffset, byteLength }) =>
    file.subarray(body + byteOffset, body + byteOffset + byteLength),
  );
  if (!positions || !normals || !places || !triangles || !texture) throw new Error('The model has no texture.');
  return {
    positions: numbersOf(positions, 'readFloatLE'),
    normals: numbersOf(normals, 'readFloatLE'),
    places: numbersOf(places, 'readFloatLE'),
    triangles: numbersOf(triangles, 'readUInt32LE'),
    texture,
  };
}

/**
 * Reading value by value works at any byte offset, while a `Float32Array` view would need a
 * multiple of 4.
 */
function numbersOf(bytes: Buffer, read: 'readFloatLE' | 'readUInt32LE'): number[] {
  return Array.from({ length: Math.floor(bytes.length / 4) }, (_, index) => bytes[read](index * 4));
}
