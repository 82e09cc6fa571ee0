/**
 * Renders the room on a canvas, but only after a change. `view` is either the camera of the picture, or a view from
 * outside. From outside, walls that would hide the room are transparent.
 */
import {
  Color,
  DirectionalLight,
  Group,
  HemisphereLight,
  type Material,
  Mesh,
  type MeshBasicMaterial,
  NeutralToneMapping,
  type Object3D,
  type PerspectiveCamera,
  Plane,
  Raycaster,
  RepeatWrapping,
  Scene,
  Sprite,
  SRGBColorSpace,
  Texture,
  TextureLoader,
  Vector2,
  Vector3,
  WebGLRenderer,
} from 'three';
import type { Size } from '../../../../shared/board/model.ts';
import type { CameraControls } from '../room/camera.ts';
import type { Opening } from '../room/openings.ts';
import { type Point3, type Space, SURFACE_IDS, type SurfaceId, surfaceFrames, WALL_IDS } from '../room/roomShape.ts';
import type { LightMap } from './bakeLight.ts';
import { createRoomCameras, type RoomView } from './roomCameras.ts';
import type { RoomLight } from './roomLights.ts';
import { addJoinery, horizonGround, lightTexture, skyTexture, surfaceMesh } from './roomMeshes.ts';
import { renderStructure, type StructureKind } from './structurePictures.ts';

/** The material of a surface. */
export interface SurfaceLook {
  color: string;
  /** The address of the repeating texture. */
  picture: string | null;
  /** The real size of the area that the texture shows, in meters. */
  size: Size;
  /** The rotation in degrees. */
  rotation: number;
}

export interface ShownRoom {
  space: Space;
  openings: readonly Opening[];
  light: RoomLight;
}

export type Hit = { kind: 'furniture' | 'opening'; id: string } | { kind: 'surface'; id: SurfaceId };

export type RoomScene = ReturnType<typeof createRoomScene>;

/** The resolution factor for antialiasing. It is only used once the view stops moving. */
const FINE_RATIO = 2;
const LEAST_RATIO = 0.4;
const REST_MS = 160;
const SLOW_FRAME_MS = 45;
const QUICK_FRAME_MS = 22;
const MOST_PIXELS_WIDE = 4096;
const TAG_SHARE = 0.03;

