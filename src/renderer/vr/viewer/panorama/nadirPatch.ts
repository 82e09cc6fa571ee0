import type { Viewer } from '@photo-sphere-viewer/core';
import { Mesh, MeshBasicMaterial, PlaneGeometry, SRGBColorSpace, TextureLoader } from 'three';

export interface NadirPatch {
  remove(): void;
}

/** The distance below the camera. The sphere of the panorama has a radius of 10. */
const DEPTH = 5;
/** The angle between straight down and the edge of the patch, which covers about the size of a tripod. */
const HALF_ANGLE = (20 * Math.PI) / 180;

/** Shows an image on the floor below the camera, to hide the tripod. */
export function addNadirPatch(viewer: Viewer, address: string): NadirPatch {
  const side = 2 * DEPTH * Math.tan(HALF_ANGLE);
  const geometry = new PlaneGeometry(side, side);
  const material = new MeshBasicMaterial({ transparent: true, depthTest: false });
  const mesh = new Mesh(geometry, material);
  mesh.position.y = -DEPTH;
  mesh.rotation.x = -Math.PI / 2;
  mesh.renderOrder = 1;
  let isRemoved = false;
  new TextureLoader().load(address, (texture) => {
    if (isRemoved) return texture.dispose();
    texture.colorSpace = SRGBColorSpace;
    const { width, height } = texture.image;
    mesh.scale.set(Math.min(1, width / height), Math.min(1, height / width), 1);
    material.map = texture;
    viewer.renderer.addObject(mesh);
    viewer.needsUpdate();
  });
  return {
    remove() {
      isRemoved = true;
      viewer.renderer.removeObject(mesh);
      viewer.needsUpdate();
      material.map?.dispose();
      material.dispose();
      geometry.dispose();
    },
  };
}
