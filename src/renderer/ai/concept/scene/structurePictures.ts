/** Renders the geometry of the view without its colors, so that the image model keeps all edges in place. */
import {
  Color,
  DoubleSide,
  EdgesGeometry,
  Group,
  LineBasicMaterial,
  LineSegments,
  type Material,
  Mesh,
  MeshBasicMaterial,
  type Object3D,
  type Scene,
  ShaderMaterial,
} from 'three';

export type StructureKind = 'depth' | 'edges';

/** The minimum angle between two faces that counts as an edge, in degrees. */
const EDGE_ANGLE = 28;

/**
 * Calls `render` with materials that show either the depth, where near objects are white, or the edges. `furthest` is
 * in meters.
 */
export function renderStructure(
  kind: StructureKind,
  { scene, furthest, render }: { scene: Scene; furthest: number; render: () => void },
): void {
  const { background } = scene;
  const [hidden, looks, edges] = [new Set<Object3D>(), new Map<Mesh, Mesh['material']>(), new Group()];
  const material = kind === 'depth' ? depthMaterial(furthest) : faceMaterial();
  const pen = new LineBasicMaterial({ color: '#000' });
  scene.updateMatrixWorld();
  scene.traverseVisible((part) => {
    if (part instanceof Mesh) looks.set(part, part.material);
    // Hides labels and the outlines of plain volumes.
    else if (part.type === 'Sprite' || part instanceof LineSegments) hidden.add(part);
  });
  try {
    for (const part of hidden) part.visible = false;
    for (const [mesh, look] of looks) {
      const cover = (former: Material) => (former.visible ? material : former);
      mesh.material = Array.isArray(look) ? look.map(cover) : cover(look);
      if (kind === 'depth') continue;
      const lines = new LineSegments(new EdgesGeometry(mesh.geometry, EDGE_ANGLE), pen);
      lines.applyMatrix4(mesh.matrixWorld);
      edges.add(lines);
    }
    scene.add(edges);
    scene.background = new Color(kind === 'depth' ? '#000' : '#fff');
    render();
  } finally {
    scene.background = background;
    edges.removeFromParent();
    for (const lines of edges.children) if (lines instanceof LineSegments) lines.geometry.dispose();
    for (const [mesh, look] of looks) mesh.material = look;
    for (const part of hidden) part.visible = true;
    material.dispose();
    pen.dispose();
  }
}

/** The faces are drawn slightly behind their edges. Otherwise, they would hide half of each line. */
function faceMaterial(): Material {
  return new MeshBasicMaterial({
    color: '#fff',
    side: DoubleSide,
    toneMapped: false,
    polygonOffset: true,
    polygonOffsetFactor: 1,
    polygonOffsetUnits: 1,
  });
}

function depthMaterial(furthest: number): Material {
  return new ShaderMaterial({
    side: DoubleSide,
    uniforms: { furthest: { value: furthest } },
    vertexShader: `
      varying float away;
      void main() {
        vec4 seen = modelViewMatrix * vec4(position, 1.0);
        away = -seen.z;
        gl_Position = projectionMatrix * seen;
      }`,
    fragmentShader: `
      uniform float furthest;
      varying float away;
      void main() {
        gl_FragColor = vec4(vec3(1.0 - clamp(away / furthest, 0.0, 1.0)), 1.0);
      }`,
  });
}
