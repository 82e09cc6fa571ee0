/** Selects a part of a 3000 × 2000 pixel photo with the brush. `?show=bare` only paints on a canvas above the photo. */
import { type PointerEvent, useRef } from 'react';
import { createRoot } from 'react-dom/client';
import { loadImage } from '../../../src/renderer/ai/board/pictureFacts.ts';
import { MaskEditor } from '../../../src/renderer/ai/kit/mask/MaskEditor.tsx';
import { useMask } from '../../../src/renderer/ai/kit/mask/useMask.ts';
import { i18n, startTexts } from '../../../src/renderer/locales/index.ts';
import { languageSetting } from '../../../src/renderer/platform/language.ts';
import { UiProvider } from '../../../src/renderer/ui/UiProvider.tsx';

const SIZE = { width: 3000, height: 2000 };
/** The same size as the editor's mask, painted with the same brush size. */
const CANVAS = { width: 2048, height: 1365 };
/**
 * The brush is a share of the canvas width, about 98 canvas pixels.
 */
const BRUSH = 0.048 * CANVAS.width;

/**
 * Paints 2,000 overlapping patches at places computed from the index instead of random ones, so
 * that every load of the page shows the same photo. For example, patch 4 starts at x 908 (3908 %
 * 3000) and y 452 (2452 % 2000).
 */
async function createPhotograph(): Promise<HTMLImageElement> {
  const surface = new OffscreenCanvas(SIZE.width, SIZE.height);
  const pen = surface.getContext('2d') as OffscreenCanvasRenderingContext2D;
  for (let index = 0; index < 2000; index += 1) {
    pen.fillStyle = `hsl(${index * 7} 40% ${20 + ((index * 13) % 60)}%)`;
    pen.fillRect((index * 977) % SIZE.width, (index * 613) % SIZE.height, 300, 200);
  }
  // Nothing revokes this URL, so it lives as long as the page. `BareCanvas` relies on that,
  // because it loads `picture.src` again in an image of its own.
  return loadImage(URL.createObjectURL(await surface.convertToBlob({ type: 'image/jpeg', quality: 0.9 })));
}

function Editor({ picture }: { picture: HTMLImageElement }) {
  return <MaskEditor picture={picture} label="photograph" mask={useMask('photograph')} />;
}

function BareCanvas({ picture }: { picture: HTMLImageElement }) {
  // A ref instead of state, so that pressing the button doesn't render the component again.
  const isDown = useRef(false);
  function paint({ clientX, clientY, currentTarget }: PointerEvent<HTMLCanvasElement>): void {
    const pen = currentTarget.getContext('2d');
    if (!pen || !isDown.current) return;
    // Converts window pixels to canvas pixels, because the canvas is stretched to the full width.
    // In a window 1400 pixels wide the factor is about 1.46, so x 300 becomes 439.
    const scale = CANVAS.width / innerWidth;
    // On an empty path, `lineTo` only sets the starting point, so the first move after the page
    // loads draws no line yet.
    pen.lineTo(clientX * scale, clientY * scale);
    pen.lineWidth = BRUSH;
    pen.lineCap = 'round';
    pen.strokeStyle = '#e5484d';
    pen.stroke();
    // Starts a new path at the current point, so that the next stroke paints just the newest
    // segment. Without this, the path would grow and each move would paint the whole line again.
    pen.beginPath();
    pen.moveTo(clientX * scale, clientY * scale);
  }
  // A separate compositing layer keeps the browser from redrawing the photo with every stroke.
  const layer = { position: 'absolute', inset: 0, width: '100%', willChange: 'transform' } as const;
  return (
    <div style={{ position: 'relative' }}>
      <img src={picture.src} alt="" style={layer} />
      <canvas
        {...CANVAS}
        style={{ ...layer, opacity: 0.55 }}
        onPointerDown={() => {
          isDown.current = true;
        }}
        onPointerMove={paint}
      />
    </div>
  );
}

// Texts must be there before the first render, including the `aiTools` namespace, which is loaded
// separately.
await startTexts(languageSetting);
await i18n.loadNamespaces('aiTools');
const picture = await createPhotograph();
/**
 * Without `bare` in the address, the editor is shown. Both components take the same props, so the
 * rendering below doesn't depend on the choice.
 */
const Shown = location.search.includes('bare') ? BareCanvas : Editor;
createRoot(document.getElementById('root') as HTMLElement).render(
  <UiProvider>
    <Shown picture={picture} />
  </UiProvider>,
);
// `measureBrushing` waits for this attribute; its presence counts, not its value.
document.body.dataset.ready = '';
