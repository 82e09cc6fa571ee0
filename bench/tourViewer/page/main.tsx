/**
 * Shows a tour with 70 scenes and 50 hotspots in the first one. `?show=bare` shows only its panorama with the library.
 */
import { EquirectangularAdapter, Viewer } from '@photo-sphere-viewer/core';
import '@photo-sphere-viewer/core/index.css';
import { createRoot } from 'react-dom/client';
import type { VrAssets } from '../../../src/renderer/vr/viewer/assets.tsx';
import { TourViewer } from '../../../src/renderer/vr/viewer/TourViewer.tsx';
import { createEmptyVrProject } from '../../../src/shared/vr/project.ts';
import { createVrScene } from '../../../src/shared/vr/scenes.ts';
import { createVrInfoHotspot, createVrLinkHotspot } from '../../../src/shared/vr/vrHotspotFactory.ts';

const SCENES = 70;
const HOTSPOTS = 50;
/**
 * The start of the asset id distinguishes panoramas from thumbnails in `resolveAssetUrl`.
 */
const PANORAMA = 'panorama_';

const root = document.querySelector<HTMLElement>('#root') ?? document.body;
/**
 * Drawn before the branch, so that both variants show an image of the same size and content, 4096
 * × 2048.
 */
const panorama = await drawPanorama(4096);

if (location.search.includes('bare')) {
  const viewer = new Viewer({
    container: root,
    adapter: EquirectangularAdapter.withConfig({ useXmpData: false }),
    navbar: false,
    moveInertia: true,
    // The same field of view as the tour (90 degrees): a wider view takes longer to draw.
    minFov: 30,
    maxFov: 110,
    defaultZoomLvl: 25,
  });
  await viewer.setPanorama(panorama, { transition: false, showLoader: false });
} else {
  const thumbnail = await drawPanorama(320);
  // A set, so that a panorama requested several times counts once.
  const loaded = new Set<string>();
  const assets: VrAssets = {
    async resolveAssetUrl({ assetId }) {
      // Everything that isn't a panorama gets the same small image, also a request without an id,
      // and isn't counted.
      if (!assetId?.startsWith(PANORAMA)) return thumbnail;
      loaded.add(assetId);
      // `measureViewer` reads this number after the hotspots have appeared.
      document.body.dataset.panoramas = String(loaded.size);
      return panorama;
    },
    // All scenes share one address, so releasing it for one scene would take the image away from
    // the others.
    releaseAssetUrl: () => undefined,
  };
  createRoot(root).render(<TourViewer tour={makeTour()} assets={assets} language="en" />);
}
// In the tour, React may not have drawn anything yet at this point. That's why `measureViewer`
// also waits for the canvas and the hotspots.
document.body.dataset.ready = 'true';

function makeTour() {
  const tour = createEmptyVrProject('Tower');
  const typeId = tour.types[0]?.id ?? '';
  const scenes = Array.from({ length: SCENES }, (_, index) => {
    const image = { assetId: `${PANORAMA}${index}`, thumbnail: { assetId: `thumbnail_${index}` } };
    const { globalOptionSets } = tour;
    return createVrScene({ id: `scene_${index}`, name: `Room ${index}`, typeId, image, globalOptionSets });
  });
  // A grid of 10 columns and 5 rows centered on 0. Yaw runs from -0.9 to 0.9 and pitch from -0.5
  // to 0.5: index 0 is at -0.9 and -0.5, index 49 at 0.9 and 0.5.
  const spots = Array.from({ length: HOTSPOTS }, (_, index) => ({
    yaw: ((index % 10) - 4.5) * 0.2,
    pitch: (Math.floor(index / 10) - 2) * 0.25,
  }));
  // Only the first scene gets hotspots. The first 25 places link to `scene_1` up to `scene_25`, so
  // none leads back to the scene itself. The other 25 are named "Oak", the name that
  // `measureViewer` waits for.
  Object.assign(scenes[0] ?? {}, {
    linkHotspots: spots.slice(0, HOTSPOTS / 2).map((place, index) => {
      return createVrLinkHotspot({ ...place, target: `scene_${index + 1}` });
    }),
    infoHotspots: spots.slice(HOTSPOTS / 2).map((place) => createVrInfoHotspot({ ...place, title: 'Oak' })),
  });
  // Turns off the start page and the opening animation, which would otherwise come before or
  // during the measurement.
  const viewer = { ...tour.settings.viewer, startPageEnabled: false, introAnimation: false };
  return {
    ...tour,
    settings: { ...tour.settings, viewer },
    scenes: Object.fromEntries(scenes.map((scene) => [String(scene.id), scene])),
    sceneOrder: scenes.map(({ id }) => String(id)),
  };
}

/**
 * The rectangles follow from the index alone, so each load draws the same image. All sizes depend
 * on the width: at 4096 a rectangle is about 293 × 205 pixels. Without a drawing context the loop
 * is skipped and the image stays empty.
 */
async function drawPanorama(width: number): Promise<string> {
  const canvas = new OffscreenCanvas(width, width / 2);
  const context = canvas.getContext('2d');
  for (let index = 0; context && index < 800; index += 1) {
    context.fillStyle = `hsl(${(index * 47) % 360} 40% 60%)`;
    context.fillRect((index * 311) % width, (index * 173) % (width / 2), width / 14, width / 20);
  }
  return URL.createObjectURL(await canvas.convertToBlob({ type: 'image/jpeg' }));
}
