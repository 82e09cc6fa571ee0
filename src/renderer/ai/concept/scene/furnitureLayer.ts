/** Updates the 3D objects in the scene when the furniture of the room changes. */
import {
  CylinderGeometry,
  type Group,
  Mesh,
  MeshLambertMaterial,
  type Object3D,
  Sprite,
  type SpriteMaterial,
} from 'three';
import { messageOf } from '../../../../shared/errors/codedError.ts';
import { invokeMain } from '../../../bridge/index.ts';
import { type Footprint, type Mockup, mockupFootprints } from '../furniture/mockups.ts';
import type { RoomDimensions } from '../room/roomShape.ts';
import { blockOf, type LoadedModel, readFurniture, tagMaterial } from './furnitureObjects.ts';

interface Shown {
  object: Object3D;
  /** Identifies everything except the position, which changes often during a drag. */
  shape: string;
}

interface ShownFurniture {
  mockups: readonly Mockup[];
  room: RoomDimensions;
  /** The labels, by volume id. */
  tags: ReadonlyMap<string, string>;
}

const RETRY_MS = 30_000;
const TAG_GAP = 0.12;
const CORD = new MeshLambertMaterial({ color: '#2d2b29' });

export function createFurnitureLayer(group: Group, onChange: () => void) {
  const shown = new Map<string, Shown>();
  const models = new Map<string, LoadedModel | 'missing'>();
  const loading = new Map<string, Promise<void>>();
  const tagMaterials = new Map<string, SpriteMaterial>();
  let newest: ShownFurniture = { mockups: [], room: { widthM: 1, depthM: 1, heightM: 1 }, tags: new Map() };

  async function load(itemId: string): Promise<void> {
    try {
      const answer = await invokeMain('furniture-3d:read-model', { itemId });
      if (!answer.ok) throw new Error(answer.error);
      models.set(itemId, await readFurniture(answer.bytes));
    } catch (error) {
      console.warn('[concept] a piece of furniture is shown as a block:', messageOf(error));
      models.set(itemId, 'missing');
      // The connection may be back by then. The next change of the room loads the model again.
      setTimeout(() => models.delete(itemId), RETRY_MS);
    }
    loading.delete(itemId);
    update(newest);
    onChange();
  }

  function build(mockup: Mockup, boxes: readonly Footprint[]): Object3D[] {
    const model = mockup.itemId ? models.get(mockup.itemId) : undefined;
    if (mockup.itemId && !model && !loading.has(mockup.itemId)) loading.set(mockup.itemId, load(mockup.itemId));
    if (model && model !== 'missing') {
      // The 3D model of a set contains all of its pieces.
      return [placeModelInstance(model, mockup, boxes[0]?.y ?? 0)];
    }
    return boxes.map(({ x, z, yaw, y, widthM, depthM, heightM, plan }) => {
      const block = blockOf([widthM, depthM, heightM], plan === 'round');
      block.position.set(x, y, z);
      block.rotation.y = (yaw * Math.PI) / 180;
      return block;
    });
  }

  /** The label above the piece. It is also visible through objects in front of it. */
  function tagOf(text: string | undefined, box: Footprint | undefined): Object3D[] {
    if (!text || !box) return [];
    const material = tagMaterials.get(text) ?? tagMaterial(text);
    tagMaterials.set(text, material);
    const tag = new Sprite(material);
    tag.renderOrder = 1;
    tag.position.y = box.y + (box.plan === 'round' ? -TAG_GAP : box.heightM + TAG_GAP);
    return [tag];
  }

  function update(next: ShownFurniture): void {
    newest = next;
    const { mockups, room, tags } = next;
    const ids = new Set(mockups.map(({ id }) => id));
    for (const [id, { object }] of shown) {
      if (ids.has(id)) continue;
      object.removeFromParent();
      shown.delete(id);
    }
    for (const mockup of mockups) {
      const { id, x, z, yaw, ...rest } = mockup;
      const tag = tags.get(id);
      const shape = JSON.stringify([rest, tag, room.heightM, mockup.itemId !== null && models.has(mockup.itemId)]);
      let known = shown.get(id);
      if (known?.shape !== shape) {
        known?.object.removeFromParent();
        const boxes = mockupFootprints(mockup, room);
        const object = group.clone(false).clear();
        object.userData = { mockup: id };
        object.add(...build(mockup, boxes), ...cordOf(boxes[0], room), ...tagOf(tag, boxes[0]));
        group.add(object);
        known = { object, shape };
        shown.set(id, known);
      }
      known.object.position.set(x, 0, z);
      known.object.rotation.y = (yaw * Math.PI) / 180;
    }
  }

  return {
    update,
    /** Resolves when all models are loaded or known to be missing. */
    async settled(): Promise<void> {
      while (loading.size > 0) await Promise.all(loading.values());
    },
  };
}

/** Scales the model to the size of the volume. All instances share one geometry and one texture. */
function placeModelInstance({ object, size }: LoadedModel, mockup: Mockup, y: number): Object3D {
  const instance = object.clone(true);
  const [width, depth, height] = [mockup.widthMm, mockup.depthMm, mockup.heightMm].map(
    (side, index) => side / 1000 / (size[index] ?? 1),
  ) as [number, number, number];
  instance.scale.set(mockup.mirror ? -width : width, height, depth);
  instance.position.y = y;
  return instance;
}

/** The cord from a hanging lamp to the ceiling. */
function cordOf(box: Footprint | undefined, { heightM }: RoomDimensions): Object3D[] {
  const top = box ? box.y + box.heightM : heightM;
  if (box?.plan !== 'round' || heightM - top < 0.01) return [];
  const cord = new Mesh(new CylinderGeometry(0.004, 0.004, heightM - top, 6), CORD);
  cord.position.y = (heightM + top) / 2;
  return [cord];
}
