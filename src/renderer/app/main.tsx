import { createRoot } from 'react-dom/client';
import { startTexts } from '../locales/index.ts';
import { UiProvider } from '../ui/UiProvider.tsx';

async function start() {
  await startTexts();
  const { KitGallery } = await import('../ui/gallery/KitGallery.tsx');
  createRoot(document.getElementById('root') as HTMLElement).render(
    <UiProvider>
      <KitGallery />
    </UiProvider>,
  );
}
void start();
