/**
 * Applies a brief to the scene, with its materials, furniture and light. Used by the preview and for the captured
 * picture.
 */
import type { Size } from '../../../../shared/board/model.ts';
import { messageOf } from '../../../../shared/errors/codedError.ts';
import { createWorkerClient } from '../../../platform/workers/workerClient.ts';
import { assetsOfBoard } from '../../kit/source/sourceAssets.ts';
import { type ConceptBrief, type SurfaceEntry, spaceOf } from '../brief/conceptBrief.ts';
import { mockupTags } from '../furniture/tags.ts';
import { SURFACE_IDS } from '../room/roomShape.ts';
import { FINE_CELL, ROUGH_CELL } from './bakeLight.ts';
import { createFurnitureLayer } from './furnitureLayer.ts';
import type { LightTasks } from './lightWorker.ts';
import { lightRequestOf } from './roomLightRequest.ts';
import { ROOM_LIGHTS } from './roomLights.ts';
import { createRoomScene } from './roomScene.ts';
import type { StructureKind } from './structurePictures.ts';

export type RoomPresenter = ReturnType<typeof createRoomPresenter>;

const PICTURE_SIDE = 1024;
const worker = createWorkerClient<LightTasks>(
  () => new Worker(new URL('./lightWorker.ts', import.meta.url), { type: 'module' }),
);

export function createRoomPresenter(canvas: HTMLCanvasElement) {
  const scene = createRoomScene(canvas);
  const furniture = createFurnitureLayer(scene.furniture, scene.drawSoon);
  const shown = new Map<string, string>();
  const looks = new Set<Promise<void>>();
  let light: { wanted: ConceptBrief | null; running: Promise<void> | null } = { wanted: null, running: null };
  let isDisposed = false;
  let newest: ConceptBrief | null = null;

  /** Returns true if this part has changed since it was last shown. */
  function isNew(part: string, value: unknown): boolean {
    const text = JSON.stringify(value);
    const isChanged = shown.get(part) !== text;
    shown.set(part, text);
    return isChanged;
  }

  async function cover(entry: SurfaceEntry): Promise<void> {
    const { surfaceId, color, materialSelection: material, rotation, scale } = entry;
    const read = async () =>
      material && (await assetsOfBoard(material.boardId).loadAsset(material.assetId, PICTURE_SIDE));
    const picture = await read().catch((error) => {
      console.warn('[concept] a material could not be read:', messageOf(error));
      return null;
    });
    // The user may have selected another material in the meantime.
    if (shown.get(surfaceId) !== JSON.stringify(entry)) return;
    const size = { width: (material?.widthM ?? 1) * scale, height: (material?.heightM ?? 1) * scale };
    await scene.setLook(surfaceId, { color, picture, size, rotation });
  }

  /** While the user drags furniture, the shadows are recalculated as fast as possible. */
  async function followLight(): Promise<void> {
    while (light.wanted && !isDisposed) {
      const brief = light.wanted;
      light.wanted = null;
      try {
        const request = lightRequestOf(brief);
        for (const cell of [ROUGH_CELL, FINE_CELL]) {
          // The precise light takes ten times as long, so it is only calculated once nothing changes any more.
          if (light.wanted || isDisposed) break;
          const maps = await worker.run('bake', { ...request, cell });
          if (!isDisposed) scene.setLight(maps);
        }
      } catch (error) {
        console.warn('[concept] the light of the room could not be computed:', messageOf(error));
      }
    }
    light = { wanted: null, running: null };
  }

  async function settled(): Promise<void> {
    await Promise.all([...looks, furniture.settled()]);
    await light.running;
  }

  return {
    scene,
    show(brief: ConceptBrief): void {
      const { dimensions, openings, lightingPreset, furnitureMockups, surfaces, cameraControls } = brief;
      const tags = mockupTags(brief);
      const space = spaceOf(brief);
      if (isNew('room', [space, openings, lightingPreset])) {
        scene.setRoom({ space, openings, light: ROOM_LIGHTS[lightingPreset] });
      }
      for (const id of SURFACE_IDS) {
        if (!isNew(id, surfaces[id])) continue;
        const look = cover(surfaces[id]).catch((error) => console.warn('[concept] a surface stays plain:', error));
        looks.add(look);
        void look.finally(() => looks.delete(look));
      }
      if (isNew('furniture', [furnitureMockups, dimensions, [...tags]])) {
        furniture.update({ mockups: furnitureMockups, room: dimensions, tags });
        scene.drawSoon();
      }
      if (isNew('light', [space, openings, lightingPreset, furnitureMockups])) {
        light.wanted = brief;
        light.running ??= followLight();
      }
      scene.setCamera(cameraControls);
      newest = brief;
      canvas.ariaBusy = 'true';
      void settled().then(() => {
        if (newest === brief) canvas.ariaBusy = 'false';
      });
    },
    /** Resolves when all materials, models and lights are complete. */
    settled,
    dispose(): void {
      isDisposed = true;
      scene.dispose();
    },
  };
}

type RenderedView = { capture: Blob } & Record<StructureKind, Blob>;

/**
 * Renders the view of the camera, and its depth and edges in `structureSize`. This needs no visible preview, so it also
 * works while the page shows a result.
 */
export async function renderOffscreenView(brief: ConceptBrief, size: Size, structureSize: Size): Promise<RenderedView> {
  const presenter = createRoomPresenter(document.createElement('canvas'));
  try {
    presenter.scene.setView('camera');
    presenter.show(brief);
    await presenter.settled();
    const { scene } = presenter;
    return {
      capture: await scene.capture(size),
      depth: await scene.capture(structureSize, 'depth'),
      edges: await scene.capture(structureSize, 'edges'),
    };
  } finally {
    presenter.dispose();
  }
}
