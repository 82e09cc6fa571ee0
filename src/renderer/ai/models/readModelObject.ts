/** Parses a model file. The format is detected from its content, not from its name. */
import { LoadingManager, type Object3D } from 'three';

/**
 * Models can come from other users. They may only use embedded files, and must not make this window request any
 * address.
 */
const ownPartsOnly = new LoadingManager().setURLModifier((url) => (/^(blob|data):/i.test(url) ? url : 'data:,'));

export async function readModelObject(bytes: Uint8Array<ArrayBuffer>): Promise<Object3D> {
  const start = new TextDecoder('latin1').decode(bytes.subarray(0, 20));
  if (start.startsWith('Kaydara FBX') || start.startsWith('; FBX')) {
    const { FBXLoader } = await import('three/addons/loaders/FBXLoader.js');
    return new FBXLoader(ownPartsOnly).parse(bytes.buffer, '');
  }
  if (start.startsWith('glTF') || start.trimStart().startsWith('{')) {
    const { GLTFLoader } = await import('three/addons/loaders/GLTFLoader.js');
    return (await new GLTFLoader(ownPartsOnly).parseAsync(bytes.buffer, '')).scene;
  }
  const { OBJLoader } = await import('three/addons/loaders/OBJLoader.js');
  return new OBJLoader().parse(new TextDecoder().decode(bytes));
}
