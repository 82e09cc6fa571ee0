/** Parses a model file. The format is detected from its content, not from its name. */
import { LoadingManager, type Material, Mesh, type Object3D, Texture } from 'three';

/**
 * Models can come from other users. They may only use embedded files, and must not make this window request any
 * address.
 */
const ownPartsOnly = () => new LoadingManager().setURLModifier((url) => (/^(blob|data):/i.test(url) ? url : 'data:,'));

export async function readModelObject(bytes: Uint8Array<ArrayBuffer>): Promise<Object3D> {
  const start = new TextDecoder('latin1').decode(bytes.subarray(0, 20));
  if (start.startsWith('Kaydara FBX') || start.startsWith('; FBX')) return readFbx(bytes);
  if (start.startsWith('glTF') || start.trimStart().startsWith('{')) {
    const { GLTFLoader } = await import('three/addons/loaders/GLTFLoader.js');
    return (await new GLTFLoader(ownPartsOnly()).parseAsync(bytes.buffer, '')).scene;
  }
  const { OBJLoader } = await import('three/addons/loaders/OBJLoader.js');
  return new OBJLoader().parse(new TextDecoder().decode(bytes));
}

async function readFbx(bytes: Uint8Array<ArrayBuffer>): Promise<Object3D> {
  const [{ FBXLoader }, { TGALoader }] = await Promise.all([
    import('three/addons/loaders/FBXLoader.js'),
    import('three/addons/loaders/TGALoader.js'),
  ]);
  const manager = ownPartsOnly();
  manager.addHandler(/\.tga$/i, new TGALoader(manager));
  const loaded = Promise.withResolvers<void>();
  let hasTextures = false;
  manager.onStart = () => {
    hasTextures = true;
  };
  manager.onLoad = loaded.resolve;
  const model = new FBXLoader(manager).parse(bytes.buffer, '');
  // The loader doesn't wait for embedded textures, and a model is only drawn again when the user turns it.
  if (hasTextures) await loaded.promise;
  model.traverse((part) => {
    if (part instanceof Mesh) for (const material of [part.material].flat()) removeMissingTextures(material);
  });
  return model;
}

/** Most FBX files only name the textures, which stay on the computer of their author. Those parts would be black. */
function removeMissingTextures(material: Material): void {
  const missing = Object.entries(material).filter(([, value]) => value instanceof Texture && !hasImage(value));
  material.setValues(Object.fromEntries(missing.map(([name]) => [name, null])));
}

function hasImage({ image }: Texture): boolean {
  return Boolean(image) && (image as { data?: unknown }).data !== null;
}
