/** Adjusts a 24-megapixel photo. `?webgl` uses WebGL, which the browser may emulate in software. */
import { useState } from 'react';
import { createRoot } from 'react-dom/client';
import { RetouchFields } from '../../../src/renderer/ai/retouch/RetouchFields.tsx';
import { RetouchPicture } from '../../../src/renderer/ai/retouch/RetouchPicture.tsx';
import { measurePicture } from '../../../src/renderer/ai/retouch/retouchWork.ts';
import { RETOUCH_DEFAULTS } from '../../../src/renderer/ai/retouch/settings.ts';
import type { OpenedPicture } from '../../../src/renderer/ai/retouch/useRetouchSource.ts';
import { useSettingsHistory } from '../../../src/renderer/ai/retouch/useSettingsHistory.ts';
import { i18n, startTexts } from '../../../src/renderer/locales/index.ts';
import { languageSetting } from '../../../src/renderer/platform/language.ts';
import { UiProvider } from '../../../src/renderer/ui/UiProvider.tsx';

/**
 * Draws the same picture on each run, because all values follow from the index. The steps 977 and
 * 613 share no factor with the width and height, so no two rectangles start at the same x or y.
 * Rectangle 7 starts at x 839 and y 291. Together they have ten times the area of the photo,
 * although those at the right and bottom edges are cut off.
 */
async function createPhotograph(): Promise<Blob> {
  const surface = new OffscreenCanvas(6000, 4000);
  const pen = surface.getContext('2d') as OffscreenCanvasRenderingContext2D;
  for (let index = 0; index < 4000; index += 1) {
    pen.fillStyle = `hsl(${index * 7} 40% ${20 + ((index * 13) % 60)}%)`;
    pen.fillRect((index * 977) % 6000, (index * 613) % 4000, 300, 200);
  }
  return surface.convertToBlob({ type: 'image/jpeg', quality: 0.9 });
}

function Retouch({ opened }: { opened: OpenedPicture }) {
  const [settings, apply] = useState(RETOUCH_DEFAULTS);
  // The fields report changes to the history and not to the state directly, so both components
  // work with the same settings and the same history.
  const history = useSettingsHistory(settings, apply);
  return (
    <div style={{ display: 'grid', gridTemplateColumns: '300px 1fr', height: '100%' }}>
      <div style={{ display: 'grid', gap: 16, overflow: 'auto' }}>
        <RetouchFields opened={opened} boardId={null} settings={settings} onChange={history.change} />
      </div>
      <RetouchPicture
        opened={opened}
        name="photograph"
        settings={settings}
        history={history}
        acceptsSoftware={location.search.includes('webgl')}
      />
    </div>
  );
}

// The texts are loaded before the first render, which already needs them.
await startTexts(languageSetting);
await i18n.loadNamespaces(['tools', 'aiTools']);
const source = { assetId: 'photograph', file: await createPhotograph() };
/**
 * The facts are measured up front because the components take the picture and its facts as one
 * object.
 */
const opened = { source, facts: await measurePicture(source) };
createRoot(document.getElementById('root') as HTMLElement).render(
  <UiProvider>
    <Retouch opened={opened} />
  </UiProvider>,
);
// The benchmark waits for this attribute, and an empty value is enough to set it. If a step above
// fails, it stays unset and the wait runs into its timeout.
document.body.dataset.ready = '';
