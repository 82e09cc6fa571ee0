/** Renders a model with studio lighting on the given canvas, but only after a change. */
import {
  Box3,
  Color,
  LineBasicMaterial,
  LineSegments,
  type Material,
  Mesh,
  type Object3D,
  PerspectiveCamera,
  PMREMGenerator,
  Scene,
  Sphere,
  Texture,
  Vector3,
  WebGLRenderer,
  WireframeGeometry,
} from 'three';
import { OrbitControls } from 'three/addons/controls/OrbitControls.js';
import { RoomEnvironment } from 'three/addons/environments/RoomEnvironment.js';
import type { Size } from '../../../shared/board/model.ts';
import { codedError } from '../../../shared/errors/codedError.ts';

export type ModelScene = ReturnType<typeof createModelScene>;

const VIEW_ANGLE = 35;
/** A typical angle for product photos of furniture. */
const FIRST_SIDE = new Vector3(0.45, 0.28, 1).normalize();
/** The margin around the model. */
const AIR = 1.12;
/** Chosen so that white stays white and the colors match the source picture. */
const BRIGHTNESS = 0.75;

export function createModelScene(surface: HTMLCanvasElement, model: Object3D) {
  const renderer = new WebGLRenderer({ canvas: surface, antialias: true, alpha: true });
  const scene = new Scene();
  const light = new PMREMGenerator(renderer);
  scene.environment = light.fromScene(new RoomEnvironment(), 0.04).texture;
  scene.add(model);
  scene.environmentIntensity = BRIGHTNESS;
  const box = new Box3().setFromObject(model);
  const { center, radius } = box.getBoundingSphere(new Sphere());
  const camera = new PerspectiveCamera(VIEW_ANGLE, 1, radius / 100, radius * 100);
  const controls = new OrbitControls(camera, surface);
  controls.target.copy(center);
  controls.minDistance = radius / 4;
  controls.maxDistance = radius * 12;
  let size: Size = { width: 1, height: 1 };
  let wires: LineSegments[] = [];
  let frame = 0;

  const draw = () => {
    frame = 0;
    renderer.render(scene, camera);
  };
  const drawSoon = () => {
    frame ||= requestAnimationFrame(draw);
  };
  controls.addEventListener('change', drawSoon);

  function setSize({ width, height }: Size): void {
    camera.aspect = width / height;
    camera.updateProjectionMatrix();
    renderer.setSize(width, height, false);
  }

  /** Moves the camera as close as possible while the whole model is visible. */
  function lookFromFirstSide(): void {
    camera.position.copy(center).add(FIRST_SIDE);
    controls.update();
    const [right, up, back] = [new Vector3(), new Vector3(), new Vector3()];
    camera.updateMatrixWorld();
    camera.matrixWorld.extractBasis(right, up, back);
    const high = Math.tan((VIEW_ANGLE * Math.PI) / 360);
    const away = cornersOf(box).map((corner) => {
      const from = corner.sub(center);
      const spread = Math.max(Math.abs(from.dot(right)) / (high * camera.aspect), Math.abs(from.dot(up)) / high);
      return spread * AIR + from.dot(back);
    });
    camera.position.copy(center).addScaledVector(FIRST_SIDE, Math.max(...away));
    controls.update();
    drawSoon();
  }

  function showWires(isShown: boolean): void {
    for (const wire of wires) {
      wire.removeFromParent();
      wire.geometry.dispose();
    }
    wires = [];
    if (isShown) {
      const material = new LineBasicMaterial({ color: '#3e7bfa', transparent: true, opacity: 0.5 });
      for (const mesh of meshesOf(model)) {
        const wire = new LineSegments(new WireframeGeometry(mesh.geometry), material);
        mesh.add(wire);
        wires.push(wire);
      }
    }
    drawSoon();
  }

  return {
    resize(next: Size, pixelRatio: number): void {
      size = next;
      renderer.setPixelRatio(pixelRatio);
      setSize(next);
      drawSoon();
    },
    lookFromFirstSide,
    showWires,
    /** Null makes the background transparent. */
    setBackground(color: string | null): void {
      scene.background = color ? new Color(color) : null;
      drawSoon();
    },
    /** Rotates the model with the keyboard, in steps of 22.5 degrees. */
    turn(steps: number): void {
      camera.position
        .sub(center)
        .applyAxisAngle(camera.up, (steps * Math.PI) / 8)
        .add(center);
      controls.update();
    },
    /** Captures the current view, with this many pixels on its longer side. */
    async still(longSide: number): Promise<Blob> {
      const ratio = renderer.getPixelRatio();
      const scale = longSide / Math.max(size.width, size.height);
      renderer.setPixelRatio(1);
      setSize({ width: Math.round(size.width * scale), height: Math.round(size.height * scale) });
      draw();
      const { promise, resolve } = Promise.withResolvers<Blob | null>();
      // The canvas must be captured at once, because the browser may clear it after this frame.
      surface.toBlob(resolve, 'image/png');
      renderer.setPixelRatio(ratio);
      setSize(size);
      draw();
      const blob = await promise;
      if (!blob) throw codedError('model_still_failed');
      return blob;
    },
    dispose(): void {
      cancelAnimationFrame(frame);
      showWires(false);
      cancelAnimationFrame(frame);
      controls.dispose();
      for (const { geometry, material } of meshesOf(model)) {
        geometry.dispose();
        for (const each of [material].flat()) release(each);
      }
      scene.environment?.dispose();
      light.dispose();
      renderer.dispose();
      // Browsers limit the number of WebGL contexts and free them late, so the context is released explicitly.
      renderer.forceContextLoss();
    },
  };
}

function cornersOf({ min, max }: Box3): Vector3[] {
  const ends = [min, max];
  return ends.flatMap(({ x }) => ends.flatMap(({ y }) => ends.map(({ z }) => new Vector3(x, y, z))));
}

function meshesOf(model: Object3D): Mesh[] {
  const meshes: Mesh[] = [];
  model.traverse((part) => {
    if (part instanceof Mesh) meshes.push(part);
  });
  return meshes;
}

function release(material: Material): void {
  for (const value of Object.values(material)) if (value instanceof Texture) value.dispose();
  material.dispose();
}