export function createRoomScene(surface: HTMLCanvasElement) {
  const renderer = new WebGLRenderer({ canvas: surface, alpha: true });
  renderer.toneMapping = NeutralToneMapping;
  const scene = new Scene();
  const [shell, furniture, horizon] = [new Group(), new Group(), new Group()];
  const [sky, sun] = [new HemisphereLight(), new DirectionalLight()];
  scene.add(shell, furniture, horizon, sky, sun, sun.target);
  const textures = new TextureLoader();
  const pictures = new Map<string, Promise<Texture>>();

  const [caster, pointer] = [new Raycaster(), new Vector2()];
  const listeners = new Set<() => void>();

  let size: Size = { width: 1, height: 1 };
  let room: ShownRoom | null = null;
  let sceneSky: Texture | null = null;
  let faces: Partial<Record<SurfaceId, Mesh<never, MeshBasicMaterial>>> = {};
  let frame = 0;
  let isDisposed = false;

  /**
   * The resolution factor while something moves. It adapts to the speed of the computer, which may have no graphics
   * card.
   */
  let quickRatio = 0.75;
  let lastDrawing = 0;
  let rest: ReturnType<typeof setTimeout> | undefined;

  /** Returns the distance from the camera to the far end of the room or building. */
  const depthOfView = ({ widthM, depthM, domain }: Space) =>
    cameras.inside.position.z + widthM / 2 + (domain === 'interior' ? 0 : depthM);

  function render(seenBy: PerspectiveCamera): void {
    // The labels always have the same size in the picture, whatever the camera's angle of view is.
    const side = TAG_SHARE * 2 * Math.tan((seenBy.fov * Math.PI) / 360);
    furniture.traverse((part) => {
      if (part instanceof Sprite) part.scale.set(side, side, 1);
    });
    renderer.render(scene, seenBy);
  }
  function draw(ratio: number): void {
    if (renderer.getPixelRatio() !== ratio) renderer.setPixelRatio(ratio);
    render(cameras.current());
    for (const listener of [...listeners]) listener();
  }
  function drawFine(): void {
    clearTimeout(rest);
    draw(Math.min(FINE_RATIO * devicePixelRatio, MOST_PIXELS_WIDE / Math.max(size.width, size.height)));
  }
  function drawQuickly(time: number): void {
    frame = 0;
    const passed = time - lastDrawing;
    lastDrawing = time;
    // After a longer pause, the time says nothing about the speed, because nothing had to be drawn.
    if (passed < REST_MS * 2) {
      if (passed > SLOW_FRAME_MS) quickRatio = Math.max(LEAST_RATIO, quickRatio * 0.85);
      else if (passed < QUICK_FRAME_MS) quickRatio = Math.min(devicePixelRatio, quickRatio * 1.05);
    }
    draw(quickRatio);
    clearTimeout(rest);
    rest = setTimeout(drawFine, REST_MS);
  }
  const drawSoon = () => {
    if (!isDisposed) frame ||= requestAnimationFrame(drawQuickly);
  };
  const cameras = createRoomCameras(surface, drawSoon);

  /** From outside, the building stands on a limited piece of ground, like an architectural model. */
  function showHorizon(): void {
    const isSeen = cameras.view() === 'camera';
    horizon.visible = isSeen;
    scene.background = isSeen ? sceneSky : null;
  }

  function pointAt({ clientX, clientY }: { clientX: number; clientY: number }): void {
    const { left, top, width, height } = surface.getBoundingClientRect();
    pointer.set(((clientX - left) / width) * 2 - 1, 1 - ((clientY - top) / height) * 2);
    caster.setFromCamera(pointer, cameras.current());
  }

  function loadPicture(address: string): Promise<Texture> {
    const known = pictures.get(address) ?? textures.loadAsync(address);
    pictures.set(address, known);
    known.catch(() => pictures.delete(address));
    return known;
  }

  return {
    furniture,
    drawSoon,
    /** Adds a listener that is called after each rendering, for the overlay on the canvas. */
    onDraw(listener: () => void): () => void {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },

    setRoom(next: ShownRoom): void {
      const { space, openings, light } = next;
      room = next;
      const before = faces;
      faces = {};
      const frames = surfaceFrames(space);
      const meshes = SURFACE_IDS.map((id) => {
        const mesh = surfaceMesh(
          id,
          frames[id],
          openings.filter(({ wall }) => wall === id),
        ) as unknown as Mesh<never, MeshBasicMaterial>;
        // The new mesh keeps the old look and light until new ones are ready.
        const former = before[id]?.material;
        if (former) mesh.material = former;
        faces[id] = mesh;
        return mesh;
      });
      releaseAll(shell, { keep: new Set(meshes.map(({ material }) => material)) });
      shell.clear();
      shell.add(...meshes);
      for (const part of horizon.children) if (part instanceof Mesh) part.geometry.dispose();
      horizon.clear();
      sceneSky?.dispose();
      sceneSky = null;
      if (space.domain === 'architecture') {
        const beyond = horizonGround(frames.floor);
        // The ground to the horizon has the same material as the ground around the building.
        (beyond.material as Material).dispose();
        if (faces.floor) beyond.material = faces.floor.material;
        horizon.add(beyond);
        sceneSky = skyTexture(light);
      }
      showHorizon();
      for (const wall of WALL_IDS) {
        addJoinery(
          shell,
          frames[wall],
          openings.filter((opening) => opening.wall === wall),
          { light, domain: space.domain },
        );
      }
      const [opening] = openings.filter(({ kind }) => kind === 'window');
      const from = frames[opening?.wall ?? 'leftWall'].normal;
      const { sky: skyColor, lamp, brightness } = light;
      const [red = 1, green = 1, blue = 1] = skyColor.map((part, index) => part + (lamp[index] ?? 0));
      const mixed = new Color(red, green, blue);
      mixed.multiplyScalar(1 / Math.max(mixed.r, mixed.g, mixed.b));
      sky.color.copy(mixed);
      sky.groundColor.copy(mixed).multiplyScalar(0.6);
      sky.intensity = 3 * brightness;
      sun.color.copy(mixed);
      sun.intensity = 1.35 * brightness;
      sun.position.set(-from[0] * 2 + 0.4, 2.6, -from[2] * 2 + 0.9);
      cameras.setSpace(space);
      drawSoon();
    },

    async setLook(id: SurfaceId, { color, picture, size: shown, rotation }: SurfaceLook): Promise<void> {
      const source = picture ? await loadPicture(picture) : null;
      const material = faces[id]?.material;
      if (!material || isDisposed) return;
      material.map?.dispose();
      material.map = null;
      material.color.set(source ? '#ffffff' : color);
      if (source) {
        const map = source.clone();
        map.colorSpace = SRGBColorSpace;
        map.wrapS = RepeatWrapping;
        map.wrapT = RepeatWrapping;
        map.repeat.set(1 / shown.width, 1 / shown.height);
        map.rotation = (rotation * Math.PI) / 180;
        map.anisotropy = 1;
        map.needsUpdate = true;
        material.map = map;
      }
      material.needsUpdate = true;
      drawSoon();
    },

    setLight(maps: Record<SurfaceId, LightMap>): void {
      for (const id of SURFACE_IDS) {
        const material = faces[id]?.material;
        if (!material) continue;
        material.lightMap?.dispose();
        material.needsUpdate = material.lightMap === null;
        material.lightMap = lightTexture(maps[id]);
      }
      drawSoon();
    },

    setCamera(controls: CameraControls): void {
      cameras.setControls(controls);
      if (cameras.view() === 'camera') drawSoon();
    },

    setView(next: RoomView): void {
      cameras.setView(next);
      showHorizon();
      drawSoon();
    },

    resize(next: Size): void {
      if (next.width < 1 || next.height < 1) return;
      size = next;
      renderer.setSize(next.width, next.height, false);
      cameras.resize(next);
      // Changing the size clears the canvas, so it is drawn again at once.
      drawFine();
    },

    /** Returns the object under the pointer. */
    pick(event: { clientX: number; clientY: number }): Hit | null {
      pointAt(event);
      for (const { object } of caster.intersectObjects([furniture, shell], true)) {
        for (let part: Object3D | null = object; part; part = part.parent) {
          const { mockup, opening, surface: id } = part.userData;
          if (mockup) return { kind: 'furniture', id: mockup };
          if (opening) return { kind: 'opening', id: opening };
          if (id) return { kind: 'surface', id };
        }
      }
      return null;
    },

    /** Returns the point where the pointer hits the horizontal plane at this height, or null if it doesn't. */
    groundAt(event: { clientX: number; clientY: number }, height = 0): Point3 | null {
      pointAt(event);
      const hit = caster.ray.intersectPlane(new Plane(new Vector3(0, 1, 0), -height), new Vector3());
      return hit && [hit.x, hit.y, hit.z];
    },

    /** Returns the position in pixels of the canvas, or null if the point is behind the camera. */
    project(point: Point3): readonly [number, number] | null {
      const seen = new Vector3(...point).project(cameras.current());
      // The size of the canvas is unknown until the first rendering.
      return !(seen.z <= 1) ? null : [((seen.x + 1) / 2) * size.width, ((1 - seen.y) / 2) * size.height];
    },

    /**
     * Captures the view of the camera with the renderer of the preview. With `structure`, it only captures the depth or
     * the edges.
     */
    async capture(captured: Size, structure: StructureKind | null = null): Promise<Blob> {
      const fine = Math.min(FINE_RATIO, Math.max(1, MOST_PIXELS_WIDE / Math.max(captured.width, captured.height)));
      renderer.setPixelRatio(fine);
      renderer.setSize(captured.width, captured.height, false);
      cameras.withSize(captured, () => {
        const take = () => render(cameras.inside);
        if (structure && room) renderStructure(structure, { scene, furthest: depthOfView(room.space), render: take });
        else take();
      });
      const picture = new OffscreenCanvas(captured.width, captured.height);
      const pen = picture.getContext('2d');
      if (pen) pen.imageSmoothingQuality = 'high';
      // The canvas must be copied at once, because the browser may clear it after this frame.
      pen?.drawImage(surface, 0, 0, captured.width, captured.height);
      renderer.setSize(size.width, size.height, false);
      drawFine();
      return picture.convertToBlob({ type: 'image/png' });
    },

    dispose(): void {
      isDisposed = true;
      cancelAnimationFrame(frame);
      clearTimeout(rest);
      cameras.dispose();
      releaseAll(scene);
      for (const picture of pictures.values()) void picture.then((texture) => texture.dispose()).catch(() => {});
      sceneSky?.dispose();
      renderer.dispose();
      // Browsers limit the number of WebGL contexts and free them late, so the context is released explicitly.
      renderer.forceContextLoss();
    },
  };
}

function releaseAll(parent: Object3D, { keep = new Set<Material>() }: { keep?: ReadonlySet<Material> } = {}): void {
  parent.traverse((part) => {
    if (!(part instanceof Mesh)) return;
    part.geometry.dispose();
    for (const material of [part.material].flat() as Material[]) {
      if (keep.has(material)) continue;
      for (const value of Object.values(material)) if (value instanceof Texture) value.dispose();
      material.dispose();
    }
  });
}
