/** The 3D objects for furniture: the model of the library item, or a plain block if there is none. */
import {
  Box3,
  CanvasTexture,
  EdgesGeometry,
  Group,
  LineBasicMaterial,
  LineSegments,
  Mesh,
  MeshLambertMaterial,
  type Object3D,
  SpriteMaterial,
  SRGBColorSpace,
  Vector3,
} from 'three';
import { RoundedBoxGeometry } from 'three/addons/geometries/RoundedBoxGeometry.js';
import { readModelObject } from '../../models/readModelObject.ts';

export interface LoadedModel {
  object: Object3D;
  /** Width, depth and height. */
  size: readonly [number, number, number];
}

export async function readFurniture(bytes: Uint8Array<ArrayBuffer>): Promise<LoadedModel> {
  return normalizeLoadedModel(await readModelObject(bytes));
}

/**
 * Centers the model and puts it on the floor. Its materials are replaced by ones without reflections, which are slow to
 * render.
 */
export function normalizeLoadedModel(model: Object3D): LoadedModel {
  const box = new Box3().setFromObject(model);
  const extent = box.getSize(new Vector3());
  if (!(extent.x > 0 && extent.y > 0 && extent.z > 0)) throw new Error('empty model');
  const center = box.getCenter(new Vector3());
  model.position.sub(new Vector3(center.x, box.min.y, center.z));
  model.traverse((part) => {
    if (!(part instanceof Mesh)) return;
    // A mesh of an FBX or OBJ file can have several materials.
    part.material = Array.isArray(part.material)
      ? part.material.map(withoutReflections)
      : withoutReflections(part.material);
  });
  const object = new Group();
  object.add(model);
  return { object, size: [extent.x, extent.z, extent.y] };
}

function withoutReflections(material: MeshLambertMaterial): MeshLambertMaterial {
  const { map, color } = material;
  material.dispose();
  return new MeshLambertMaterial({ map: map ?? null, color });
}

const clay = new MeshLambertMaterial({ color: '#d9d2c6' });
const edge = new LineBasicMaterial({ color: '#8d8476' });

/** The block has a size of one meter, and is scaled afterwards. */
export function blockOf([width, depth, height]: readonly [number, number, number], isRound: boolean): Object3D {
  const least = Math.min(width, depth, height);
  const geometry = new RoundedBoxGeometry(width, height, depth, 3, Math.min(isRound ? 0.08 : 0.025, least * 0.3));
  const group = new Group();
  const mesh = new Mesh(geometry, clay);
  mesh.add(new LineSegments(new EdgesGeometry(geometry, 40), edge));
  mesh.position.y = height / 2;
  group.add(mesh);
  return group;
}

/** Creates a round label. */
export function tagMaterial(text: string): SpriteMaterial {
  const canvas = new OffscreenCanvas(96, 96);
  const pen = canvas.getContext('2d');
  if (pen) {
    pen.fillStyle = '#fff';
    pen.strokeStyle = '#2f2d2a';
    pen.lineWidth = 5;
    pen.arc(48, 48, 42, 0, Math.PI * 2);
    pen.fill();
    pen.stroke();
    pen.fillStyle = '#2f2d2a';
    pen.font = '600 50px sans-serif';
    pen.textAlign = 'center';
    pen.textBaseline = 'middle';
    pen.fillText(text, 48, 51);
  }
  const map = new CanvasTexture(canvas);
  map.colorSpace = SRGBColorSpace;
  return new SpriteMaterial({ map, depthTest: false, sizeAttenuation: false, toneMapped: false });
}
